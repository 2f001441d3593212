export const developerWords = {
  facts: { zh: '运行记录（开发）', en: 'Facts of the answers (developer)' },
  requests: {
    zh: (count: number) => `每分钟 ${count} 次请求`,
    en: (count: number) => (count === 1 ? '1 request a minute' : `${count} requests a minute`),
  },
  run: { zh: '回答', en: 'Answer' },
  noRun: { zh: '这个对话里还没有回答。', en: 'There is no answer in this chat yet.' },
  unread: { zh: '未能读取', en: 'Not read' },
  order: { zh: '顺序矛盾', en: 'Order that contradicts itself' },
  missing: { zh: '缺少的事实', en: 'Facts that are missing' },
  components: { zh: '被替换或拒绝的组件', en: 'Components replaced or refused' },
  capabilities: { zh: '用到的能力', en: 'Capabilities used' },
  notTriggered: {
    zh: (count: number) => `另有 ${count} 项未触发`,
    en: (count: number) => (count === 1 ? '1 other not triggered' : `${count} others not triggered`),
  },
  expected: { zh: '应有而没有', en: 'expected, but missing' },
  none: { zh: '无', en: 'None' },
} as const;
