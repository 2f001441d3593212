export const heldWords = {
  deletions: (count: number) => ({
    zh: `要删除这 ${count} 个文件吗？`,
    en: count === 1 ? 'Delete this file?' : `Delete these ${count} files?`,
  }),
  deletionsAbout: {
    zh: '一条命令一次删除了很多文件，所以它们已被放回。',
    en: 'A command deleted many at once, so they were put back.',
  },
  deleteThem: { zh: '确认删除', en: 'Delete these files' },
  keepThem: { zh: '保留文件', en: 'Keep the files' },

  proposal: (path: string) => ({ zh: `要更改 ${path} 吗？`, en: `Change ${path}?` }),
  proposalAbout: {
    zh: '它决定这台电脑上会运行哪些程序，所以还没有写入。',
    en: 'It decides which programs run on this computer, so nothing has been written yet.',
  },
  copy: (count: number) => ({
    zh: `要把副本中的 ${count} 处更改放入文件夹吗？`,
    en: count === 1 ? 'Apply the change from the copy?' : `Apply the ${count} changes from the copy?`,
  }),
  copyAbout: { zh: '文件夹本身还没有改动。', en: 'The folder itself is still as it was.' },
  apply: { zh: '应用', en: 'Apply' },
  leave: { zh: '放弃', en: 'Leave as it is' },
} as const;

export const rememberWords = {
  remember: {
    zh: (count: number) => `以后也允许这 ${count} 项操作…`,
    en: (count: number) =>
      count === 1 ? 'Always allow what you allowed here…' : `Always allow these ${count} actions…`,
  },
  notRemembered: { zh: '没有记住，请再试一次。', en: 'This wasn’t remembered. Please try again.' },
} as const;
