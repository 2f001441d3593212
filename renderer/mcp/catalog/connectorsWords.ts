export const connectorsWords = {
  yourServices: { zh: '你的服务', en: 'Your services' },
  connectMail: { zh: '连接邮件、日历…', en: 'Connect mail, calendar…' },
  page: { zh: '连接器和技能', en: 'Connectors and skills' },
  connectors: { zh: '连接器', en: 'Connectors' },
  findMore: { zh: '查找更多', en: 'Find more' },
  add: { zh: '添加', en: 'Add' },
  none: {
    zh: '连接器让 Vesk 使用其他服务和程序，例如日历。',
    en: 'Connectors let VeskBrell use other services and programs, such as a calendar.',
  },
  hidden: {
    zh: (count: number) => `有 ${count} 个连接器无法显示。`,
    en: (count: number) => (count === 1 ? 'One connector can’t be shown.' : `${count} connectors can’t be shown.`),
  },

  choose: { zh: '新的：选择它可以做什么', en: 'New: choose what it may do' },
  signInFirst: { zh: '请先登录，然后使用它', en: 'Sign in to use it' },
  needsKey: { zh: '还需要一个密钥', en: 'Needs a key from you' },
  noAnswer: { zh: '没有回应', en: 'Doesn’t answer' },
  off: { zh: '已关闭', en: 'Switched off' },
  notKnown: { zh: '还不知道它的状态', en: 'Status not known yet' },
  inCloud: { zh: '在云端', en: 'In the cloud' },
  here: { zh: '在这台电脑上', en: 'On this computer' },
  elsewhere: {
    zh: (tail: string) => `在另一台电脑上（…${tail}）`,
    en: (tail: string) => `On another computer (…${tail})`,
  },
  tools: {
    zh: (count: number) => `${count} 个工具`,
    en: (count: number) => (count === 1 ? '1 tool' : `${count} tools`),
  },
  showAll: { zh: (count: number) => `显示全部 ${count} 个`, en: (count: number) => `Show all ${count}` },
  showMore: { zh: '显示更多', en: 'Show more' },
  yourTurn: { zh: '轮到你', en: 'Your turn' },
  on: { zh: (name: string) => `使用“${name}”`, en: (name: string) => `Use ${name}` },
  atMost: {
    zh: (count: number) => `一次最多选择 ${count} 个。`,
    en: (count: number) => `Choose ${count} at most.`,
  },
  notSwitched: { zh: '没有更改，请再试一次。', en: 'Nothing was changed. Please try again.' },
} as const;
