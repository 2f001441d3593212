/** What stands around a page, whether its browser runs here or elsewhere. */
export const barWords = {
  usesPage: { zh: 'Vesk 正在使用这个网页', en: 'VeskBrell is using this page' },
  closeTab: { zh: (title: string) => `关闭“${title}”`, en: (title: string) => `Close “${title}”` },
  back: { zh: '后退', en: 'Back' },
  forward: { zh: '前进', en: 'Forward' },
  reload: { zh: '重新载入', en: 'Reload' },
  secure: { zh: '连接已加密', en: 'Encrypted connection' },
  insecure: { zh: '连接未加密', en: 'The connection isn’t encrypted' },
  stopLoading: { zh: '停止载入', en: 'Stop loading' },
  dangerous: { zh: '这个页面可能不安全', en: 'This page may be dangerous' },
  address: { zh: '地址或搜索内容', en: 'Address or search' },
  ownBrowser: { zh: '你自己的浏览器', en: 'Your own browser' },
  elsewhere: { zh: '其他地方的浏览器', en: 'Browser elsewhere' },
  confirmation: { zh: '等待你确认', en: 'Waits for you to confirm' },
  sign_in: { zh: '请登录', en: 'Your turn: sign in' },
  verification: { zh: '请完成验证', en: 'Your turn: prove that you are you' },
  sensitive_field: { zh: '请在页面上输入', en: 'Your turn: fill in the field' },
  handBackThere: {
    zh: '在那台电脑上交还后，Vesk 才会继续',
    en: 'VeskBrell goes on once you hand it back on that computer',
  },
} as const;
