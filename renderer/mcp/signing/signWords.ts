export const signWords = {
  signIn: { zh: '登录', en: 'Sign in' },
  signInFirst: { zh: '请先登录，然后使用它。', en: 'Sign in to use it.' },
  signInAgain: { zh: '请重新登录后继续使用。', en: 'Sign in again to go on using it.' },
  signedIn: { zh: (host: string) => `已在 ${host} 登录`, en: (host: string) => `Signed in at ${host}` },
  ended: { zh: (host: string) => `${host} 上的登录已失效`, en: (host: string) => `The sign-in at ${host} has ended` },
  signOut: { zh: '退出登录', en: 'Sign out' },
  forget: { zh: '移除', en: 'Forget it' },
  otherAccount: { zh: '使用其他账号', en: 'Use another account' },
  notSignedOut: { zh: '没有退出登录，请再试一次。', en: 'You are still signed in. Please try again.' },
  goneHere: {
    zh: '这台电脑上已退出登录，但对方没有确认。如有需要，请在对方的账号页面中撤销访问权限。',
    en: 'Signed out on this computer, but the service did not confirm it. To be sure, revoke VeskBrell’s access in your account there.',
  },
  inBrowser: { zh: '请在浏览器中完成登录。', en: 'Go on in your browser.' },
  cancel: { zh: '取消', en: 'Cancel' },
  continue: { zh: '在浏览器中继续', en: 'Continue in the browser' },
  openAgain: { zh: '再次打开页面', en: 'Open the page again' },
  about: {
    zh: (page: string, server: string) => `你将在 ${page} 登录，并允许 Vesk 使用 ${server}。`,
    en: (page: string, server: string) => `You sign in at ${page}, and let VeskBrell use ${server}.`,
  },
  scopes: { zh: '请求的权限', en: 'It asks for' },
  newScopes: { zh: '其中新增', en: 'New of these' },
  signInAt: { zh: '登录服务', en: 'Sign-in service' },
  keyGoesTo: { zh: '访问权限交给', en: 'Access goes to' },
  registration: { zh: '登记方式', en: 'Registered' },
  registerByHand: {
    zh: '这个服务要求手动登记 Vesk。请在那里用下面的地址登记，然后填写得到的信息。',
    en: 'This service wants VeskBrell registered by hand. Register it there with the address below, then enter what you get.',
  },
  issuer: { zh: '登录服务的地址', en: 'Address of the sign-in service' },
  clientId: { zh: '客户端 ID', en: 'Client ID' },
  clientSecret: { zh: '客户端密钥（如有）', en: 'Client secret, if there is one' },
  notKept: { zh: '没有保存，请再试一次。', en: 'It was not kept. Please try again.' },
  notBegun: { zh: '无法开始登录，请再试一次。', en: 'The sign-in could not begin. Please try again.' },
  notDone: { zh: '登录没有完成。', en: 'The sign-in did not complete.' },
  denied: { zh: '你没有允许访问。', en: 'Access was not allowed.' },
  tooLate: { zh: '登录花费的时间太长。', en: 'The sign-in took too long.' },
  notRegistered: {
    zh: '这个服务只接受手动登记的应用。请改为在云端运行这个连接器，然后在那里登记。',
    en: 'This service wants VeskBrell registered by hand. Add the connector to run in the cloud, and register it there.',
  },
  noKeychain: {
    zh: '在这台电脑上运行的连接器只能在 macOS 上登录。请改为在云端运行它。',
    en: 'Signing in to connectors that run on this computer takes the keychain of macOS. Add it to run in the cloud instead.',
  },
  locked: {
    zh: '钥匙串没有回应。请解锁后再试。',
    en: 'The keychain does not answer. Unlock it, and try again.',
  },
  lookAgain: { zh: '再看一次', en: 'Look again' },
  elsewhere: {
    zh: '它在另一台电脑上运行。登录页面会在那里打开。',
    en: 'It runs on another computer. The page for the sign-in opens there.',
  },
  askThere: { zh: '在那里打开', en: 'Open it there' },
  askedThere: { zh: '已请求那台电脑打开登录页面。', en: 'That computer was asked to open the page.' },
} as const;

/** How this application is known to a sign-in service. */
export const registrationWords = {
  preregistered: { zh: '已在那里登记', en: 'Known there already' },
  manual: { zh: '由你登记', en: 'By you' },
  cimd: { zh: '自动', en: 'By itself' },
  dcr: { zh: '自动', en: 'By itself' },
} as const;
