export const componentWords = {
  component: { zh: '组件', en: 'Part of the answer' },
  growing: { zh: '正在准备…', en: 'Being prepared…' },
  growingWidget: { zh: '正在编写小组件…', en: 'A widget is being written…' },
  simpler: { zh: '正在换成更简单的形式…', en: 'Being replaced by a simpler form…' },
  sentLater: { zh: '回答写完后就可以发送。', en: 'You can send it as soon as the answer is done.' },

  // Tables.
  rows: {
    zh: (count: string) => `${count} 行`,
    en: (count: string) => (count === '1' ? '1 row' : `${count} rows`),
  },
  allRows: { zh: (count: string) => `显示全部 ${count} 行`, en: (count: string) => `Show all ${count} rows` },
  fewerRows: { zh: '收起', en: 'Show fewer' },
  sortBy: { zh: (column: string) => `按“${column}”排序`, en: (column: string) => `Sort by ${column}` },
  cut: { zh: '只载入了一部分数据。', en: 'Only part of the data was loaded.' },
  noRows: { zh: '没有数据', en: 'No rows' },
  yes: { zh: '是', en: 'Yes' },
  no: { zh: '否', en: 'No' },
  dataAway: { zh: '数据现在无法载入。', en: 'The data can’t be loaded now.' },
  dataGone: { zh: '数据已经不在了。', en: 'The data are no longer there.' },

  // Charts, diagrams and maps.
  chart: {
    zh: (marks: number) => `图表，共 ${marks} 个数据点，可用方向键查看`,
    en: (marks: number) =>
      `Chart with ${marks === 1 ? '1 mark' : `${marks} marks`}: the arrow keys tell them one by one`,
  },
  places: { zh: '地点', en: 'Places' },
  drawLater: { zh: '现在无法绘制。', en: 'It can’t be drawn now.' },

  // Calculators and forms.
  less: { zh: (label: string) => `减少：${label}`, en: (label: string) => `Less: ${label}` },
  more: { zh: (label: string) => `增加：${label}`, en: (label: string) => `More: ${label}` },
  copy: { zh: '复制', en: 'Copy' },
  copied: { zh: '已复制', en: 'Copied' },
  needed: { zh: '请填写。', en: 'Please fill this in.' },
  number: { zh: '请输入数字。', en: 'Please enter a number.' },
  whole: { zh: '请输入整数。', en: 'Please enter a whole number.' },
  atLeast: { zh: (least: number) => `不能小于 ${least}。`, en: (least: number) => `At least ${least}.` },
  atMost: { zh: (most: number) => `不能大于 ${most}。`, en: (most: number) => `At most ${most}.` },
  longer: {
    zh: (least: number) => `至少 ${least} 个字符。`,
    en: (least: number) => `At least ${least === 1 ? '1 character' : `${least} characters`}.`,
  },
  shorter: {
    zh: (most: number) => `最多 ${most} 个字符。`,
    en: (most: number) => `At most ${most === 1 ? '1 character' : `${most} characters`}.`,
  },
  choose: { zh: '请选择', en: 'Choose' },
  submit: { zh: '提交', en: 'Submit' },

  // Widgets and tools.
  widgetAway: { zh: '小组件现在无法载入。', en: 'The widget can’t be loaded now.' },
  widgetBusy: {
    zh: '小组件让窗口无法响应，已停止。',
    en: 'The widget was stopped, because it kept the window busy.',
  },
  widgetPrompt: {
    zh: (words: string) => `小组件想发送消息：“${words}”`,
    en: (words: string) => `The widget wants to send: “${words}”`,
  },
  widgetLink: {
    zh: (address: string) => `小组件想打开：${address}`,
    en: (address: string) => `The widget wants to open: ${address}`,
  },
  openLink: { zh: '打开', en: 'Open' },
  send: { zh: '发送', en: 'Send' },
  saveTool: { zh: '存为工具', en: 'Save as a tool' },
  toolNotSaved: { zh: '没有保存，请再试一次。', en: 'It wasn’t saved. Please try again.' },

  // Lists that are worked through.
  done: {
    zh: (done: number, of: number) => `已完成 ${done} / ${of}`,
    en: (done: number, of: number) => `${done} of ${of} done`,
  },
  step: {
    zh: (at: number, of: number) => `第 ${at} 步，共 ${of} 步`,
    en: (at: number, of: number) => `Step ${at} of ${of}`,
  },
  stepDone: { zh: '完成，下一步', en: 'Done, next step' },
  lastDone: { zh: '全部完成', en: 'All done' },
  back: { zh: '上一步', en: 'Back' },
  again: { zh: '从头开始', en: 'Start again' },
  notKept: { zh: '还没有保存到服务，稍后会再试。', en: 'Not stored with the service yet. It’s tried again later.' },
  day: { zh: (day: number) => `第 ${day} 天`, en: (day: number) => `Day ${day}` },
  sources: {
    zh: (count: number) => `${count} 个来源`,
    en: (count: number) => (count === 1 ? '1 source' : `${count} sources`),
  },
} as const;
