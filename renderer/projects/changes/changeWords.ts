export const changeWords = {
  changes: { zh: '改动与撤销', en: 'Changes and undo' },
  add: { zh: '改动', en: 'Changes' },
  files: {
    zh: (count: number) => `更改了 ${count} 个文件`,
    en: (count: number) => (count === 1 ? 'One file changed' : `${count} files changed`),
  },
  moreFiles: {
    zh: (count: number) => `还有 ${count} 个文件`,
    en: (count: number) => (count === 1 ? 'One more file' : `${count} more files`),
  },
  none: { zh: '还没有改动。', en: 'No changes yet.' },
  gone: { zh: '这里已不再保留这些改动。', en: 'These changes are no longer kept here.' },
  thisAnswer: { zh: '这个回答', en: 'This answer' },
  earlier: { zh: '更早的…', en: 'Earlier…' },
  newer: { zh: '有新改动', en: 'New changes' },
  byPerson: { zh: '你的改动', en: 'Your changes' },
  run: { zh: 'Vesk 的改动', en: 'Changes by the assistant' },
  changedFiles: { zh: '更改的文件', en: 'Changed files' },
  count: {
    zh: (count: number) => `${count} 个文件`,
    en: (count: number) => (count === 1 ? '1 file' : `${count} files`),
  },
  countUndone: { zh: (count: number) => `${count} 个已撤销`, en: (count: number) => `${count} undone` },
  countLeft: {
    zh: (count: number) => `${count} 个保持原样`,
    en: (count: number) => (count === 1 ? '1 left as it is' : `${count} left as they are`),
  },
  added: { zh: '新增', en: 'new' },
  deleted: { zh: '已删除', en: 'deleted' },
  isUndone: { zh: '已撤销', en: 'undone' },
  isLeft: { zh: '保持原样', en: 'left as it is' },
  reverted: { zh: '已撤销', en: 'Undone' },
  editedSince: { zh: '之后又被改动', en: 'edited since' },
  undo: { zh: '撤销', en: 'Undo' },
  undoAll: { zh: '全部撤销', en: 'Undo all' },
  undoOf: { zh: (path: string) => `撤销 ${path}`, en: (path: string) => `Undo ${path}` },
  notUndone: { zh: '没有撤销，请再试一次。', en: 'Nothing was undone. Please try again.' },
  nothingToUndo: { zh: '这些文件已经是改动之前的样子。', en: 'These files are already as they were before.' },
  openOf: { zh: (path: string) => `用默认程序打开 ${path}`, en: (path: string) => `Open ${path} in its app` },
  notOpened: { zh: '没有打开。', en: 'It wasn’t opened.' },
  restore: { zh: '回到这时', en: 'Go back to this' },
  restored: { zh: '项目已回到那时的样子。', en: 'The project is as it was then.' },
  notRestored: {
    zh: '没有恢复，项目可能刚被改动过。请看一下再试。',
    en: 'Nothing was changed. Somebody may have just edited the project: look at it and try again.',
  },
  conflict: {
    zh: (path: string) => `${path} 之后又被改动，所以保持原样。`,
    en: (path: string) => `${path} has changed since, so it was left as it is.`,
  },
  notKept: {
    zh: (path: string) => `${path} 的旧版本没有保留，所以保持原样。`,
    en: (path: string) => `The earlier version of ${path} wasn’t kept, so it was left as it is.`,
  },
  not_recoverable: { zh: '无法撤销', en: 'can’t be undone' },
  unprotected: { zh: '命令的输出，无法撤销', en: 'output of a command, can’t be undone' },
  outsideSandbox: { zh: '在沙箱外运行了一条命令', en: 'Ran a command outside the sandbox' },
  before: { zh: '改动之前', en: 'Before' },
  byRun: { zh: 'Vesk 写入的', en: 'As the assistant left it' },
  current: { zh: '现在', en: 'Now' },
  binary: { zh: '这不是文本文件。', en: 'This isn’t a text file.' },
  same: { zh: '内容相同。', en: 'The text is the same.' },
  empty: { zh: '这是一个空文件。', en: 'The file is empty.' },
  lineEnds: { zh: '只有换行符不同。', en: 'Only the line ends differ.' },
  noLineEnd: { zh: '末尾没有换行', en: 'no line end' },
  notCompared: { zh: '没有保留内容，无法比较。', en: 'Its text wasn’t kept, so there is nothing to compare.' },
  tooDifferent: { zh: '差别太大，无法逐行比较。', en: 'There are too many differences to show line by line.' },
  more: { zh: '后面还有更多。', en: 'There is more below.' },
} as const;

export const noteWords = {
  write_denied: {
    zh: (count: number) => `命令不能写入 ${count} 处`,
    en: (count: number) =>
      count === 1 ? 'Commands couldn’t write to one place' : `Commands couldn’t write to ${count} places`,
  },
  deletion_refused: {
    zh: (count: number) => `${count} 个文件没有被删除`,
    en: (count: number) => (count === 1 ? 'One file was kept from deletion' : `${count} files were kept from deletion`),
  },
  left_in_copy: {
    zh: () => '副本中的部分更改没有放入文件夹',
    en: () => 'Some of what was done in a copy didn’t come into the folder',
  },
  no_copy: {
    zh: () => '命令直接在文件夹里运行，没有使用副本',
    en: () => 'Commands ran in the folder itself, not in a copy',
  },
  outside_area: {
    zh: () => '命令也在允许的范围之外做了改动',
    en: () => 'Commands also changed something beyond where they may write',
  },
} as const;
