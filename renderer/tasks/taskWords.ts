export const taskWords = {
  budgetUsed: { zh: '这项任务的预算已用完', en: 'This task has used up its budget' },
  needsYou: { zh: '这项任务的一步需要你处理', en: 'A step of this task needs you' },
  addCredits: { zh: (credits: number) => `增加 ${credits} 点额度`, en: (credits: number) => `Add ${credits} credits` },
  stopTask: { zh: '停止任务', en: 'Stop the task' },
  sendTo: {
    zh: (title: string) => `要向“${title}”发送这条消息吗？`,
    en: (title: string) => `Send this message to “${title}”?`,
  },
  useTool: {
    zh: (tool: string, connector: string) => `要使用“${connector}”的 ${tool} 吗？`,
    en: (tool: string, connector: string) => `Use ${tool} of “${connector}”?`,
  },
  changedFile: {
    zh: (path: string) => `${path} 在此期间被改动过。仍要继续吗？`,
    en: (path: string) => `${path} was changed in the meantime. Go on anyway?`,
  },
  inFolder: {
    zh: (command: string, folder: string) => `${command}\n位置：${folder}`,
    en: (command: string, folder: string) => `${command}\nFolder: ${folder}`,
  },
  allow: { zh: '允许一次', en: 'Allow once' },
  allowChat: { zh: '始终允许发到该对话', en: 'Always to that chat' },
  refuse: { zh: '不允许', en: 'Don’t allow' },
} as const;
