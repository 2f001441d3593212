export const elsewhereWords = {
  elsewhere: {
    zh: '这个项目的文件在另一台电脑上。',
    en: 'The files of this project are on another computer.',
  },
  away: { zh: '那台电脑现在没有连接。', en: 'That computer isn’t connected right now.' },
  notAllowed: {
    zh: '那台电脑不允许远程控制。可以在它的设置中打开。',
    en: 'That computer doesn’t allow remote control. It can be allowed in its own settings.',
  },
  look: { zh: '再看一次', en: 'Look again' },
  there: { zh: '那台电脑上的 VeskBrell', en: 'VeskBrell on that computer' },
  tasks: { zh: '任务', en: 'Tasks' },
  programs: { zh: '程序', en: 'Programs' },
  changes: { zh: '改动', en: 'Changes' },
  logs: { zh: '日志', en: 'Log' },
  nothing: { zh: '没有内容。', en: 'Nothing there.' },
  hidden: { zh: '有些内容在那台电脑上就已隐去。', en: 'That computer keeps some of it to itself.' },
  more: { zh: '还有更多，这里没有全部列出。', en: 'Not everything is listed here.' },
  stop: { zh: '停止', en: 'Stop' },
  notStopped: { zh: '没有停止。', en: 'It wasn’t stopped.' },
  waits: { zh: '等待在那台电脑上确认。', en: 'It waits to be allowed on that computer.' },
} as const;

/** What computers say of their tasks and programs. */
export const stateWords = {
  queued: { zh: '等待开始', en: 'Not started yet' },
  leased: { zh: '进行中', en: 'Running' },
  active: { zh: '进行中', en: 'Running' },
  running: { zh: '进行中', en: 'Running' },
  paused: { zh: '已暂停', en: 'Paused' },
  completed: { zh: '已完成', en: 'Done' },
  succeeded: { zh: '已完成', en: 'Done' },
  exited: { zh: '已结束', en: 'Ended' },
  failed: { zh: '失败', en: 'Failed' },
  cancelled: { zh: '已停止', en: 'Stopped' },
} as const;
