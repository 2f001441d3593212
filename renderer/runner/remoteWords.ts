export const remoteWords = {
  title: { zh: '从你的其他设备', en: 'From your other devices' },
  from: { zh: '通过手机和其他电脑', en: 'From your phone and your other computers' },
  others: { zh: '任务、文件和权限', en: 'Tasks, files and permissions' },
  othersAbout: { zh: '你在别处可以对这台电脑做什么', en: 'What you can do here from elsewhere' },
  allowed: {
    zh: (count: number, of: number) => `${of} 项中允许 ${count} 项`,
    en: (count: number, of: number) => `${count} of ${of} allowed`,
  },
  notSaved: { zh: '没有保存，请再试一次。', en: 'This wasn’t saved. Please try again.' },
  allowRemoteControl: { zh: '继续这里的对话，操作这里的浏览器', en: 'Continue its chats and use its browser' },
  allowRemoteStatusView: { zh: '查看它在做什么', en: 'See what it is doing' },
  allowRemoteTaskStart: { zh: '在这里开始任务', en: 'Start tasks here' },
  allowRemoteFileView: { zh: '查看已添加文件夹中的文件', en: 'View files in the folders you added' },
  allowRemoteFileWrite: { zh: '更改这些文件', en: 'Change these files' },
  allowRemoteDirectoryGrant: { zh: '添加文件夹', en: 'Add folders' },
  allowRemotePermissionEscalation: { zh: '放宽权限', en: 'Widen permissions' },
  allowRemoteAttachmentParse: { zh: '读取附件', en: 'Read attachments' },
} as const;
