import { barWords } from './elsewhere/barWords.ts';

export const browserWords = {
  aWebsite: { zh: '网站', en: 'A website' },
  lookTogether: { zh: '一起浏览，随时可以接管', en: 'Look around together, take over at any time' },
  youWatch: { zh: '它来操作，你来看', en: 'It clicks and types, you watch' },
  ...barWords,
  browser: { zh: '浏览器', en: 'Browser' },
  newTab: { zh: '新标签页', en: 'New tab' },
  noRoom: { zh: '标签页已满，请先关闭一些。', en: 'No more tabs fit. Close some first.' },
  more: { zh: '更多', en: 'More' },
  reopen: { zh: '重新打开关闭的标签页', en: 'Reopen closed tab' },
  give: { zh: '交给 Vesk', en: 'Give to VeskBrell' },
  giveGroup: { zh: '把这组标签页交给 Vesk', en: 'Give these tabs to VeskBrell' },
  pageHere: { zh: '浏览器中的页面', en: 'Page from the browser' },
  notRead: { zh: '没能读取页面。请重新载入后再试。', en: 'The page couldn’t be read. Reload it and try again.' },
  textOnly: { zh: '仅文字', en: 'text only' },
  takeAway: { zh: (title: string) => `移除“${title}”`, en: (title: string) => `Remove “${title}”` },
  groupOut: { zh: '移出分组', en: 'Remove from group' },
  groupClose: { zh: '关闭分组', en: 'Close the group' },
  groupRename: { zh: '重命名分组', en: 'Rename the group' },
  groupDissolve: { zh: '取消分组', en: 'Ungroup the tabs' },
  settings: { zh: '浏览器设置', en: 'Browser settings' },

  lan: { zh: '本地网络中的地址', en: 'An address on your own network' },
  blocked: { zh: '这个地址没有打开', en: 'This address was not opened' },
  error: { zh: '页面出了问题', en: 'Something is wrong with this page' },

  start: { zh: '输入地址，或要搜索的内容。', en: 'Type an address or search term.' },
  startAbout: {
    zh: 'Vesk 也能在这里替你浏览。你随时可以接管。',
    en: 'VeskBrell can browse here for you, too. You can take over at any moment.',
  },

  allowOnce: { zh: '允许一次', en: 'Allow once' },
  download: { zh: '下载', en: 'Download' },
  tryAgain: { zh: '重试', en: 'Try again' },
  further: { zh: (count: number) => `还有 ${count} 条`, en: (count: number) => `${count} more` },

  toPreview: {
    zh: (place: string) => `${place} 是这台电脑上的地址，会在预览中打开。`,
    en: (place: string) => `${place} is on this computer and opens in the preview.`,
  },
  noPreview: {
    zh: (place: string) => `${place} 是这台电脑上的地址，浏览器不会打开。`,
    en: (place: string) => `${place} is on this computer. The browser doesn’t open such addresses.`,
  },
  navigationBlocked: {
    zh: (place: string) => `没有打开 ${place}。`,
    en: (place: string) => `${place} was not opened.`,
  },
  lanAddress: {
    zh: (host: string) => `${host} 在你的本地网络中。`,
    en: (host: string) => `${host} is on your own network.`,
  },
  dialogIgnored: {
    zh: (host: string) => `${host} 想让你留在页面上，已直接离开。`,
    en: (host: string) => `${host} asked you to stay on the page. You left it anyway.`,
  },
  loadFailed: { zh: '页面没有载入。', en: 'The page could not be loaded.' },
  crashed: { zh: '页面意外停止了。', en: 'The page stopped unexpectedly.' },
  hangs: { zh: '页面没有响应。', en: 'The page isn’t responding.' },
  certificate: {
    zh: (host: string) => `${host} 的证书不可信，没有连接。`,
    en: (host: string) => `The certificate of ${host} can’t be trusted, so it was not connected.`,
  },
  authRefused: {
    zh: (host: string) => `${host} 要求用系统登录框登录，这里不支持。`,
    en: (host: string) => `${host} asked the browser itself to sign in, which isn’t supported here.`,
  },
  popupBlocked: {
    zh: (from: string, place: string) => `${from ? `${from} ` : '页面'}想打开新标签页：${place}`,
    en: (from: string, place: string) => `${from || 'The page'} wants to open ${place}`,
  },
  downloadHeld: {
    zh: (from: string, name: string, size: string) =>
      from ? `要从 ${from} 下载 ${name}${size && `（${size}）`}吗？` : `页面想下载 ${name}${size && `（${size}）`}`,
    en: (from: string, name: string, size: string) =>
      from
        ? `Download ${name}${size && ` (${size})`} from ${from}?`
        : `The page wants to download ${name}${size && ` (${size})`}`,
  },
  leadsToFile: {
    zh: (name: string, size: string) => `这个地址指向的是文件，不是网页：${name}${size && `（${size}）`}`,
    en: (name: string, size: string) => `This address leads to a file, not a page: ${name}${size && ` (${size})`}`,
  },
  downloadFailed: {
    zh: (name: string) => `${name} 没有下载完成。`,
    en: (name: string) => `${name} was not downloaded.`,
  },
  aFile: { zh: '一个文件', en: 'a file' },

  hint: { zh: '点击或按键即可接管', en: 'Click or press a key to take over' },
  didSteps: {
    zh: (title: string, steps: number) => `在“${title}”中完成 ${steps} 步操作`,
    en: (title: string, steps: number) => `${steps} ${steps === 1 ? 'step' : 'steps'} done in “${title}”`,
  },
  groupDone: { zh: '已完成', en: 'Done' },

  signIns: { zh: '登录与数据', en: 'Sign-ins and data' },
  persist: { zh: '保存登录状态', en: 'Stay signed in to sites' },
  persistAbout: {
    zh: '保留网站的登录状态和打开的标签页。关闭时会立即退出所有网站，之后的登录在退出 VeskBrell 时清除。',
    en: 'Keeps your sign-ins and open tabs. Turning it off signs you out of all sites at once. New sign-ins then end when you quit VeskBrell.',
  },
  clear: { zh: '清除浏览器数据', en: 'Clear browser data' },
  clearAbout: {
    zh: '退出所有网站，并删除它们保存的数据和缓存。',
    en: 'Signs you out of all sites and deletes the data they stored.',
  },
  clearVerb: { zh: '清除…', en: 'Clear…' },
  clearQuestion: { zh: '要清除浏览器数据吗？', en: 'Clear browser data?' },
  clearConfirm: { zh: '清除', en: 'Clear' },
  cleared: { zh: '浏览器数据已清除。', en: 'Browser data cleared.' },
  notDone: { zh: '没有完成，请再试一次。', en: 'This didn’t work. Please try again.' },
  searching: { zh: '搜索', en: 'Search' },
  engine: { zh: '搜索引擎', en: 'Search engine' },
  engineAbout: { zh: '在地址栏输入的内容不是地址时使用。', en: 'Used when what you type isn’t an address.' },
} as const;

