export const accountWords = {
  username: { zh: '用户名', en: 'User name' },
  plan: { zh: '套餐', en: 'Plan' },
  seePlan: { zh: '查看套餐', en: 'See plan' },

  service: { zh: '服务', en: 'The service' },
  modelGateway: { zh: '模型', en: 'Models' },
  chatSync: { zh: '在所有设备上查看对话', en: 'Chats on all your devices' },
  sandbox: { zh: '在云端工作', en: 'Working in the cloud' },
  connectors: { zh: '连接器', en: 'Connectors' },
  metering: { zh: '用量统计', en: 'Usage figures' },
  billing: { zh: '付款', en: 'Payments' },
  limited: { zh: '目前只有一部分可用。', en: 'Works only in part at the moment.' },
  notThere: { zh: '目前不可用。', en: 'Not available at the moment.' },
  space: { zh: '账号空间', en: 'Account space' },
  spaceAbout: { zh: '联系支持团队时可能需要：', en: 'Support may ask you for it:' },

  sessions: { zh: '已登录的设备', en: 'Signed in on' },
  sessionsAbout: {
    zh: '看到不认识的设备？让它退出登录。',
    en: 'Don’t recognise a device? Sign it out.',
  },
  noSessions: { zh: '这里暂时看不到其他设备。', en: 'Other devices can’t be listed here yet.' },
  thisComputer: { zh: '这台电脑', en: 'This computer' },
  onWeb: { zh: '浏览器', en: 'Browser' },
  onPhone: { zh: '手机', en: 'Phone' },
  onDesktop: { zh: '电脑', en: 'Computer' },
  active: { zh: (when: string) => `${when}使用过`, en: (when: string) => `Used ${when}` },
  activeNow: { zh: '正在使用', en: 'In use now' },

  end: { zh: '退出登录', en: 'Sign out' },
  endOn: { zh: (name: string) => `让“${name}”退出登录`, en: (name: string) => `Sign out ${name}` },
  endQuestion: { zh: (name: string) => `让“${name}”退出登录？`, en: (name: string) => `Sign out ${name}?` },
  endDetail: {
    zh: '那台设备需要重新登录才能继续使用。',
    en: 'You’ll need to sign in again to use VeskBrell there.',
  },
  notEnded: { zh: (name: string) => `“${name}”没有退出登录。`, en: (name: string) => `${name} is still signed in.` },

  all: { zh: '在所有设备上退出登录', en: 'Sign out everywhere' },
  allAbout: { zh: '包括这台电脑。', en: 'On all devices, including this computer.' },
  allVerb: { zh: '全部退出', en: 'Sign out everywhere' },
  allQuestion: { zh: '在所有设备上退出登录？', en: 'Sign out on all devices?' },
  allDetail: {
    zh: '这台电脑也会退出。正在生成的回答会停止。',
    en: 'This computer will be signed out, too. Answers still being written will stop.',
  },
  notAll: {
    zh: '没有退出，所有设备仍然保持登录。',
    en: 'Nothing has changed: you’re still signed in everywhere.',
  },
} as const;
