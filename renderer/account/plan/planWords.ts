export const planWords = {
  yourPlan: { zh: '当前套餐', en: 'Your plan' },
  noPlan: { zh: '没有套餐', en: 'No plan' },
  manage: { zh: '管理', en: 'Manage' },
  managePlan: { zh: '管理套餐和付款', en: 'Manage your plan and payment' },
  conflict: {
    zh: '你的订阅有些不对，可能会重复收费。请在“管理”中检查，或联系支持团队。',
    en: 'Something is wrong with your subscription, and you might be charged twice. Check it under “Manage”, or ask support.',
  },
  inHours: {
    zh: (hours: number) => `每 ${hours} 小时`,
    en: (hours: number) => (hours === 1 ? 'Every hour' : `Every ${hours} hours`),
  },
  inWeek: { zh: '每周', en: 'Every week' },
  usedOf: {
    zh: (used: string, of: string) => `已用 ${used} / ${of}`,
    en: (used: string, of: string) => `${used} of ${of} used`,
  },
  anew: { zh: (when: string) => `${when}重新计算`, en: (when: string) => `Resets ${when}` },
  anewWithNext: { zh: '从你的下一条消息开始计算', en: 'Starts with your next message' },

  credits: { zh: '额外额度', en: 'Extra credits' },
  creditsLeft: { zh: '剩余', en: 'Left' },
  creditsAbout: { zh: '套餐额度用完后才使用。', en: 'Used once your plan’s allowance is spent.' },
  expires: {
    zh: (date: string) => `有一部分在 ${date} 到期。`,
    en: (date: string) => `Some of it expires on ${date}.`,
  },
  pack: { zh: (credits: string) => `${credits} 点额度`, en: (credits: string) => `${credits} credits` },
  validity: {
    zh: (months: number) => `${months} 个月内有效`,
    en: (months: number) => (months === 1 ? 'Valid for a month' : `Valid for ${months} months`),
  },
  popular: { zh: '多数人选择', en: 'Most people choose this' },
  buy: { zh: '购买', en: 'Buy' },
  buyFor: { zh: (price: string) => `${price} 购买`, en: (price: string) => `Buy for ${price}` },
  buyPack: {
    zh: (buy: string, pack: string) => `${buy}：${pack}`,
    en: (buy: string, pack: string) => `${buy}: ${pack}`,
  },
  noPacks: { zh: '目前没有可以购买的额度。', en: 'There are no credits to buy at the moment.' },

  plans: { zh: '全部套餐', en: 'All plans' },
  paid: { zh: '付款周期', en: 'Paid' },
  month: { zh: '按月', en: 'Monthly' },
  year: { zh: '按年', en: 'Yearly' },
  perMonth: { zh: (price: string) => `${price} / 月`, en: (price: string) => `${price} a month` },
  perYear: { zh: (price: string) => `${price} / 年`, en: (price: string) => `${price} a year` },
  gives: {
    zh: (window: string, week: string) => `5 小时 ${window} 点，每周 ${week} 点`,
    en: (window: string, week: string) => `${window} credits in 5 hours, ${week} in a week`,
  },
  models: { zh: (tiers: string) => `可用：${tiers}`, en: (tiers: string) => `Models: ${tiers}` },
  tierLight: { zh: '轻量', en: 'light' },
  tierStandard: { zh: '标准', en: 'standard' },
  tierAdvanced: { zh: '高级', en: 'advanced' },
  tierImage: { zh: '图片', en: 'images' },
  tierVideo: { zh: '视频', en: 'video' },
  priority: { zh: '优先处理', en: 'Served first when it’s busy' },
  current: { zh: '当前套餐', en: 'Your plan' },
  choose: { zh: '选择', en: 'Choose' },
  choosePlan: { zh: (plan: string) => `选择${plan}`, en: (plan: string) => `Choose ${plan}` },
  noPlans: { zh: '目前不能在这里更换套餐。', en: 'Plans can’t be changed here at the moment.' },

  inBrowser: {
    zh: (what: string) => `${what}（在浏览器中打开）`,
    en: (what: string) => `${what} (opens in your browser)`,
  },
  opensInBrowser: { zh: '在浏览器中打开', en: 'Opens in your browser' },
  isOpen: {
    zh: '付款页面已在浏览器中打开。完成后回到这里，会自动更新。',
    en: 'The page is open in your browser. Come back when you’re done: any changes will appear here.',
  },
  unavailable: {
    zh: '目前不可用，没有产生任何费用。',
    en: 'This isn’t available at the moment. You haven’t been charged.',
  },
  notOpened: {
    zh: '付款页面没有打开，没有产生任何费用。请再试一次。',
    en: 'The page didn’t open, and you haven’t been charged. Please try again.',
  },

  charges: { zh: '最近的用量', en: 'Recent charges' },
  interrupted: { zh: '中断的回答', en: 'Interrupted answer' },
  chat: { zh: '对话', en: 'Chat' },
  agent: { zh: '任务', en: 'Task' },
  subagent: { zh: '子任务', en: 'Subtask' },
  routine: { zh: '例行任务', en: 'Routine' },
  research: { zh: '研究', en: 'Research' },
  document: { zh: '文档', en: 'Document' },
  code: { zh: '代码', en: 'Code' },
  webpage: { zh: '网页', en: 'Web page' },
  browser: { zh: '浏览器操作', en: 'Work in the browser' },
  desktop: { zh: '电脑操作', en: 'Work on the computer' },
  image: { zh: '图片', en: 'Picture' },
  video: { zh: '视频', en: 'Video' },
  audio: { zh: '声音', en: 'Audio' },
  memory: { zh: '记忆', en: 'Memory' },
  other: { zh: '其他', en: 'Other' },

  pendingCharges: {
    zh: (count: number) => `还有 ${count} 笔用量正在结算。`,
    en: (count: number) =>
      count === 1 ? '1 charge is still being settled.' : `${count} charges are still being settled.`,
  },
  uncheckedCharges: {
    zh: (count: number) => `有 ${count} 笔用量还没能和模型服务商的记录核对。`,
    en: (count: number) =>
      `${count === 1 ? '1 charge' : `${count} charges`} couldn’t be checked against the model providers’ records yet.`,
  },
} as const;
