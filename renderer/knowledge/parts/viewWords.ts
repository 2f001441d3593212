/** The titles of views, which are in the first load. */
export const viewWords = {
  delegated: { zh: '交给它的事', en: 'What it takes care of' },
  decided: { zh: '它怎样处理的', en: 'What it made of it' },
  results: { zh: '结果', en: 'Results' },
  rewrite: { zh: '改写草稿', en: 'Improve the draft' },
  asTask: { zh: '作为任务跟进', en: 'Keep as a task' },
  noTask: { zh: '不作为任务', en: 'Not as a task' },
  template: { zh: '常用请求', en: 'Template' },
  noTemplate: { zh: '不用这个模板', en: 'Not by this template' },
  pages: { zh: 'Vesk 的整理', en: 'Worked out by VeskBrell' },
  related: { zh: '相关笔记', en: 'Related notes' },
} as const;
