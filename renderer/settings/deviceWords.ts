export const deviceWords = {
  thisDevice: { zh: '这台电脑', en: 'This computer' },
  mayDo: { zh: 'Vesk 可以在这里做什么', en: 'What it may do here' },
  behind: { zh: '背后的部分', en: 'Behind it' },

  identity: { zh: '身份', en: 'Identity' },
  identityAbout: { zh: '证明这是你的电脑的密钥', en: 'The key that proves it is this computer' },
  identityNumber: { zh: '身份编号', en: 'Its number' },
  copyIdentity: { zh: '复制身份编号', en: 'Copy the identity' },
  export: { zh: '导出身份', en: 'Export the identity' },
  exportAbout: {
    zh: '把密钥存到文件里，重装系统后可以继续使用。拿到文件的人可以冒充这台电脑，请妥善保管。',
    en: 'Saves the key to a file, so you can keep using it after reinstalling. Anyone who has the file can pose as this computer, so keep it safe.',
  },
  exportVerb: { zh: '导出…', en: 'Export…' },
  exported: { zh: (path: string) => `已保存到 ${path}`, en: (path: string) => `Saved to ${path}` },
  notExported: {
    zh: '文件没有保存。请换一个位置再试。',
    en: 'The file wasn’t saved. Try a different location.',
  },
  import: { zh: '导入身份', en: 'Import an identity' },
  importAbout: {
    zh: '使用文件里的密钥，让这台电脑接替之前的那台。',
    en: 'Uses the key from an exported file. This computer then takes the place of the one it came from.',
  },
  importVerb: { zh: '导入', en: 'Import' },
  importQuestion: { zh: '要替换这台电脑的身份吗？', en: 'Replace the identity of this computer?' },
  importDetail: {
    zh: '现在的密钥会被文件里的密钥取代。如果还需要它，请先导出。',
    en: 'The key from the file replaces the current one. Export the current one first if you might need it again.',
  },
  imported: { zh: '已导入新的身份。', en: 'The new identity is in use.' },
  notImported: {
    zh: '没有导入，现在的身份没有改变。请检查这是不是 VeskBrell 导出的身份文件。',
    en: 'Nothing was imported, and the identity is as before. Check that the file was exported by VeskBrell.',
  },
} as const;
