export const oneWords = {
  gone: { zh: '这个连接器已不存在。', en: 'This connector isn’t there any more.' },

  allowed: { zh: 'Vesk 可以做什么', en: 'What VeskBrell may do there' },
  chooseTools: { zh: '选择 Vesk 可以做什么。', en: 'Choose what VeskBrell may do there.' },
  allow: {
    zh: (count: number) => `允许 ${count} 个工具`,
    en: (count: number) => (count === 1 ? 'Allow 1 tool' : `Allow ${count} tools`),
  },
  dontAllow: { zh: '不允许', en: 'Don’t allow' },
  change: { zh: '更改…', en: 'Change…' },
  withdraw: { zh: '全部撤回', en: 'Withdraw all' },
  noTools: { zh: '它现在没有提供任何工具。', en: 'It offers no tools at the moment.' },
  notAllowed: { zh: '没有更改许可，请再试一次。', en: 'The permission was not changed. Please try again.' },
  changed: {
    zh: '这个连接器刚刚变了，请重新选择。',
    en: 'This connector has just changed. Please choose again.',
  },
  kindOf: { zh: (tool: string) => `${tool}会做什么`, en: (tool: string) => `What ${tool} does` },
  mayLeave: { zh: '可以发送到那里的内容', en: 'What may be sent there' },

  flagged: {
    zh: '它的说明里有可疑内容。信任这个连接器时才允许。',
    en: 'Something in its description is suspicious. Allow it only if you trust this connector.',
  },

  since: { zh: '允许于', en: 'Since' },
  account: { zh: '账号', en: 'Account' },
  folders: { zh: '可用文件夹', en: 'Folders it may use' },
  sends: { zh: '可以发送', en: 'May send' },

  protocol: { zh: '协议', en: 'Protocol' },
  experimental: { zh: '试验性', en: 'experimental' },
  size: { zh: '占用', en: 'Takes up' },
  tokens: { zh: (count: string) => `每次约 ${count} tokens`, en: (count: string) => `About ${count} tokens each time` },
  installing: { zh: '正在安装…', en: 'Being installed…' },
  notInstalled: { zh: '安装失败。请移除后重试。', en: 'The installation failed. Remove it and try again.' },
  connection: { zh: '连接', en: 'Connection' },
  runs: { zh: '运行于', en: 'Runs' },
  serves: { zh: '用于', en: 'For' },
  oneProject: { zh: '仅一个项目', en: 'One project only' },
  address: { zh: '地址', en: 'Address' },
  program: { zh: '程序', en: 'Program' },
  version: { zh: '版本', en: 'Version' },
  newer: { zh: (version: string) => `有新版本 ${version}`, en: (version: string) => `${version} is available` },
  notSupported: { zh: '不支持', en: 'Not supported' },
  takenFrom: { zh: '导入自', en: 'Imported from' },
  sourceChanged: {
    zh: '导入它的设置之后有改动。这个连接器仍按原来的设置运行。',
    en: 'The settings it was imported from have changed since. The connector still works as it was.',
  },
  sourceMissing: {
    zh: '导入它的设置已不存在。这个连接器仍按原来的设置运行。',
    en: 'The settings it was imported from are gone. The connector still works as it was.',
  },
  takeAgain: { zh: '重新导入…', en: 'Import it again…' },
  leftOut: { zh: '未导入', en: 'Left out' },
  mayAlso: { zh: '还可以', en: 'It may also' },
  desktop_input: { zh: '操作鼠标和键盘', en: 'Use the mouse and the keyboard' },
  use: { zh: '使用这个连接器', en: 'Use this connector' },
  again: { zh: '重新启动', en: 'Start again' },
  startedAgain: { zh: '下次使用时会重新启动。', en: 'It starts again when it is next used.' },
  notTried: { zh: '没有连接上。', en: 'It still can’t be reached.' },
  notAgain: { zh: '无法重新启动。', en: 'It could not be started again.' },
  removeThis: { zh: '移除这个连接器', en: 'Remove this connector' },
  remove: { zh: '移除', en: 'Remove' },
  removeAsk: { zh: (name: string) => `移除“${name}”？`, en: (name: string) => `Remove ${name}?` },
  removeAbout: {
    zh: 'Vesk 将不能再使用它，给它的许可和密钥也会一并移除。',
    en: 'VeskBrell can’t use it any more. What it was allowed and its keys are removed too.',
  },
  removeAboutThere: {
    zh: 'Vesk 将不能再使用它，给它的许可也会一并移除。它的密钥会留在运行它的那台电脑的钥匙串里。',
    en: 'VeskBrell can’t use it any more. What it was allowed is removed too. Its keys stay in the keychain of the computer on which it ran.',
  },
  keysLeft: {
    zh: (name: string) => `${name}的密钥还在钥匙串里`,
    en: (name: string) => `The keys of ${name} are still in the keychain`,
  },
  keysLeftAbout: {
    zh: '连接器已移除，但钥匙串没有回应。请解锁后再试。',
    en: 'The connector is removed, but the keychain did not answer. Unlock it, and try again.',
  },
  notRemoved: { zh: '没有移除，请再试一次。', en: 'It was not removed. Please try again.' },

  key: { zh: (name: string) => `${name} 的值`, en: (name: string) => `Value of ${name}` },
  keyHere: { zh: '保存在这台电脑的钥匙串里', en: 'Stays in the keychain of this computer' },
  keyCore: { zh: '加密保存在云端', en: 'Kept encrypted in the cloud' },
  keyOfAnother: { zh: '保存在运行它的那台电脑上', en: 'Kept on the computer on which it runs' },
  keyThere: { zh: '已经有一个值', en: 'There is a value' },
  replaceKey: { zh: '替换…', en: 'Replace…' },
  keyNotKept: { zh: '没有保存，请检查后再试。', en: 'It was not kept. Please check it and try again.' },
  keyUnfit: {
    zh: '钥匙串无法保存这个值：它太长，或者含有引号、反斜杠、中文等非英文字符。',
    en: 'The keychain can’t keep this value: it is too long, or has characters other than English letters, digits and common signs.',
  },
  keys: { zh: '密钥', en: 'Keys' },

  reach: { zh: '可以访问的网站', en: 'Sites it may reach' },
  reachAbout: {
    zh: '用逗号分隔，最多 32 个。留空则不能访问网络。',
    en: 'Separate them by commas, 32 at most. Without any it can’t reach the network.',
  },
  notUsed: { zh: (parts: string) => `不能使用：${parts}`, en: (parts: string) => `Can’t be used: ${parts}` },
  reachSaved: {
    zh: '已更改。使用前请重新选择它可以做什么。',
    en: 'Changed. Choose again what it may do before it is used.',
  },

  log: { zh: '发生了什么', en: 'What happened' },
  showLog: { zh: '查看', en: 'Show' },
  noEvents: { zh: '还没有使用过。', en: 'It has not been used yet.' },
  older: { zh: '更早的记录不再显示。', en: 'Older entries are not shown.' },
  listed: {
    zh: (count: number) => `提供 ${count} 个工具`,
    en: (count: number) => (count === 1 ? 'Offered 1 tool' : `Offered ${count} tools`),
  },
  read: { zh: '读取了一个文件', en: 'Read one of its files' },

  messages: { zh: '可以这样开始', en: 'Ways to start' },
  useMessage: { zh: '放入新对话', en: 'Use in a new chat' },
  notRendered: { zh: '无法准备这条消息。', en: 'The message could not be prepared.' },
} as const;

/** What a tool does to the world outside, as a person has to understand it. */
export const effectWords = {
  none: { zh: '无影响', en: 'No effect' },
  read: { zh: '读取', en: 'Reads' },
  write: { zh: '更改', en: 'Changes' },
  local_write: { zh: '更改', en: 'Changes' },
  remote_write: { zh: '更改', en: 'Changes' },
  external: { zh: '发送', en: 'Sends' },
  destructive: { zh: '删除', en: 'Deletes' },
} as const;

export const dataWords = {
  none: { zh: '什么都不发送', en: 'Nothing' },
  public: { zh: '公开的内容', en: 'Public things' },
  personal: { zh: '关于你的内容', en: 'Things about you' },
  project_files: { zh: '项目里的文件', en: 'Files of projects' },
  confidential: { zh: '机密内容', en: 'Confidential things' },
} as const;

export const outcomeWords = {
  succeeded: { zh: '完成', en: 'Done' },
  failed: { zh: '失败', en: 'Failed' },
  timed_out: { zh: '没有及时回应', en: 'No answer in time' },
  unknown: { zh: '不知道是否完成', en: 'Unclear whether it was done' },
} as const;
