export const pointingWords = {
  point: { zh: '框选修改', en: 'Point and change' },
  pointing: { zh: '点选页面上要修改的地方，按 Esc 退出。', en: 'Click what should change. Esc ends this.' },
  whatChanges: { zh: '要怎么改？', en: 'What should change?' },
  example: { zh: '例如：改得简短一些', en: 'For example: make this shorter' },
  element: { zh: '所选内容', en: 'The selected part' },
  change: { zh: '修改', en: 'Change' },
  cancel: { zh: '取消', en: 'Cancel' },
  stop: { zh: '停止', en: 'Stop' },
  again: { zh: '重试', en: 'Try again' },
  changing: { zh: '正在修改…', en: 'Changing it…' },
  wholePage: {
    zh: (lines: number) => `正在重写整个页面${lines > 0 ? `（${lines} 行）` : ''}…`,
    en: (lines: number) => `Rewriting the whole page${lines > 0 ? ` (${lines} lines)` : ''}…`,
  },
  busy: { zh: 'VeskBrell 还在回答，请等它说完。', en: 'VeskBrell is still answering. Wait until it has finished.' },
  notSent: { zh: '没有发送。原因写在对话里。', en: 'This was not sent. The chat says why.' },
  notChanged: { zh: '没有改成，页面保持原样。', en: 'It could not be changed. The page is as it was.' },
} as const;
