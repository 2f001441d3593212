export const subtaskWords = {
  relayed: { zh: '正在转达你补充的内容', en: 'being told what you added' },
  adjusted: { zh: '已按你补充的内容调整', en: 'adjusted to what you added' },
  cannot: { zh: '来不及按你补充的内容调整', en: 'can’t take in what you added' },
  waitsForYou: { zh: '等你处理', en: 'waits for you' },
  stuck: { zh: '似乎卡住了', en: 'seems to be stuck' },
} as const;
