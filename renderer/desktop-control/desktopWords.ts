export const desktopWords = {
  thisMac: { zh: '这台 Mac', en: 'This Mac' },
  anyApp: { zh: '备忘录、日历和其他应用', en: 'Notes, Calendar, any app' },
  onThisMac: { zh: '在这台 Mac 上，', en: 'On this Mac, ' },
  title: { zh: '使用这台电脑', en: 'Using this computer' },
  about: {
    zh: 'Vesk 为你做事时看到屏幕、点击和输入。你随时可以用鼠标或键盘接管。',
    en: 'While it works for you, VeskBrell sees the screen, clicks and types. You take over at any moment, by mouse or keyboard.',
  },
  aboutLooking: {
    zh: 'Vesk 为你做事时看到屏幕、在浏览器中打开网页、读取和更改剪贴板。点击和输入需要 Mac。',
    en: 'While it works for you, VeskBrell sees the screen, opens web pages in your browser, and reads and changes the clipboard. It clicks and types only on a Mac.',
  },
  mayUse: { zh: '允许 Vesk 使用这台电脑', en: 'VeskBrell may use this computer' },
  never: { zh: '尚未允许。', en: 'You haven’t allowed it yet.' },
  granted: {
    zh: (date: string) => `${date} 允许，直到你收回。`,
    en: (date: string) => `Allowed on ${date}, until you take it back.`,
  },
  revoked: { zh: (date: string) => `${date} 收回。`, en: (date: string) => `Taken back on ${date}.` },
  revokedElsewhere: {
    zh: (date: string) => `${date} 从另一台设备收回。`,
    en: (date: string) => `Taken back on ${date}, from another device.`,
  },
  sensitive: { zh: '敏感操作仍询问', en: 'Ask before sensitive steps' },
  sensitiveAbout: {
    zh: '例如发送、付款和删除。',
    en: 'Such as sending, paying and deleting.',
  },
  notSaved: { zh: '没有更改，请再试一次。', en: 'Nothing was changed. Please try again.' },
  changedElsewhere: {
    zh: '同时在别处更改过。请看看现在的设置。',
    en: 'This was changed elsewhere meanwhile. Have a look at how it is now.',
  },

  tryIt: { zh: '亲自试一试', en: 'Try it yourself' },
  tryAbout: {
    zh: '看看 Vesk 看到的屏幕，并在其中点击和输入。需要隐藏的内容会被遮住。',
    en: 'See the screen as VeskBrell sees it, and click and type in it. What has to stay hidden is covered.',
  },
  tryStart: { zh: '系统会先请你确认。', en: 'The system asks you first.' },
  tryRuns: { zh: '点击图片，就是点击屏幕上的同一位置。', en: 'Click in the picture to click there on the screen.' },
  start: { zh: '开始', en: 'Start' },
  end: { zh: '结束', en: 'End' },
  notStarted: { zh: '没有开始。', en: 'It didn’t start.' },
  screen: { zh: '屏幕', en: 'The screen' },
  lookAgain: { zh: '重新查看', en: 'Look again' },
  scrollDown: { zh: '向下滚动', en: 'Scroll down' },
  scrollUp: { zh: '向上滚动', en: 'Scroll up' },
  toFront: { zh: '放到最前面的窗口', en: 'Window in front' },
  typeText: { zh: '在屏幕上输入', en: 'Type on the screen' },
  type: { zh: '输入', en: 'Type' },
  pressEnter: { zh: '按回车键', en: 'Press Enter' },
  notTried: { zh: '没有做到。', en: 'That didn’t work.' },

  inUse: { zh: 'Vesk 正在使用这台电脑', en: 'VeskBrell is using this computer' },
  waitsForYou: {
    zh: '交还后，或你停手一分钟后继续',
    en: 'It goes on when you hand back, or rest for a minute',
  },

  question: { zh: '允许 Vesk 使用这台电脑？', en: 'Let VeskBrell use this computer?' },
  questionAbout: {
    zh: 'Vesk 会看到屏幕、点击和输入，直到你收回。',
    en: 'It sees the screen, clicks and types, until you take it back.',
  },
  questionAboutLooking: {
    zh: 'Vesk 会看到屏幕、打开网页、读取和更改剪贴板，直到你收回。',
    en: 'It sees the screen, opens web pages, and reads and changes the clipboard, until you take it back.',
  },
  allow: { zh: '允许', en: 'Allow' },
  dontAllow: { zh: '不允许', en: 'Don’t allow' },
  notNow: { zh: '暂不', en: 'Not now' },
} as const;
