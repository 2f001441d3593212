export const chargeWords = {
  chargedFor: { zh: '用途', en: 'For' },
  chargedAt: { zh: '时间', en: 'When' },
  credits: { zh: '额度', en: 'Credits' },
  showAll: { zh: (count: number) => `显示全部 ${count} 条`, en: (count: number) => `Show all ${count}` },
} as const;
