export const supportWords = {
  title: { zh: '获取支持', en: 'Get support' },
  about: {
    zh: '联系支持团队时，请附上这些信息，这样能更快找到问题。',
    en: 'Include this information when you contact support, so they can help you faster.',
  },
  version: { zh: '版本', en: 'Version' },
  system: { zh: '系统', en: 'System' },
  device: { zh: '设备', en: 'Device' },
} as const;
