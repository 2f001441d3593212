export const chatWords = {
  you: { zh: '你', en: 'You' },
  assistant: { zh: '助手', en: 'Assistant' },
  messages: { zh: '消息', en: 'Messages' },

  // An empty chat.
  greeting: { zh: '今天想做点什么？', en: 'What would you like to do?' },
  starterExplain: { zh: '用简单的话给我解释一下：', en: 'Explain in plain words: ' },
  starterWrite: { zh: '帮我写一封信，内容是', en: 'Help me write a letter about ' },
  starterCompare: { zh: '帮我比较这几个选择：', en: 'Compare these options for me: ' },
  starterPlan: { zh: '帮我一步一步计划', en: 'Plan this with me, step by step: ' },

  // The composer.
  message: { zh: '消息', en: 'Message' },
  placeholder: { zh: '写消息…', en: 'Write a message…' },
  placeholderRunning: { zh: '可以先写下一条消息…', en: 'Write the next message meanwhile…' },
  placeholderAsked: { zh: '写下你的回答…', en: 'Write your answer…' },
  send: { zh: '发送', en: 'Send' },
  stop: { zh: '停止', en: 'Stop' },
  stopping: { zh: '正在停止…', en: 'Stopping…' },
  waitToSend: { zh: '回答写完后就可以发送。', en: 'You can send it as soon as the answer is done.' },
  model: { zh: '模型', en: 'Model' },
  modelAuto: { zh: '自动', en: 'Auto' },
  effort: { zh: '思考深度', en: 'Effort' },
  effortStandard: { zh: '标准', en: 'Standard' },
  effortThinking: { zh: '深入', en: 'Thinking' },
  effortDeep: { zh: '最深', en: 'Deep' },
  notChosen: { zh: '没能换用这个模型。', en: 'The model could not be changed.' },

  // A message that could not be sent.
  notSentOffline: {
    zh: '没能连上 VeskBrell，消息没有发出。文字还在输入框里。',
    en: 'VeskBrell couldn’t be reached, so your message wasn’t sent. It’s back in the field below.',
  },
  notSent: {
    zh: '消息没有发出，文字还在输入框里。',
    en: 'Your message wasn’t sent. It’s back in the field below.',
  },
  notSentBecause: {
    zh: (reason: string) => `消息没有发出：${reason}`,
    en: (reason: string) => `Your message wasn’t sent: ${reason}`,
  },
  notSure: {
    zh: '不确定消息是否送达。如果已经送达，会自动停止。文字还在输入框里。',
    en: 'It isn’t clear whether your message arrived. If it did, it will be stopped. Your text is back in the field below.',
  },
  signInAgain: { zh: '请重新登录后再发送。', en: 'Sign in again to send it.' },
  quotaWindow: { zh: '这段时间的额度已经用完。', en: 'You’ve used what your plan gives for now.' },
  quotaWeek: { zh: '本周的额度已经用完。', en: 'You’ve used this week’s allowance.' },
  quotaTier: { zh: '你的套餐不包含这个功能。', en: 'Your plan doesn’t include this.' },
  quotaAgain: { zh: (when: string) => `${when}恢复。`, en: (when: string) => `It’s back ${when}.` },
  plans: { zh: '查看套餐', en: 'See plans' },
  notStopped: { zh: '没能停止回答，请再试一次。', en: 'The answer couldn’t be stopped. Please try again.' },

  // The transcript.
  toEnd: { zh: '到最新消息', en: 'To the latest message' },
  notLoaded: { zh: '对话没有载入', en: 'This conversation couldn’t be loaded' },
  notLoadedAbout: {
    zh: '会自动重试。之前的内容都还在。',
    en: 'Trying again by itself. Nothing in it is lost.',
  },
  showAll: { zh: '显示全部', en: 'Show all' },
  showLess: { zh: '收起', en: 'Show less' },
  copyMessage: { zh: '复制', en: 'Copy' },
  details: { zh: '详细信息', en: 'Details' },
  answered: { zh: '回答已完成', en: 'The answer is complete' },

  // A run that goes on.
  working: { zh: '正在处理…', en: 'Working on it…' },
  seconds: { zh: (count: number) => `${count} 秒`, en: (count: number) => `${count} s` },
  minutes: {
    zh: (minutes: number, seconds: number) => `${minutes} 分 ${seconds} 秒`,
    en: (minutes: number, seconds: number) => `${minutes} min ${seconds} s`,
  },
  lineAway: {
    zh: '连接断开了，恢复后会自动继续。',
    en: 'The connection is gone. It goes on by itself once it’s back.',
  },
  lineLost: {
    zh: '暂时收不到这个回答，正在重新连接。',
    en: 'This answer can’t be followed right now. Connecting again…',
  },
  steps: { zh: '步骤', en: 'Steps' },
  noSteps: { zh: '直接回答，没有其他步骤。', en: 'Answered directly, without other steps.' },

  // How it ended.
  stopped: { zh: '已停止', en: 'Stopped' },
  failed: { zh: '回答没有完成。', en: 'The answer wasn’t finished.' },
  timedOut: { zh: '用时太长，回答没有完成。', en: 'It took too long, so the answer wasn’t finished.' },
  notDone: { zh: '没有全部完成。', en: 'Not everything got done.' },
  askAgain: { zh: '再问一次', en: 'Ask again' },

  // What is asked of the person.
  waiting: { zh: '等你回复', en: 'Waiting for you' },
  waitAnswer: { zh: '请在下面写下你的回答。', en: 'Write your answer below.' },
  waitApproval: { zh: '需要你先同意。', en: 'It needs your approval first.' },
  waitDesktop: {
    zh: '请在这台电脑上操作，完成后它会继续。',
    en: 'Do this on the computer. It goes on when you’re done.',
  },
  waitParse: {
    zh: '需要在云端读取你的文件，请先同意。',
    en: 'Your file has to be read in the cloud. It needs your consent.',
  },
  loginHere: { zh: '在这台电脑上登录', en: 'Sign in on this computer' },
  loginNot: { zh: '不登录，继续', en: 'Go on without signing in' },
  notDecided: { zh: '没有送达，请再试一次。', en: 'That didn’t get through. Please try again.' },

  // Lines for what it does, where Core has no words of its own.
  thinking: { zh: '正在思考', en: 'Thinking' },
  thought: { zh: '思考', en: 'Thought' },
  toolCommand: { zh: '运行命令', en: 'Ran a command' },
  toolWeb: { zh: '查看网页', en: 'Looked at a page' },
  toolDesktop: { zh: '在电脑上操作', en: 'Did something on the computer' },
  toolSkill: { zh: '使用技能', en: 'Used a skill' },
  toolMcp: { zh: '使用工具', en: 'Used a tool' },
  toolMemory: { zh: '查看记忆', en: 'Looked into the memory' },
  toolApp: { zh: '查看应用', en: 'Looked into the application' },
  toolFile: { zh: '处理文件', en: 'Worked on a file' },
  manyCommand: { zh: (count: number) => `运行了 ${count} 个命令`, en: (count: number) => `Ran ${count} commands` },
  manyWeb: { zh: (count: number) => `查看了 ${count} 个网页`, en: (count: number) => `Looked at ${count} pages` },
  manyFile: { zh: (count: number) => `处理了 ${count} 个文件`, en: (count: number) => `Worked on ${count} files` },
  manyOther: { zh: (count: number) => `${count} 个步骤`, en: (count: number) => `${count} steps` },
  exitCode: { zh: (code: number) => `退出代码 ${code}`, en: (code: number) => `Ended with code ${code}` },
  timedOutCommand: { zh: '超时停止', en: 'Stopped: it took too long' },
  notStarted: { zh: '没能启动', en: 'It didn’t start' },
  signal: { zh: (name: string) => `被 ${name} 停止`, en: (name: string) => `Stopped by ${name}` },
  httpStatus: { zh: (status: number) => `网页返回 ${status}`, en: (status: number) => `The page answered ${status}` },
  lines: {
    zh: (from: number, to: number) => `第 ${from}–${to} 行`,
    en: (from: number, to: number) => `Lines ${from}–${to}`,
  },
  confirmOn: {
    zh: (device: string) => `等待在“${device}”上确认`,
    en: (device: string) => `To be confirmed on ${device}`,
  },
  desktopStep: { zh: '桌面操作', en: 'Desktop step' },
  goalReached: { zh: '已检查结果', en: 'Checked the result' },
  goalOpen: { zh: '结果还不确定', en: 'The result isn’t certain' },
  documentPlanned: { zh: '拟定提纲', en: 'Drew up the outline' },
  documentMade: { zh: '生成文档', en: 'Made the document' },
  sections: {
    zh: (count: number) => `${count} 个部分`,
    en: (count: number) => (count === 1 ? '1 part' : `${count} parts`),
  },
  pages: { zh: (count: number) => `${count} 页`, en: (count: number) => (count === 1 ? '1 page' : `${count} pages`) },
  filesChanged: {
    zh: (count: number) => `修改了 ${count} 个文件`,
    en: (count: number) => (count === 1 ? 'Changed 1 file' : `Changed ${count} files`),
  },
  changeRejected: { zh: '你拒绝了修改', en: 'You declined the change' },
  changeChecked: { zh: '检查修改', en: 'Checked the change' },

  // An artifact.
  kindDocument: { zh: '文档', en: 'Document' },
  kindPresentation: { zh: '演示文稿', en: 'Presentation' },
  kindWebPage: { zh: '网页', en: 'Web page' },
  kindImage: { zh: '图片', en: 'Picture' },
  kindOther: { zh: '成果', en: 'Result' },
  version: { zh: (number: number) => `第 ${number} 版`, en: (number: number) => `Version ${number}` },
  files: {
    zh: (count: number) => `${count} 个文件`,
    en: (count: number) => (count === 1 ? '1 file' : `${count} files`),
  },

  // Details of a message.
  when: { zh: '时间', en: 'Written' },
  took: { zh: '用时', en: 'Took' },
  writtenBy: { zh: '模型', en: 'Model' },
  cost: { zh: '费用', en: 'Cost' },
  credits: { zh: (count: string) => `${count} 点额度`, en: (count: string) => `${count} credits` },
  thinkingTokens: {
    zh: (count: string) => `思考 ${count} tokens`,
    en: (count: string) => `${count} tokens of thinking`,
  },
  context: { zh: '上下文', en: 'Context' },
  contextUsed: {
    zh: (used: string, of: string) => `${used} / ${of} tokens`,
    en: (used: string, of: string) => `${used} of ${of} tokens`,
  },
  summedUp: {
    zh: (count: number) => `较早的 ${count} 条消息已概括`,
    en: (count: number) => `${count} earlier messages summed up`,
  },
  documentsRead: { zh: '读过的文件', en: 'Documents read' },
  attachment: { zh: (number: number) => `附件 ${number}`, en: (number: number) => `Attachment ${number}` },
  readWhole: { zh: '全部', en: 'All of it' },
  readPages: {
    zh: (read: number, of: number) => `${read} / ${of} 页`,
    en: (read: number, of: number) => `${read} of ${of} pages`,
  },
  sources: { zh: '来源', en: 'Sources' },
  citations: { zh: '引用', en: 'Citations' },
  citationsVerified: {
    zh: (good: number, of: number) => `${of} 处引用中有 ${good} 处已核实`,
    en: (good: number, of: number) => `${good} of ${of} checked and right`,
  },
  provenance: { zh: '文字来自', en: 'The text comes from' },
  fromModel: { zh: '模型', en: 'the model' },
  fromTool: { zh: '工具结果', en: 'tools' },
  fromSystem: { zh: '系统文字', en: 'fixed texts' },
  fromUser: { zh: '你的文字', en: 'your own words' },
  noDetails: { zh: '没有更多信息。', en: 'There is nothing more to tell.' },
} as const;
