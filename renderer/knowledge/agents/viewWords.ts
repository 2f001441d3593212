/** The titles of views, which are in the first load. */
export const viewWords = {
  delegated: { zh: '交给它的事', en: 'What it takes care of' },
  decided: { zh: '它怎样处理的', en: 'What it made of it' },
  results: { zh: '结果', en: 'Results' },
  rewrite: { zh: '改写草稿', en: 'Improve the draft' },
} as const;
