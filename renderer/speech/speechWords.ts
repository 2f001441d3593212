export const speechWords = {
  yourVoice: { zh: '语音', en: 'Your voice' },
  pressAndSpeak: {
    zh: (keys: string) => `按 ${keys} 说话`,
    en: (keys: string) => `Press ${keys} and speak`,
  },
  speak: { zh: '说话输入', en: 'Speak' },
  stop: { zh: '停止录音', en: 'Stop recording' },
  writing: { zh: '正在转成文字…', en: 'Writing it down…' },
  recording: { zh: '正在录音', en: 'Recording' },
  denied: { zh: '系统没有允许使用麦克风。', en: 'The system does not let VeskBrell use the microphone.' },
  openSettings: { zh: '系统设置', en: 'System settings' },
  noMicrophone: { zh: '没有找到麦克风。', en: 'No microphone was found.' },
  noSound: { zh: '没有录到声音，请再试一次。', en: 'Nothing was recorded. Please try again.' },
  notWritten: {
    zh: '录音没能转成文字。录音还在这里。',
    en: 'The recording was not turned into text. It is still here.',
  },
  throwAway: { zh: '丢弃', en: 'Discard' },
  readAloud: { zh: '朗读', en: 'Read aloud' },
  stopReading: { zh: '停止朗读', en: 'Stop reading' },
  gettingReady: { zh: '正在准备朗读…', en: 'Getting ready to read…' },
  notRead: { zh: '没能朗读，请再试一次', en: 'Could not read it aloud. Try again' },
} as const;
