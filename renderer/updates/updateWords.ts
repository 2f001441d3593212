export const updateWords = {
  ready: { zh: '新版本已就绪', en: 'New version is ready' },
  restart: { zh: '重新启动', en: 'Restart' },
  downloading: {
    zh: (percent: number) => `正在下载新版本 ${percent}%`,
    en: (percent: number) => `Downloading new version ${percent}%`,
  },
  notDownloaded: { zh: '新版本没有下载完', en: 'New version not downloaded' },

  restartQuestion: { zh: '现在重新启动吗？', en: 'Restart now?' },
  restartAbout: {
    zh: '有内容还没有完成，比如正在生成的回答或填了一半的表单。',
    en: 'Something isn’t finished yet, such as an answer being written or a form you’ve begun.',
  },

  title: { zh: '更新', en: 'Updates' },
  version: { zh: (version: string) => `VeskBrell ${version}`, en: (version: string) => `VeskBrell ${version}` },
  check: { zh: '检查更新', en: 'Check for updates' },
  idle: { zh: '会自动检查新版本。', en: 'Looks for new versions by itself.' },
  checking: { zh: '正在检查…', en: 'Checking…' },
  upToDate: { zh: '已是最新版本。', en: 'This is the newest version.' },
  isDownloading: {
    zh: (version: string, percent: number) => `正在下载 ${version}：${percent}%`,
    en: (version: string, percent: number) => `Downloading ${version}: ${percent}%`,
  },
  isReady: {
    zh: (version: string) => `${version} 已就绪，重新启动后生效。`,
    en: (version: string) => `${version} is ready. It starts when you restart.`,
  },
  cancelled: {
    zh: (version: string) => `已停止下载 ${version}。`,
    en: (version: string) => `Download of ${version} stopped.`,
  },
  failed: {
    zh: (version: string) => `${version} 没有下载完。`,
    en: (version: string) => `${version} couldn’t be downloaded.`,
  },
  notChecked: {
    zh: '没能检查更新，请检查网络后重试。',
    en: 'Couldn’t check for updates. Check your connection and try again.',
  },
  unavailable: { zh: '这台电脑上无法自动更新。', en: 'Automatic updates aren’t available on this computer.' },
  developer: { zh: '开发版本不会更新。', en: 'Developer builds aren’t updated.' },

  byHand: { zh: '自己下载安装', en: 'Install it yourself' },
  downloadPage: { zh: '打开下载页', en: 'Open the download page' },

  pages: { zh: '界面', en: 'Window' },
  pagesPending: {
    zh: '新界面已准备好，会在不打扰你的时候换上。',
    en: 'A newer one is ready and appears when it won’t disturb you.',
  },
  pagesActive: { zh: '已更新到较新的界面。', en: 'Updated since this version came out.' },
  pagesRolledBack: {
    zh: '较新的界面有问题，已恢复之前的界面。',
    en: 'A newer one didn’t work, so the earlier one is back.',
  },
  pagesNotChecked: { zh: '没有换上新界面。', en: 'No newer one was taken.' },
  useBuiltIn: { zh: '恢复原来的界面', en: 'Use the original' },
  notNow: {
    zh: '现在还不能恢复。请先完成正在进行的事，再试一次。',
    en: 'Not possible right now. Finish what you’re doing, then try again.',
  },
} as const;
