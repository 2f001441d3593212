export const subtaskWords = {
  relayed: { zh: '正在转达你补充的内容', en: 'being told what you added' },
  adjusted: { zh: '已按你补充的内容调整', en: 'adjusted to what you added' },
  cannot: { zh: '来不及按你补充的内容调整', en: 'can’t take in what you added' },
  waitsForYou: { zh: '等你处理', en: 'waits for you' },
  stuck: { zh: '似乎卡住了', en: 'seems to be stuck' },

  subtask: { zh: '子任务', en: 'Subtask' },
  working: { zh: '进行中', en: 'being worked on' },
  ended: { zh: '已结束', en: 'ended' },
  steps: { zh: '步骤', en: 'Steps' },
  noSteps: { zh: '还没有可以显示的步骤。', en: 'There are no steps to show yet.' },
  youAdded: { zh: '你补充的内容', en: 'What you added' },
  wentOn: { zh: 'Vesk 自行继续的原因', en: 'Why VeskBrell went on by itself' },
} as const;
