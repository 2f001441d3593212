export const projectsWords = {
  projects: { zh: '项目', en: 'Projects' },
  about: {
    zh: '在项目的文件夹里，Vesk 可以读写文件和运行命令。',
    en: 'In a project’s folder, the assistant can work with files and run commands.',
  },
  gone: { zh: '这个项目已不在这台电脑上。', en: 'This project is no longer on this computer.' },
  all: { zh: '所有项目', en: 'All projects' },
  outdated: { zh: '有些权限已不再生效', en: 'Some permissions no longer hold' },
  away: { zh: '文件夹不在原处', en: 'The folder isn’t in its place' },
  notReady: { zh: '需要重新选择文件夹', en: 'Its folder needs to be chosen again' },
  registering: { zh: '正在登记…', en: 'Being registered…' },
  working: { zh: 'Vesk 正在这里工作', en: 'The assistant is working here' },
  notListed: { zh: '没有读到云端的项目。', en: 'Projects in the cloud couldn’t be loaded.' },
  newChat: { zh: '新对话', en: 'New chat' },
  chats: { zh: '对话', en: 'Chats' },
  noNewChats: { zh: '最近的对话都不在这里。', en: 'None of your newest chats is here.' },
  noChats: { zh: '还没有在这里的对话。', en: 'No chats here yet.' },
  showAll: { zh: '显示全部', en: 'Show all' },
  running: { zh: '正在运行', en: 'Running now' },
  allowAhead: { zh: '提前允许…', en: 'Allow ahead…' },
  isOutside: { zh: '你已允许它离开沙箱。', en: 'You let it leave the sandbox.' },
  wantsOutside: { zh: '它在等你决定能否离开沙箱。', en: 'It waits for your word on leaving the sandbox.' },
  lookAtIt: { zh: '查看输出', en: 'View output' },
  permissions: { zh: '在这里可以做什么', en: 'What it may do here' },
  forTask: { zh: '只在当前任务内允许', en: 'Allowed for one task' },
  end: { zh: '结束', en: 'End' },
  notEnded: { zh: '没有结束，请再试一次。', en: 'It still holds. Please try again.' },
  choose: { zh: '选择…', en: 'Choose…' },
  newFolders: { zh: '项目默认位置', en: 'Folders of new projects' },
  newFoldersAbout: {
    zh: '没有文件夹的项目会在这里得到一个。',
    en: 'A project that has no folder gets one here.',
  },
  bindMine: { zh: '绑定到我的文件夹', en: 'Use my own folder…' },
  chooseFolder: { zh: '选文件夹', en: 'Choose a folder…' },
  getsFolder: {
    zh: (name: string) => `“${name}”会在这台电脑上得到一个文件夹。`,
    en: (name: string) => `“${name}” gets a folder on this computer.`,
  },
  hasFolder: {
    zh: (name: string, path: string) => `“${name}”的文件夹：${path}`,
    en: (name: string, path: string) => `The folder of “${name}”: ${path}`,
  },
  needsFolder: {
    zh: '要继续，需要你选择这台电脑上的一个文件夹。',
    en: 'To go on, VeskBrell needs a folder that you choose on this computer.',
  },
  needsFolderFor: {
    zh: (name: string) => `要继续“${name}”，需要你选择这台电脑上的一个文件夹。`,
    en: (name: string) => `To go on with “${name}”, VeskBrell needs a folder that you choose on this computer.`,
  },
  /** Sent as the person's message. */
  goOnThere: { zh: '我选好了文件夹，请在那里继续。', en: 'I have chosen a folder. Please go on there.' },
  notGoneOn: {
    zh: '文件夹已选好，但工作还没有继续。',
    en: 'The folder is chosen, but the work hasn’t gone on yet.',
  },
  updateFirst: {
    zh: '这次的文件留在了云端：你电脑上的 VeskBrell 需要先更新，才能为项目创建文件夹。',
    en: 'The files stayed in the cloud this time. VeskBrell on your computer needs an update before it can make folders for projects.',
  },
  update: { zh: '更新', en: 'Update' },
  usualPlace: { zh: '使用默认位置', en: 'Use the usual place' },
  notChanged: { zh: '没有更改。', en: 'Nothing was changed.' },
  outputs: { zh: '输出文件夹', en: 'Output folders' },
  isOutput: { zh: '命令可以在这里写入和删除文件。', en: 'Commands write and delete files here as they like.' },
  isOffered: {
    zh: '这里像是命令生成的文件，目前按你自己的文件保护。',
    en: 'It looks made by commands. So far its files are guarded like your own.',
  },
  isGuarded: { zh: '这是你自己的资料，命令不能写入。', en: 'Your own files: commands can’t write here.' },
  letWrite: { zh: '允许命令写入此目录', en: 'Let commands write here' },
  guard: { zh: '这是我的资料', en: 'Guard it' },
  keeping: { zh: '文件', en: 'Files' },
  madeHere: { zh: '这个文件夹是为项目新建的', en: 'This folder was made for the project' },
  madeHereAbout: {
    zh: '可以把文件移到你自己的文件夹里。',
    en: 'Its files can move into a folder of your own.',
  },
  keptBoth: {
    zh: (count: number) => `${count} 个文件与你文件夹里的同名文件不同，已用新名称存入。`,
    en: (count: number) =>
      count === 1
        ? 'Your folder had another file of the same name: one came under a new name.'
        : `Your folder had other files of the same names: ${count} came under new names.`,
  },
  firstStays: { zh: '原来的文件夹还在。', en: 'The first folder is still in its place.' },
} as const;
