export const phoneWords = {
  ios: { zh: '来自你的 iPhone', en: 'From your iPhone' },
  android: { zh: '来自你的 Android 手机', en: 'From your Android phone' },
  web: { zh: '来自网页端', en: 'From the web' },
  desktop: { zh: '来自另一台电脑', en: 'From another computer' },
  other: { zh: '来自其他设备', en: 'From another device' },
  send: { zh: '在这里发送', en: 'Send here' },
  remove: { zh: '删除', en: 'Delete' },
  waits: { zh: '来自其他设备的消息正在排队', en: 'A message from another device is next' },
  steer: { zh: '允许从其他设备继续', en: 'Continue from other devices' },
  steerOff: {
    zh: '这台电脑的远程控制已关闭。请在“设置 → 这台电脑”中打开。',
    en: 'Remote control is off for this computer. Switch it on in Settings, This computer.',
  },
  steerFailed: { zh: '没能更改。请稍后再试。', en: 'This could not be changed. Try again later.' },
  openSettings: { zh: '打开设置', en: 'Open settings' },
  fine: { zh: '好', en: 'OK' },
} as const;
