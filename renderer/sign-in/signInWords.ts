import { PASSWORD_MIN } from '../../core-contracts/account/refusals.ts';

export const signInWords = {
  title: { zh: '登录 VeskBrell', en: 'Sign in to VeskBrell' },
  about: { zh: '你的助手，就在这台电脑上。', en: 'Your assistant, at home on this computer.' },
  otherLanguage: { zh: 'English', en: '中文' },

  username: { zh: '邮箱或用户名', en: 'E-mail or user name' },
  email: { zh: '邮箱', en: 'E-mail' },
  password: { zh: '密码', en: 'Password' },
  signIn: { zh: '登录', en: 'Sign in' },
  noAccount: { zh: '还没有账号？', en: 'New here?' },
  createAccount: { zh: '创建账号', en: 'Create an account' },

  inBrowser: { zh: '或在浏览器中继续', en: 'or continue in your browser with' },
  webOnly: {
    zh: 'Google、Microsoft 和 Apple 登录目前只在网页版提供。',
    en: 'Signing in with Google, Microsoft or Apple works on the web only.',
  },
  opening: { zh: '正在打开浏览器…', en: 'Opening your browser…' },
  waiting: { zh: '请在浏览器中继续', en: 'Continue in your browser' },
  waitingAbout: {
    zh: (provider: string) => `我们打开了 ${provider} 的登录页面。完成后回到这里，会自动登录。`,
    en: (provider: string) =>
      `${provider}’s sign-in page is open there. Once you’re done, this window continues automatically.`,
  },
  notYet: { zh: '还没有登录', en: 'Not signed in yet' },
  openAgain: { zh: '重新打开', en: 'Open again' },
  browserFailed: {
    zh: '浏览器中的登录没有完成。请再试一次。',
    en: 'The sign-in in the browser did not work out. Try it again.',
  },
  browserCancelled: { zh: '浏览器中的登录已取消。', en: 'The sign-in was cancelled in the browser.' },

  create: { zh: '创建账号', en: 'Create account' },

  register: { zh: '创建账号', en: 'Create your account' },
  registerAbout: { zh: '只需要一个邮箱和密码。', en: 'An e-mail address and a password are all it takes.' },
  name: { zh: '称呼（可选）', en: 'Name (optional)' },
  newPasswordHint: { zh: `至少 ${PASSWORD_MIN} 个字符`, en: `At least ${PASSWORD_MIN} characters` },
  inviteCode: { zh: '邀请码', en: 'Invite code' },
  inviteHint: { zh: '目前需要邀请才能注册。', en: 'New accounts need an invitation at the moment.' },
  continue: { zh: '继续', en: 'Continue' },
  haveAccount: { zh: '已有账号？', en: 'Already have an account?' },
  closed: { zh: '目前暂不开放注册', en: 'No new accounts right now' },
  closedAbout: {
    zh: '新账号开放后就可以在这里注册。已有账号可以直接登录。',
    en: 'You can create one here as soon as they open again. If you have an account, just sign in.',
  },

  checkMail: { zh: '请查看邮箱', en: 'Check your e-mail' },
  codeSent: {
    zh: (email: string) => `我们把 6 位验证码发到了 ${email}。`,
    en: (email: string) => `We sent a 6-digit code to ${email}.`,
  },
  code: { zh: '验证码', en: 'Code' },
  sendAgain: { zh: '重新发送', en: 'Send it again' },
  sendAgainIn: {
    zh: (seconds: number) => `${seconds} 秒后可重新发送`,
    en: (seconds: number) => `Send it again in ${seconds} s`,
  },
  otherEmail: { zh: '换一个邮箱', en: 'Use another address' },

  endedElsewhere: {
    zh: (device: string) => `其他设备${device}结束了这台电脑的登录。重新登录后，未发出的消息会恢复。`,
    en: (device: string) =>
      `Another device${device} signed this computer out. Sign in again, and your unsent messages come back.`,
  },
  endedExpired: {
    zh: '登录已过期。重新登录后，未发出的消息会恢复。',
    en: 'Your sign-in has expired. Sign in again, and your unsent messages come back.',
  },

  needUsername: { zh: '请输入邮箱或用户名。', en: 'Enter your e-mail or user name.' },
  needPassword: { zh: '请输入密码。', en: 'Enter your password.' },
  needEmail: { zh: '请输入邮箱，例如 name@example.com。', en: 'Enter an address such as name@example.com.' },
  needInvite: { zh: '请输入邀请码。', en: 'Enter your invite code.' },
  passwordShort: {
    zh: `密码至少需要 ${PASSWORD_MIN} 个字符。`,
    en: `The password needs at least ${PASSWORD_MIN} characters.`,
  },

  wrongPassword: {
    zh: '邮箱或密码不对。请检查后再试。',
    en: 'The e-mail or the password is wrong. Try again.',
  },
  accountDisabled: {
    zh: '这个账号已停用。支持团队可以帮助你。',
    en: 'This account is disabled. Support can tell you more.',
  },
  emailTaken: {
    zh: '这个邮箱已经有账号了，可以直接登录。',
    en: 'This address already has an account. You can sign in with it.',
  },
  codeWrong: {
    zh: '验证码不对。请使用最新一封邮件里的验证码。',
    en: 'That code is wrong. Use the one we sent last.',
  },
  codeExpired: { zh: '验证码已过期，请重新发送。', en: 'The code has expired. Request a new one.' },
  inviteWrong: { zh: '这个邀请码无效。', en: 'This invite code is not valid.' },
  network: {
    zh: '无法连接 VeskBrell。请检查网络后重试。',
    en: 'VeskBrell can’t be reached. Check your connection and try again.',
  },
  tooMany: { zh: '尝试次数太多，请稍等片刻再试。', en: 'Too many attempts. Wait a moment, then try again.' },
  quota: {
    zh: '这个账号的额度已用完，暂时无法在这里登录。',
    en: 'This account has used up its allowance, so you can’t sign in with it here for now.',
  },
  otherOwner: {
    zh: '这台电脑已关联到另一个账号。请用那个账号登录，或先在其中移除这台设备。',
    en: 'This computer belongs to another account. Sign in with that one, or remove this device there first.',
  },
  notCompleted: {
    zh: 'VeskBrell 接受了登录，但没有完成。请再试一次。',
    en: 'VeskBrell accepted the sign-in but could not complete it. Try again.',
  },
  refused: {
    zh: 'VeskBrell 没有接受这次登录。',
    en: 'VeskBrell did not accept this sign-in.',
  },
  serviceError: {
    zh: 'VeskBrell 暂时出了点问题，请稍后再试。',
    en: 'VeskBrell has a problem right now. Try again in a moment.',
  },
} as const;
