import { viewWords } from '../parts/viewWords.ts';

export const wikiWords = {
  ...viewWords,
  about: {
    zh: 'Vesk 会把你的记忆、笔记和资料整理成页面，并随时更新。',
    en: 'VeskBrell writes pages from your memories, notes and sources, and keeps them up to date.',
  },
  look: { zh: '查看', en: 'View' },
  notRead: { zh: '没能载入这个页面。', en: 'This page could not be loaded.' },
  empty: { zh: '这个页面还是空的。', en: 'This page is still empty.' },
  versions: { zh: '版本', en: 'Versions' },
  version: { zh: (version: number) => `版本 ${version}`, en: (version: number) => `Version ${version}` },
  current: { zh: '当前', en: 'now' },
  changes: { zh: '改动', en: 'Changes' },
  noChanges: { zh: '内容相同。', en: 'Nothing differs.' },
  restore: { zh: '恢复', en: 'Restore' },
  notDone: { zh: '没能完成。请重试。', en: 'This did not work. Try again.' },
  toMend: { zh: '可以补充的内容', en: 'What is missing or unclear' },
  nothingNear: { zh: '还没有与它相关的内容。', en: 'Nothing belongs to it yet.' },
  notKnown: {
    zh: 'Vesk 还没有整理这一项。',
    en: 'VeskBrell has not worked this out yet.',
  },
  further: { zh: '间接相关', en: 'Further away' },
  tooMany: { zh: '只显示了最接近的部分。', en: 'Only the nearest are shown.' },
  back: { zh: '返回', en: 'Back' },
  open: { zh: '打开', en: 'Open' },
  conversation: { zh: '对话', en: 'Chat' },
  project: { zh: '项目', en: 'Project' },
  note: { zh: '笔记', en: 'Note' },
  memory: { zh: '记忆', en: 'Memory' },
  knowledge_source: { zh: '资料', en: 'Source' },
  artifact: { zh: '成果', en: 'Result' },
  tag: { zh: '标签', en: 'Tag' },
  memories: {
    zh: (count: number) => `${count} 条记忆`,
    en: (count: number) => (count === 1 ? '1 memory' : `${count} memories`),
  },
  notes: {
    zh: (count: number) => `${count} 篇笔记`,
    en: (count: number) => (count === 1 ? '1 note' : `${count} notes`),
  },
  written: {
    zh: (count: number) => `${count} 个页面`,
    en: (count: number) => (count === 1 ? '1 page' : `${count} pages`),
  },
} as const;
