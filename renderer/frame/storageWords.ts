/** What this computer could not keep. */
export const storageWords = {
  unsaved: {
    zh: '这台电脑现在无法保存设置、草稿和登录状态，退出 VeskBrell 后就会丢失。请检查磁盘空间和文件权限。',
    en: 'Your settings, drafts and sign-in can’t be saved on this computer right now and will be lost when you quit. Check its free space and file permissions.',
  },
  damaged: {
    zh: '保存设置的文件已损坏，能读出的都已保留。请检查你的设置，如有需要请重新登录。',
    en: 'The file with your settings was damaged. Everything still readable was kept. Please check your settings, and sign in again if asked.',
  },
} as const;
