export const accessWords = {
  access: { zh: 'Vesk 的操作', en: 'Assistant activity' },
  about: {
    zh: 'Vesk 在 VeskBrell 里查看和操作过的内容：终端、预览、日志和其他对话。',
    en: 'What the assistant looked at and did in VeskBrell itself: terminals, previews, logs and other chats.',
  },
  none: { zh: '还没有。', en: 'Nothing yet.' },
  elsewhere: { zh: '其他任务', en: 'Another task' },
  relayed: { zh: '从其他设备发起', en: 'From another device' },
  notLocal: {
    zh: '本机执行器没有运行，因此缺少这台电脑上的记录。',
    en: 'The Local Runner isn’t running, so what it did on this computer is missing.',
  },
  notCloud: { zh: '无法读取服务端的记录。', en: 'What the service noted can’t be read now.' },
  truncated: { zh: '更早的记录没有显示。', en: 'Earlier ones aren’t shown.' },
  pictures: { zh: '保留的截图', en: 'Kept screenshots' },
  picturesAbout: {
    zh: 'Vesk 工作时拍下的截图，只保存在这台电脑上。',
    en: 'Taken while the assistant worked, and kept on this computer only.',
  },
  noPictures: { zh: '没有保留截图。', en: 'No screenshots are kept.' },
  allPictures: { zh: '全部截图', en: 'All screenshots' },
  picturesOf: {
    zh: (count: number) => `一个任务的 ${count} 张截图`,
    en: (count: number) => (count === 1 ? 'One screenshot of a task' : `${count} screenshots of a task`),
  },
  delete: { zh: '删除', en: 'Delete' },
  deleteAll: { zh: '全部删除', en: 'Delete all' },
  deleteAllAsk: { zh: '删除全部截图？', en: 'Delete all screenshots?' },
  deletePicturesAsk: {
    zh: (count: number) => `删除这 ${count} 张截图？`,
    en: (count: number) => (count === 1 ? 'Delete this screenshot?' : `Delete these ${count} screenshots?`),
  },
  deletePicturesAbout: { zh: '对话中将不再显示它们。', en: 'The chats can’t show them any more.' },
  picturesNotDeleted: { zh: '没有全部删除。', en: 'They weren’t all deleted.' },
  forChat: { zh: '来自一个对话', en: 'Done for a chat' },
  chat: { zh: '打开对话', en: 'Open chat' },
} as const;

/** By what a call names: ids that tell a person nothing have no words, and are left out. */
export const targetWords = {
  path: { zh: (path: string) => path, en: (path: string) => path },
  port: { zh: (port: string) => `端口 ${port}`, en: (port: string) => `Port ${port}` },
  sessionId: { zh: (id: string) => `终端 ${id}`, en: (id: string) => `Terminal ${id}` },
  runId: { zh: (id: string) => `任务 ${id}`, en: (id: string) => `Task ${id}` },
} as const;

export const outcomeWords = {
  succeeded: { zh: '已完成', en: 'Done' },
  failed: { zh: '失败', en: 'Failed' },
  awaiting: { zh: '等你确认', en: 'Waits for you' },
  interrupted: { zh: '已中断', en: 'Broken off' },
  running: { zh: '进行中', en: 'Going on' },
} as const;
