export const taskWords = {
  budgetUsed: { zh: '这项任务的预算已用完', en: 'This task has used up its budget' },
  needsYou: { zh: '这项任务的一步需要你处理', en: 'A step of this task needs you' },
  addCredits: { zh: (credits: number) => `增加 ${credits} 积分`, en: (credits: number) => `Add ${credits} credits` },
  stopTask: { zh: '停止任务', en: 'Stop the task' },
  sendTo: {
    zh: (title: string) => `要向“${title}”发送这条消息吗？`,
    en: (title: string) => `Send this message to “${title}”?`,
  },
  allow: { zh: '允许一次', en: 'Allow once' },
  allowChat: { zh: '此对话始终允许', en: 'Always to this chat' },
  refuse: { zh: '不允许', en: 'Don’t allow' },
} as const;
