export const toolsWords = {
  tools: { zh: '工具', en: 'Tools' },
  allTools: { zh: '所有工具', en: 'All tools' },
  longTasks: {
    zh: '当 Vesk 自行处理较长的任务时，它可以：',
    en: 'While VeskBrell works on by itself for long, it may:',
  },
  'web.read_public': { zh: '阅读公开网页', en: 'Read public web pages' },
  'skill.run': { zh: '使用技能', en: 'Use skills' },
  'mcp.call': { zh: '使用连接器', en: 'Use connectors' },
  'device.request_action': { zh: '请你的电脑做事', en: 'Ask your computers to do things' },
  notSwitched: { zh: '没有更改，请再试一次。', en: 'Nothing was changed. Please try again.' },

  search: { zh: '搜索工具', en: 'Search tools' },
  advanced: { zh: '也显示基础工具', en: 'Show basic tools too' },
  noneFound: { zh: '没有找到。', en: 'Nothing was found.' },
  off: { zh: '已关闭', en: 'Off' },
  notFresh: { zh: '工具列表可能不完整。', en: 'This list may not be complete.' },
  back: { zh: '返回列表', en: 'Back to the list' },

  yours: { zh: '你保存的工具', en: 'Tools that you saved' },
  use: { zh: (name: string) => `使用“${name}”`, en: (name: string) => `Use ${name}` },
  remove: { zh: '删除', en: 'Delete' },
  removeAsk: { zh: (name: string) => `删除“${name}”？`, en: (name: string) => `Delete “${name}”?` },

  formats: { zh: '更多文件格式', en: 'More file formats' },
  formatsAbout: { zh: '让 Vesk 能读取和转换这些文件。', en: 'Lets VeskBrell read and convert these files.' },
  install: { zh: '安装', en: 'Install' },
  takeOut: { zh: '移除', en: 'Remove' },
  working: { zh: '正在处理', en: 'Under way' },

  here: { zh: '工具…', en: 'Tools…' },
  hereTitle: { zh: '可用工具', en: 'Tools in this chat' },
  notTold: { zh: '现在无法查看。', en: 'This can’t be shown at the moment.' },
  notHere: { zh: '现在不能使用', en: 'Not at the moment' },
  not_granted: { zh: '你还没有允许', en: 'You have not allowed it' },
} as const;
