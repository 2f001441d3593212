export const settingsWords = {
  settings: { zh: '设置', en: 'Settings' },

  general: { zh: '偏好', en: 'Preferences' },
  account: { zh: '账号', en: 'Account' },
  usage: { zh: '用量', en: 'Usage' },
  plan: { zh: '套餐', en: 'Plan' },
  models: { zh: '模型', en: 'Models' },
  devices: { zh: '概览', en: 'Overview' },
  support: { zh: '支持', en: 'Support' },
  admin: { zh: '管理', en: 'Administration' },

  ofAccount: { zh: '账号', en: 'Account' },
  ofAssistant: { zh: '助手', en: 'Assistant' },
  ofComputer: { zh: '这台电脑', en: 'This computer' },
  ofHelp: { zh: '帮助', en: 'Help' },

  appearance: { zh: '外观', en: 'Appearance' },
  language: { zh: '语言', en: 'Language' },
  languageAbout: { zh: '界面和菜单使用的语言。', en: 'Used in this window and its menus.' },
  theme: { zh: '主题', en: 'Theme' },
  themeAbout: { zh: '浅色、深色，或随系统变化。', en: 'Light, dark, or the same as your system.' },
  system: { zh: '跟随系统', en: 'Match the system' },
  light: { zh: '浅色', en: 'Light' },
  dark: { zh: '深色', en: 'Dark' },

  application: { zh: '应用', en: 'Application' },
  autoLaunch: { zh: '登录时打开', en: 'Open at login' },
  autoLaunchAbout: {
    zh: '登录这台电脑后自动打开 VeskBrell。',
    en: 'Opens VeskBrell when you log in to this computer.',
  },
  menuBarIcon: { zh: '菜单栏图标', en: 'Icon in the menu bar' },
  trayIcon: { zh: '系统托盘图标', en: 'Icon in the system tray' },
  iconAbout: { zh: '随时从那里打开窗口。', en: 'Open the window from there at any time.' },
  keepRunning: { zh: '关闭窗口后继续运行', en: 'Keep running when the window is closed' },
  keepRunningAbout: {
    zh: '窗口只是隐藏，可以从图标重新打开。',
    en: 'The window is only hidden. Use the icon to bring it back.',
  },
  keepRunningAboutNoIcon: {
    zh: '窗口只是隐藏，再次启动 VeskBrell 就会出现。',
    en: 'The window is only hidden. Open VeskBrell again to bring it back.',
  },
  notifications: { zh: '通知', en: 'Notifications' },
  notificationsAbout: {
    zh: '你在用其他应用时，提醒你任务的进展。',
    en: 'Keeps you posted on your tasks while you use other apps.',
  },
  links: { zh: '打开链接', en: 'Open links' },
  linksAbout: {
    zh: (key: string) => `按住 ${key} 点击时，总是在浏览器中打开。`,
    en: (key: string) => `Hold ${key} as you click to open one in your browser anyway.`,
  },
  beside: { zh: '在对话旁边', en: 'Beside the chat' },
  browser: { zh: '在浏览器中', en: 'In your browser' },
  notSaved: { zh: '没有保存，请再试一次。', en: 'This wasn’t saved. Please try again.' },
  notAllowed: { zh: '系统没有接受这个改动。', en: 'The system didn’t accept this change.' },

  notLoaded: { zh: '暂时没能载入。', en: 'This couldn’t be loaded right now.' },
  notLoadedOffline: { zh: '当前离线，联网后再试。', en: 'You’re offline. Try again once you’re connected.' },
  notFreshYet: {
    zh: '更新用时较长，显示的是之前的内容。',
    en: 'Updating this takes a while. You’re seeing earlier information.',
  },
  notFresh: {
    zh: '没能更新，显示的是之前的内容。',
    en: 'This couldn’t be updated, so you’re seeing earlier information.',
  },
} as const;
