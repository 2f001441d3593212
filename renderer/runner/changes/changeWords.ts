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
  all: { zh: '显示全部改动', en: 'Show all changes' },
  none: { zh: '还没有改动。', en: 'No changes yet.' },
  byPerson: { zh: '你的改动', en: 'Your changes' },
  run: { zh: 'Vesk 的改动', en: 'Changes by the assistant' },
  added: { zh: '新增', en: 'New' },
  modified: { zh: '已更改', en: 'Changed' },
  deleted: { zh: '已删除', en: 'Deleted' },
  reverted: { zh: '已撤销', en: 'Undone' },
  editedSince: { zh: '之后又被改动', en: 'edited since' },
  undo: { zh: '撤销', en: 'Undo' },
  undoAll: { zh: '全部撤销', en: 'Undo all' },
  undoOf: { zh: (path: string) => `撤销 ${path}`, en: (path: string) => `Undo ${path}` },
  notUndone: { zh: '没有撤销，请再试一次。', en: 'Nothing was undone. Please try again.' },
  undone: {
    zh: (count: number) => `已撤销 ${count} 个文件。`,
    en: (count: number) => (count === 1 ? 'Undid the changes to one file.' : `Undid the changes to ${count} files.`),
  },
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
  nothingToUndo: { zh: '这些文件已经是改动之前的样子。', en: 'These files are already as they were before.' },
  not_recoverable: { zh: '无法撤销', en: 'can’t be undone' },
  unprotected: { zh: '命令的输出，无法撤销', en: 'output of a command, can’t be undone' },
  outsideSandbox: { zh: '在沙箱外运行了一条命令', en: 'Ran a command outside the sandbox' },
  moreConflicts: {
    zh: (count: number) => `另外 ${count} 个文件也保持原样。`,
    en: (count: number) => (count === 1 ? 'One more was left as it is.' : `${count} more were left as they are.`),
  },
  before: { zh: '改动之前', en: 'Before' },
  byRun: { zh: 'Vesk 写入的', en: 'As the assistant left it' },
  current: { zh: '现在', en: 'Now' },
  binary: { zh: '这不是文本文件。', en: 'This isn’t a text file.' },
  same: { zh: '内容相同。', en: 'The text is the same.' },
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
