export const terminalWords = {
  terminal: { zh: '终端', en: 'Terminal' },
  showFolder: { zh: '显示文件夹', en: 'Show the folder' },
  notShown: { zh: '没能打开文件夹，请再试一次。', en: 'The folder couldn’t be opened. Please try again.' },
  assistantTypes: { zh: '正在这里输入命令', en: 'It types commands here' },
  typeYourself: { zh: '请你来输入，Vesk 看不到', en: 'Type it yourself, unseen by VeskBrell' },
  finishLine: { zh: '请先结束你的这一行：回车或 Ctrl+C', en: 'Finish your line: Return or Ctrl+C' },
  endProgram: { zh: '请先退出你正在用的程序', en: 'Close your program here first' },
  lineFollows: { zh: '它的命令结束后，就轮到你输入的这一行', en: 'Your line follows once its command has ended' },
  noFolder: { zh: '终端在项目文件夹里打开', en: 'A terminal opens in a folder' },
  noFolderAbout: {
    zh: '选择这台电脑上的一个文件夹，Vesk 也可以在那里工作。',
    en: 'Choose one on this computer. VeskBrell can work there too.',
  },
  gone: { zh: '这个终端已经关闭', en: 'This terminal is closed' },
  openAgain: { zh: '重新打开', en: 'Open again' },
  tryAgain: { zh: '重试', en: 'Try again' },
  ended: { zh: '已结束', en: 'Ended' },
  endedWith: { zh: (code: number) => `已结束，代码 ${code}`, en: (code: number) => `Ended with code ${code}` },
  cancelled: { zh: '没有打开终端。', en: 'No terminal was opened.' },
  unavailable: {
    zh: '系统确认框无法显示，因此没有打开终端。',
    en: 'The system could not ask you, so no terminal was opened.',
  },
  limit: {
    zh: '这个文件夹已经有三个终端。请先关闭一个。',
    en: 'Three terminals of this folder are open. Close one of them first.',
  },
  missing: {
    zh: '文件夹不在原来的位置。把它移回去，或在“设置 → 文件夹”中重新选择。',
    en: 'The folder is not where it was. Put it back, or choose its new place in Settings, under Folders.',
  },
  unbound: {
    zh: '这个项目在这台电脑上没有文件夹。',
    en: 'This project has no folder on this computer.',
  },
  unsupported: {
    zh: '终端只能在 macOS 和 Linux 上使用。',
    en: 'Terminals are there on macOS and Linux only.',
  },
  failed: { zh: '终端没能启动。', en: 'The terminal did not start.' },
} as const;
