export const reachWords = {
  reach: { zh: '用在哪里', en: 'Where it is used' },
  in_user: { zh: '所有对话', en: 'For all chats' },
  in_project: { zh: '一个项目', en: 'For one project' },
  in_conversation: { zh: '一个对话', en: 'For one chat' },
  which_project: { zh: '哪个项目', en: 'Which project' },
  which_conversation: { zh: '哪个对话', en: 'Which chat' },
  only_project: { zh: '只用于一个项目', en: 'for one project only' },
  only_conversation: { zh: '只用于一个对话', en: 'for one chat only' },
} as const;
