export const frameWords = {
  newChat: { zh: '新对话', en: 'New chat' },
  showSidebar: { zh: '显示侧边栏', en: 'Show sidebar' },
  hideSidebar: { zh: '隐藏侧边栏', en: 'Hide sidebar' },
  resize: { zh: '侧边栏宽度', en: 'Sidebar width' },
  conversations: { zh: '对话', en: 'Conversations' },
  search: { zh: '搜索对话标题', en: 'Search titles' },
  clearSearch: { zh: '清除搜索', en: 'Clear search' },
  noneFound: {
    zh: (query: string) => `没有标题包含“${query}”的对话`,
    en: (query: string) => `No title with “${query}”`,
  },
  none: { zh: '你的对话会出现在这里。', en: 'Your conversations will appear here.' },
  notLoaded: {
    zh: '对话列表没有载入。会自动重试。',
    en: 'Your conversations could not be loaded. Trying again by itself.',
  },
  untitled: { zh: '新对话', en: 'New conversation' },

  pinned: { zh: '已置顶', en: 'Pinned' },
  today: { zh: '今天', en: 'Today' },
  yesterday: { zh: '昨天', en: 'Yesterday' },
  week: { zh: '过去 7 天', en: 'Previous 7 days' },
  month: { zh: '过去 30 天', en: 'Previous 30 days' },

  running: { zh: '正在回答', en: 'Answering' },
  more: { zh: (title: string) => `“${title}”的更多操作`, en: (title: string) => `More for “${title}”` },
  rename: { zh: '重命名', en: 'Rename' },
  title: { zh: '标题', en: 'Title' },
  pin: { zh: '置顶', en: 'Pin' },
  unpin: { zh: '取消置顶', en: 'Unpin' },
  delete: { zh: '删除…', en: 'Delete…' },
  deleteQuestion: { zh: (title: string) => `要删除“${title}”吗？`, en: (title: string) => `Delete “${title}”?` },
  deleteAbout: {
    zh: '对话会从你所有的设备上删除，无法恢复。',
    en: 'It is deleted on all your devices and can’t be brought back.',
  },
  deleteVerb: { zh: '删除', en: 'Delete' },
  notRenamed: { zh: (title: string) => `“${title}”没有重命名。`, en: (title: string) => `“${title}” was not renamed.` },
  notPinned: { zh: (title: string) => `“${title}”没有改动。`, en: (title: string) => `“${title}” was not changed.` },
  notDeleted: { zh: (title: string) => `“${title}”没有删除。`, en: (title: string) => `“${title}” was not deleted.` },

  account: { zh: '账号', en: 'Account' },
  settings: { zh: '设置', en: 'Settings' },
  signOut: { zh: '退出登录', en: 'Sign out' },
  signingOut: { zh: '正在退出登录…', en: 'Signing out…' },
  signOutQuestion: { zh: '现在退出登录吗？', en: 'Sign out now?' },
  signOutAbout: {
    zh: '有回答还在生成，退出登录会停止它。',
    en: 'An answer is still being written. Signing out stops it.',
  },

  planFree: { zh: '免费版', en: 'Free' },
  planPersonal: { zh: '个人版', en: 'Personal' },
  planPro: { zh: '专业版', en: 'Pro' },
  planPower: { zh: '高级版', en: 'Power' },

  offline: { zh: '当前离线', en: 'You’re offline' },
} as const;
