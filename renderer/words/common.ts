/** Words that many pages share. */
export const commonWords = {
  cancel: { zh: '取消', en: 'Cancel' },
  close: { zh: '关闭', en: 'Close' },
  save: { zh: '保存', en: 'Save' },
  delete: { zh: '删除', en: 'Delete' },
  back: { zh: '返回', en: 'Back' },
  copy: { zh: '复制', en: 'Copy' },
  copied: { zh: '已复制', en: 'Copied' },
  fine: { zh: '好', en: 'OK' },
  retry: { zh: '重试', en: 'Try again' },
  maybeNotSaved: {
    zh: (what: string) => `“${what}”可能没有保存。`,
    en: (what: string) => `“${what}” may not have been saved.`,
  },
  loading: { zh: '正在载入…', en: 'Loading…' },
  showPassword: { zh: '显示密码', en: 'Show password' },
  hidePassword: { zh: '隐藏密码', en: 'Hide password' },
  unclear: {
    zh: '不清楚是否已完成。请先看看现在的状态，再决定是否重试。',
    en: 'It isn’t clear whether this was done. Look how things stand before you try again.',
  },
  task: { zh: '任务', en: 'Task' },
  dismiss: { zh: '关闭提示', en: 'Dismiss' },
} as const;
