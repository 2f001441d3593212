export const consentWords = {
  question: { zh: 'Vesk 可以继续吗？', en: 'May VeskBrell go on?' },
  allow: { zh: '允许一次', en: 'Allow once' },
  dontAllow: { zh: '不允许', en: 'Don’t allow' },
  blocked: { zh: '服务不允许这样做，什么都没有执行。', en: 'The service doesn’t allow this. Nothing was done.' },
  changed: { zh: '现在问的是另一件事，请再看一下。', en: 'It asks for something else now. Please look again.' },
  camera: { zh: '摄像头', en: 'the camera' },
  screen: { zh: '屏幕', en: 'the screen' },
  microphone: { zh: '麦克风', en: 'the microphone' },
  current_tab: { zh: '当前标签页', en: 'the current tab' },
  dom: { zh: '网页内容', en: 'the content of the page' },
  location: { zh: '位置', en: 'your location' },
} as const;
