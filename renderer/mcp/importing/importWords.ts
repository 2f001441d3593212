export const importWords = {
  title: { zh: '导入连接器', en: 'Import connectors' },
  found: {
    zh: (count: number) => `这台电脑上的其他程序还使用 ${count} 个。`,
    en: (count: number) => `Other programs on this computer use ${count} more.`,
  },
  import: { zh: '导入…', en: 'Import…' },
  about: {
    zh: '选择要让 Vesk 也使用的连接器。其他程序的设置不会改变。',
    en: 'Choose those that VeskBrell should use too. The other programs keep theirs.',
  },
  none: { zh: '没有其他程序使用连接器。', en: 'No other program here uses connectors.' },
  hidden: {
    zh: (count: number) => `有 ${count} 个无法读取。`,
    en: (count: number) => (count === 1 ? 'One could not be read.' : `${count} could not be read.`),
  },
  broken: { zh: (file: string) => `无法读取 ${file}。`, en: (file: string) => `${file} can’t be read.` },
  line: { zh: (line: number) => `请查看第 ${line} 行。`, en: (line: number) => `Look at line ${line}.` },
  unbound: {
    zh: (count: number) => `还有 ${count} 个属于 Vesk 不能使用的文件夹。`,
    en: (count: number) =>
      `${count === 1 ? 'One more belongs' : `${count} more belong`} to folders that VeskBrell can’t use.`,
  },
  lookAt: { zh: (list: string) => `导入后请检查：${list}`, en: (list: string) => `Look at these afterwards: ${list}` },
  untrusted: { zh: '那里不信任这个文件夹', en: 'Its folder isn’t trusted there' },
  install: { zh: '改为由 Vesk 安装…', en: 'Have VeskBrell install it instead…' },
  there: { zh: '已经导入', en: 'Already imported' },
  changedSince: { zh: '原来的设置已更改：重新导入', en: 'Changed since: import it again' },
  notPossible: { zh: '不能导入', en: 'Can’t be imported' },
  switchedOff: { zh: '在那里已关闭', en: 'Switched off there' },
  from: { zh: (file: string) => `来自 ${file}`, en: (file: string) => `From ${file}` },
  where: { zh: '运行于', en: 'Runs' },
  runner: { zh: '在这台电脑上', en: 'On this computer' },
  cloud: { zh: '在云端', en: 'In the cloud' },
  scope: { zh: '用于', en: 'For' },
  everything: { zh: '所有对话', en: 'All chats' },
  onlyIn: { zh: (name: string) => `只用于 ${name}`, en: (name: string) => `Only ${name}` },
  keyOf: { zh: (name: string) => `${name} 的值`, en: (name: string) => `Value of ${name}` },
  keychain: { zh: '保存在这台电脑上', en: 'Keep on this computer' },
  core: { zh: '加密保存在云端', en: 'Keep encrypted in the cloud' },
  skip: { zh: '不导入', en: 'Leave it out' },
  take: {
    zh: (count: number) => `导入 ${count} 个`,
    en: (count: number) => (count === 1 ? 'Import 1 connector' : `Import ${count} connectors`),
  },
  notTaken: { zh: '没有导入，请再试一次。', en: 'Nothing was imported. Please try again.' },
  done: {
    zh: (count: number) => `已导入 ${count} 个。现在选择它们可以做什么。`,
    en: (count: number) =>
      `${count === 1 ? 'One connector was' : `${count} connectors were`} imported. Now choose what they may do.`,
  },
  refused: { zh: (name: string) => `没有导入“${name}”。`, en: (name: string) => `${name} was not imported.` },
  missing: {
    zh: '这些值没有找到或没有保存。请在这里填写一次：',
    en: 'These values were not found here, or not kept. Type them once:',
  },
  show: { zh: '查看连接器', en: 'Show the connectors' },
} as const;
