export const errorWords = {
  failed: { zh: '这一部分暂时无法显示', en: 'This part can’t be shown right now' },
  failedAbout: {
    zh: '出了点问题，已经记录下来。其他部分可以照常使用。',
    en: 'Something went wrong, and it has been noted in the log. Everything else keeps working.',
  },
  again: { zh: '重试', en: 'Try again' },
} as const;
