export const supportPageWords = {
  localData: { zh: '这台电脑上的数据', en: 'Data on this computer' },
  clear: { zh: '清除全部数据', en: 'Clear all data' },
  clearAbout: {
    zh: '删除这台电脑上的登录、设置和对话副本。云端的对话会保留。',
    en: 'Removes the sign-in, the settings and the copies of chats. Your chats in the cloud stay.',
  },
  clearVerb: { zh: '清除…', en: 'Clear…' },
  uninstall: { zh: '卸载', en: 'Uninstall' },
  uninstallAbout: {
    zh: '清除数据并退出。应用本身请之后在系统里删除。',
    en: 'Clears the data and quits. Then uninstall the app from your system.',
  },
  uninstallVerb: { zh: '卸载…', en: 'Uninstall…' },
  automated: {
    zh: '有程序可能正在控制 VeskBrell，所以没有清除任何数据。请正常打开应用后再试。',
    en: 'A program may be in control of VeskBrell, so nothing was cleared. Start it in the usual way and try again.',
  },
  notAsked: {
    zh: '没能向你确认，所以没有清除任何数据。请再试一次。',
    en: 'The confirmation couldn’t be shown, so nothing was cleared. Please try again.',
  },
  notCleared: {
    zh: '没有全部清除。请先停止正在生成的回答，再试一次。',
    en: 'Not everything was cleared. Stop the answers that are still being written and try again.',
  },
} as const;