/** Why an address was not opened, by code. */
export const refusalWords = {
  browser_tab_limit: browserWords.noRoom,
  browser_url_scheme_forbidden: {
    zh: '这里只能打开 http 和 https 地址。',
    en: 'Only http and https addresses open here.',
  },
  browser_url_credentials_forbidden: {
    zh: '地址中不能包含用户名或密码。',
    en: 'An address can’t hold a user name or password.',
  },
  browser_url_denied: { zh: '服务方不允许访问这个网站。', en: 'The service doesn’t allow this site.' },
  browser_url_not_allowlisted: { zh: '服务方不允许访问这个网站。', en: 'The service doesn’t allow this site.' },
  /** In a tab that is held to what the assistant may open. */
  assistant: {
    zh: 'Vesk 打开或使用的标签页只能访问公开网站。请自己新建一个标签页来打开。',
    en: 'Tabs that VeskBrell opened or uses only go to public sites. Use a new tab of your own.',
  },
} as const;

export const colorWords = {
  blue: { zh: '蓝色', en: 'Blue' },
  purple: { zh: '紫色', en: 'Purple' },
  pink: { zh: '粉色', en: 'Pink' },
  red: { zh: '红色', en: 'Red' },
  orange: { zh: '橙色', en: 'Orange' },
  yellow: { zh: '黄色', en: 'Yellow' },
  green: { zh: '绿色', en: 'Green' },
  cyan: { zh: '青色', en: 'Cyan' },
} as const;
