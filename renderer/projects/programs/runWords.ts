/** Of what a run on this computer did, step by step. */
export const runWords = {
  notFinished: { zh: '这台电脑上的运行没有完成。', en: 'The run on your computer did not finish.' },
  notAllowed: { zh: '你没有允许这一步，运行到此结束。', en: 'You didn’t allow this step, so the run ended there.' },
  held: {
    zh: (since: string) => `这台电脑从 ${since} 起保留着这个任务，等待继续。`,
    en: (since: string) => `This computer has kept the task since ${since}, so that it can go on.`,
  },
  steps: {
    zh: (count: number) => `${count} 个步骤`,
    en: (count: number) => (count === 1 ? 'One step' : `${count} steps`),
  },
  step: { zh: (at: number) => `步骤 ${at}`, en: (at: number) => `Step ${at}` },
  next: { zh: '接下来可以运行：', en: 'You can run this next:' },
  toTerminal: { zh: '放进终端…', en: 'Put into a terminal…' },
  commands: { zh: '运行过的命令', en: 'What it ran' },
  conflict: { zh: '一处改动与文件现在的内容不符：', en: 'A change did not fit the file as it is now:' },
  sameConflict: {
    zh: '同一处改动再次与文件现在的内容不符：',
    en: 'The same change did not fit the file again:',
  },
} as const;
