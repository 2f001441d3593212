export const tasksWords = {
  tasks: { zh: '任务', en: 'Tasks' },
  yourTurn: { zh: '轮到你', en: 'Your turn' },
  running: { zh: '进行中', en: 'Running' },
  answering: { zh: '正在回答', en: 'Answering' },
  none: { zh: '没有等你处理的事，也没有正在进行的事。', en: 'Nothing is waiting for you, and nothing is running.' },
  lookAtIt: { zh: '查看', en: 'View' },
} as const;
