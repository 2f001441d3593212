export const vaultWords = {
  notes: { zh: '笔记', en: 'Notes' },
  connect: { zh: '连接笔记文件夹', en: 'Connect a folder' },
  about: {
    zh: '连接一个 Markdown 笔记文件夹（例如 Obsidian 仓库），Vesk 就能在回答中引用它们。只会读取这个文件夹里的笔记。',
    en: 'Connect a folder of Markdown notes, such as an Obsidian vault, and VeskBrell can draw on them. It reads the notes in this folder and nothing else.',
  },
  reading: { zh: '正在读取…', en: 'Being read…' },
  upToDate: { zh: '已是最新', en: 'up to date' },
  count: {
    zh: (count: number) => `${count.toLocaleString('zh-CN')} 篇笔记`,
    en: (count: number) => (count === 1 ? '1 note' : `${count.toLocaleString('en')} notes`),
  },
  folderGone: {
    zh: '找不到这个文件夹。它的磁盘可能没有连接',
    en: 'The folder isn’t there. Its disk may not be connected',
  },
  folderMoved: {
    zh: '文件夹不在原处。请重新接上它的磁盘；如果它被移动或恢复过，请重新连接文件夹',
    en: 'The folder isn’t in its place. Plug in its disk again or, if it was moved or restored, connect the folder again',
  },
  notRead: { zh: '上次没能读取', en: 'Could not be read last time' },
  notWritten: { zh: '上次没能写入', en: 'Could not be written to last time' },
  look: { zh: '查看', en: 'View' },
  sync: { zh: '立即同步', en: 'Sync now' },
  disconnect: { zh: '断开连接', en: 'Disconnect' },
  sureToDisconnect: {
    zh: (label: string) => `断开“${label}”？Vesk 将不再读取其中的笔记。笔记本身不会改变。`,
    en: (label: string) =>
      `Disconnect “${label}”? VeskBrell stops reading these notes. The notes themselves stay as they are.`,
  },
  notConfirmed: {
    zh: '这台电脑已停止读取这个文件夹，但 VeskBrell 服务还没有确认。',
    en: 'This computer has stopped reading the folder, but the service has not confirmed it yet.',
  },
  tooBroad: {
    zh: '请选择笔记文件夹本身，不要选择个人文件夹或整个磁盘。',
    en: 'Choose the folder of notes itself, not your home folder or a whole disk.',
  },
  notConnected: { zh: '没能连接这个文件夹。请重试。', en: 'The folder could not be connected. Try again.' },
  notDone: { zh: '没能完成。请重试。', en: 'This did not work. Try again.' },
  writing: { zh: '写入', en: 'Writing' },
  writeBack: { zh: '写回笔记', en: 'Write back to the notes' },
  writeBackAbout: {
    zh: 'Vesk 可以在这个文件夹里新建和修改笔记。你改过的笔记绝不会被覆盖。',
    en: 'VeskBrell may add and change notes in this folder. A note that you have changed is never overwritten.',
  },
  mirror: { zh: '把记忆也写成笔记', en: 'Keep the memories as notes, too' },
  written: { zh: '写入的笔记', en: 'Written' },
  read: { zh: '读取记录', en: 'Read' },
  nothingWritten: { zh: '还没有写入任何笔记。', en: 'Nothing was written yet.' },
  nothingRead: { zh: '打开窗口后还没有读取。', en: 'Nothing was read since the window was opened.' },
  undo: { zh: '撤销', en: 'Undo' },
  undoing: { zh: '正在撤销…', en: 'Being undone…' },
  waiting: { zh: '等待写入', en: 'waits' },
  conflict: { zh: '你改过这篇笔记，未写入', en: 'not written: you have changed this note' },
  failed: { zh: '没能写入', en: 'could not be written' },
  listed: { zh: '查看了整个文件夹', en: 'Looked through the folder' },
  sent: {
    zh: (count: number) => `读取了 ${count} 篇笔记`,
    en: (count: number) => (count === 1 ? 'Read 1 note' : `Read ${count} notes`),
  },
} as const;
