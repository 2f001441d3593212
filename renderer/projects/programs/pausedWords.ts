/** Of a run on this computer that waits for the person, or has ended. */
export const pausedWords = {
  hasQuestion: { zh: '这台电脑上的任务有一个问题要问你', en: 'The task on this computer has a question' },
  yourAnswer: { zh: '你的回答', en: 'Your answer' },
  send: { zh: '回答', en: 'Answer' },
  isEmpty: { zh: '请先写下回答。', en: 'Please write an answer first.' },
  isLong: { zh: '回答太长了，请缩短一些。', en: 'The answer is too long. Please shorten it.' },

  budgetUsed: {
    zh: '这台电脑上的任务已用完预算。要继续吗？',
    en: 'The task on this computer has used its budget. Go on?',
  },
  stalled: { zh: '这台电脑上的任务停滞了。要继续吗？', en: 'The task on this computer got stuck. Go on?' },
  interrupted: {
    zh: 'Local Runner 重启，打断了这台电脑上的任务。要继续吗？',
    en: 'The Local Runner was restarted in the middle of the task on this computer. Go on?',
  },
  price: {
    zh: (spent: string | null, next: string) => `${spent === null ? '' : `已花费 ${spent}。`}继续后上限为 ${next}。`,
    en: (spent: string | null, next: string) =>
      `${spent === null ? '' : `It has spent ${spent}. `}If it goes on, it may spend up to ${next} in all.`,
  },
  allowMore: { zh: (more: string) => `再允许 ${more}`, en: (more: string) => `Allow ${more} more` },
  goOn: { zh: '继续', en: 'Carry on' },
  stop: { zh: '停止任务', en: 'Stop the task' },
  changed: { zh: '金额刚刚有变化。请重新查看。', en: 'The amount has just changed. Please look at it again.' },
} as const;
