const tokens = {
  zh: (count: string) => `${count} tokens`,
  en: (count: string) => (count === '1' ? '1 token' : `${count} tokens`),
};

export const usageWords = {
  year: { zh: '过去一年', en: 'The past year' },
  yearLabel: { zh: '过去一年每天的用量', en: 'Usage on each day of the past year' },
  totalLabel: { zh: 'tokens', en: 'tokens' },
  onDays: {
    zh: (days: string) => `分布在 ${days} 天`,
    en: (days: string) => (days === '1' ? 'on 1 day' : `on ${days} days`),
  },
  tokens,
  day: {
    zh: (date: string, what: string) => `${date}：${what}`,
    en: (date: string, what: string) => `${date}: ${what}`,
  },
  nothing: { zh: '没有使用', en: 'not used' },
  unknown: { zh: '用量未知', en: 'not known' },
  busiest: { zh: (day: string) => `用得最多：${day}`, en: (day: string) => `Most on ${day}` },
  less: { zh: '少', en: 'Less' },
  more: { zh: '多', en: 'More' },
  noneAbout: {
    zh: '开始对话后，每天的用量会出现在这里。',
    en: 'Your year fills in here as you use VeskBrell.',
  },

  mostUsed: { zh: '用得最多', en: 'Most used' },
  models: { zh: '模型', en: 'Models' },
  skills: { zh: '技能', en: 'Skills' },
  tools: { zh: '工具', en: 'Tools' },
  mcp: { zh: '连接器', en: 'Connectors' },
  times: {
    zh: (count: string) => `${count} 次`,
    en: (count: string) => (count === '1' ? 'once' : `${count} times`),
  },

  allowance: { zh: '额度', en: 'Allowance' },
  fiveHour: { zh: '每 5 小时', en: 'Every 5 hours' },
  weekly: { zh: '每周', en: 'Every week' },
  planRow: { zh: '套餐总用量', en: 'From your plan so far' },
  extra: { zh: '额外额度', en: 'Extra credits' },
  planRowAbout: { zh: '一直以来用掉的额度。', en: 'Everything you’ve used so far.' },
  extraAbout: { zh: '套餐额度用完后才使用。', en: 'Used once your plan’s allowance is spent.' },
  usedOf: { zh: (used: string, of: string) => `${used} / ${of}`, en: (used: string, of: string) => `${used} of ${of}` },
  used: { zh: (used: string) => `已用 ${used}`, en: (used: string) => `${used} used` },
  left: { zh: (left: string) => `剩余 ${left}`, en: (left: string) => `${left} left` },
  provided: { zh: '由 VeskBrell 提供', en: 'Provided by VeskBrell' },

  activity: { zh: '额度明细', en: 'Credit activity' },
  unnamed: { zh: '使用', en: 'Usage' },

  timezone: { zh: '时区', en: 'Time zone' },
  timezoneAbout: { zh: '每一天从什么时候开始。', en: 'Determines when each day starts.' },
  thisComputer: { zh: '这台电脑', en: 'This computer' },
  notChanged: { zh: '时区没有更改。', en: 'The time zone wasn’t changed.' },
} as const;
