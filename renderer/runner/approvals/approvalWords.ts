import type { LocalApprovalKind } from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import type { BrowserActCategory } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import type { PermissionRule } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import type { TaskScopeOfferV1 } from '../../../core-contracts/runner/approvals/taskScope.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { LOOK_AGAIN } from '../../page/askCodes.ts';
import type { Language } from '../../state/settings.ts';
import { frameWords } from '../../words/frame.ts';
import { listed } from '../../words/joined.ts';
import { type Text, wordsIn } from '../../words/useWords.ts';

export const questionWords: Readonly<Record<LocalApprovalKind | 'trash', Text>> = {
  command: { zh: '要运行这条命令吗？', en: 'Run this command?' },
  write: { zh: '要写入这个文件吗？', en: 'Write this file?' },
  network: { zh: '要让它使用网络吗？', en: 'Let it use the network?' },
  write_outside_root: { zh: '要写入文件夹之外吗？', en: 'Write outside the folder?' },
  trash: { zh: '要把文件夹之外的文件放入废纸篓吗？', en: 'Move a file from outside the folder to the Trash?' },
  escalation: { zh: '要让这条命令离开沙箱运行一次吗？', en: 'Let this command leave the sandbox once?' },
  sandbox_denied: {
    zh: '沙箱拦下了这条命令。要在沙箱外重新运行吗？',
    en: 'The sandbox blocked this command. Run it again outside?',
  },
  run_unsandboxed_grant: { zh: '要让这个任务在沙箱外运行吗？', en: 'Let this task run outside the sandbox?' },
  task_scope_grant: { zh: '要预先允许这个任务在这些地方操作吗？', en: 'Allow this task to work in these places?' },
  file_batch: { zh: '要执行这份文件操作清单吗？', en: 'Carry out this list of file operations?' },
  desktop_action: { zh: '要让 Vesk 操作这个应用吗？', en: 'Let VeskBrell use this application?' },
  app_control: { zh: '要让 Vesk 控制这个应用吗？', en: 'Let VeskBrell control this application?' },
  browser_action: { zh: '要在浏览器里这样做吗？', en: 'Do this in the browser?' },
  remote_tool: { zh: '要使用这个连接器吗？', en: 'Use this connector?' },
  user_terminal: { zh: '要向你的终端发送输入吗？', en: 'Send this to your own terminal?' },
  terminal_takeover: { zh: '终端在等你输入', en: 'The terminal is waiting for you' },
  ssh_host_key: { zh: '第一次连接这台服务器。要信任它吗？', en: 'This server is new. Trust it?' },
  ssh_credential: { zh: '服务器要求登录', en: 'The server asks you to sign in' },
  vpn_connect: { zh: '要连接这个 VPN 吗？', en: 'Connect to this VPN?' },
  vpn_takeover: { zh: 'VPN 需要你来完成登录', en: 'The VPN needs you to sign in' },
  engine_install: { zh: '要安装这个组件吗？', en: 'Install this component?' },
};

/** Where the place is known, the question names it; and what comes of a yes. */
export const actWords: Readonly<
  Record<
    BrowserActCategory | 'command' | 'other',
    { question(place: string): Text; effect?: { zh: string; en: string } }
  >
> = {
  payment: {
    question: host => ({ zh: `在 ${host} 上付款？`, en: `Pay on ${host}?` }),
    effect: {
      zh: '可能会真的扣款，无法在这里撤销。请核对网页上的金额。',
      en: 'It can cost real money, and can’t be undone here. Check the amount on the page.',
    },
  },
  publish: {
    question: host => ({ zh: `在 ${host} 上发送或发布？`, en: `Send or publish on ${host}?` }),
    effect: { zh: '别人会看到。', en: 'Others can read it.' },
  },
  submit_form: {
    question: host => ({ zh: `在 ${host} 上提交？`, en: `Submit this on ${host}?` }),
    effect: { zh: '网站会照此执行，并收到填写的内容。', en: 'The site carries it out, and gets what is filled in.' },
  },
  upload: {
    question: host => ({ zh: `把文件交给 ${host}？`, en: `Give ${host} a file?` }),
    effect: { zh: '网站会留有副本。', en: 'The site keeps a copy.' },
  },
  download: {
    question: host => ({ zh: `从 ${host} 下载？`, en: `Download from ${host}?` }),
    effect: { zh: '文件会存到这台电脑。', en: 'The file is saved here.' },
  },
  other: { question: host => ({ zh: `在 ${host} 上这样做？`, en: `Do this on ${host}?` }) },
  command: {
    question: folder => ({ zh: `在 ${folder} 中运行这条命令？`, en: `Run this command in ${folder}?` }),
    effect: {
      zh: '命令写入的内容不一定都能撤销。',
      en: 'Not all that a command writes can be undone.',
    },
  },
};

export const choiceWords = {
  allowOnce: { zh: '允许一次', en: 'Allow once' },
  allow: { zh: '允许', en: 'Allow' },
  dontAllow: { zh: '不允许', en: 'Don’t allow' },
  always: { zh: '始终允许', en: 'Always allow' },
  forTask: { zh: '本任务内允许', en: 'For this task' },
  site: { zh: '此网站也允许', en: 'On this site too' },
  registries: { zh: '此文件夹可用软件包来源', en: 'Package sources for this folder' },
  send: { zh: '继续', en: 'Continue' },
} as const;

export const factWords = {
  page: { zh: '网页', en: 'Page' },
  step: { zh: '步骤', en: 'Step' },
  folder: { zh: '文件夹', en: 'Folder' },
  target: { zh: '对象', en: 'Target' },
  impact: { zh: '影响', en: 'Effect' },
  content: { zh: '内容', en: 'Content' },
  destination: { zh: '目的地', en: 'Destination' },
  network: { zh: '网络', en: 'Network' },
  blocked: { zh: '被拦下', en: 'Blocked' },
  reads: { zh: '可读取', en: 'May read' },
  writes: { zh: '可写入', en: 'May write' },
  server: { zh: '服务器', en: 'Server' },
  fingerprint: { zh: '指纹', en: 'Fingerprint' },
  profile: { zh: '配置', en: 'Profile' },
  serversFrom: { zh: '服务器来自', en: 'Servers from' },
  keyFrom: { zh: '登录信息来自', en: 'Sign-in from' },
  places: { zh: '范围', en: 'Places' },
  morePaths: { zh: '还有其他路径', en: 'And other places' },
  mayBeDone: {
    zh: '这一步之前被中断，可能已经完成了一部分。',
    en: 'This step was cut off before. Part of it may already be done.',
  },
  cutOff: { zh: '上次中断时', en: 'When it was cut off' },
  noUndo: { zh: '无法撤销', en: 'Can’t be undone' },
  elsewhere: { zh: '这项工作是从另一台设备发起的。', en: 'This work was started on another device.' },
  systemBox: {
    zh: '允许后，请在系统确认框中再次确认。',
    en: 'If you allow it, you’ll confirm once more in a system dialog.',
  },
  acknowledge: {
    zh: '我明白：沙箱不会保护我的文件和网络。',
    en: 'I understand that the sandbox won’t protect my files and network.',
  },
  notSentYet: { zh: '还没有提交，请点“继续”。', en: 'Not sent yet: press “Continue”.' },
  onlyHere: {
    zh: '只交给这台电脑上的连接，不会发给 Vesk。',
    en: 'It goes to the connection on this computer, never to the assistant.',
  },
  notDone: { zh: '没有成功。', en: 'That didn’t work.' },
  openSignIn: { zh: '打开登录页面', en: 'Open the sign-in page' },
  pickProfile: { zh: '选择配置文件…', en: 'Choose the profile…' },
} as const;

/** By what a sign-in asks for, where it doesn't say so itself. */
export const secretWords = {
  password: { zh: '密码', en: 'Password' },
  passphrase: { zh: '密钥口令', en: 'Passphrase of the key' },
  key_passphrase: { zh: '密钥口令', en: 'Passphrase of the key' },
  verification_code: { zh: '验证码', en: 'Verification code' },
  username: { zh: '用户名', en: 'User name' },
} as const;

/** Of what a rule covers, and what may be done there. */
export const ruleWords = {
  outside: { zh: '文件夹之外', en: 'outside the folder' },
  wholeFolder: { zh: '整个文件夹', en: 'The whole folder' },
  path: { zh: '文件', en: 'files' },
  domain: { zh: '网站', en: 'site' },
  command: { zh: '命令', en: 'command' },
  desktop_action: { zh: '桌面操作', en: 'desktop action' },
  app_tool: { zh: '应用工具', en: 'application tool' },
  write: { zh: '写入', en: 'write' },
  move: { zh: '移动', en: 'move' },
  delete: { zh: '删除', en: 'delete' },
  applied: { zh: '已写入', en: 'written' },
  not_applied: { zh: '未写入', en: 'not written' },
  diverged: { zh: '之后又被改动', en: 'changed since' },
  unknown: { zh: '不确定', en: 'not known' },
} as const;

/** Where a task may work without a question. */
export const placesOf = (
  { scopes }: Pick<TaskScopeOfferV1, 'scopes'>,
  rules: Record<'outside' | 'wholeFolder', string>,
): string[] =>
  scopes.map(({ area, pattern }) => {
    const shown = onOneLine(pattern);
    if (area === 'outside') return `${shown} (${rules.outside})`;
    return pattern === '**' ? rules.wholeFolder : shown;
  });

export const scopeText = (scope: TaskScopeOfferV1, language: Language): string => {
  const rules = wordsIn(ruleWords, language);
  const operations = scope.operations.map(it => rules[it]);
  return `${placesOf(scope, rules).join('\n')}\n${listed(operations, language)}`;
};
export const ruleText = ({ match: { kind, pattern } }: PermissionRule, language: Language): string =>
  `${wordsIn(ruleWords, language)[kind]} ${onOneLine(pattern)}`;

/** The Runner takes what was typed once, whatever comes of it. */
export const notTaken: Text = {
  zh: '登录没有被接受，也不能在这里再次提交。请选择“不允许”，再让 Vesk 重新连接。',
  en: 'The sign-in wasn’t accepted and can’t be sent again. Choose “Don’t allow”, then ask the assistant to connect anew.',
};
const noChannel: Text = {
  zh: '本机执行器的版本较旧，无法在这里登录。更新后可以登录。',
  en: 'This Local Runner is too old to sign in from here. Once it is updated, you can.',
};

/** By code, where the person can make something of it. */
export const refusalWords: Readonly<Partial<Record<string, Text>>> = {
  acknowledgement_missing: { zh: '请先勾选上面的说明。', en: 'Please tick the box above first.' },
  approval_not_found: { zh: '它已不再等待决定。', en: 'This no longer needs your answer.' },
  approval_already_approved: { zh: '它之前已被允许。', en: 'It had already been allowed.' },
  approval_already_denied: { zh: '它之前已被拒绝。', en: 'It had already been refused.' },
  [LOOK_AGAIN]: frameWords.lookAgain,
  approval_native_dialog_cancelled: {
    zh: '你没有在系统确认框中确认。',
    en: 'You didn’t confirm it in the system dialog.',
  },
  approval_automation_context: {
    zh: '这个窗口由程序操控，所以这里只能拒绝。',
    en: 'This window is being controlled by a program, so nothing can be allowed here.',
  },
  approval_native_confirmation_text_too_long: {
    zh: '内容太长，系统确认框放不下，因此不能允许。',
    en: 'It’s too long for the system dialog, so it can’t be allowed.',
  },
  runner_unavailable: { zh: '本机执行器没有运行。', en: 'The Local Runner isn’t running.' },
  ssh_secret_invalid: { zh: '请输入一行文字。', en: 'Please enter one line.' },
  vpn_secret_invalid: { zh: '请输入一行文字。', en: 'Please enter one line.' },
  ssh_secret_channel_unavailable: noChannel,
  vpn_secret_channel_unavailable: noChannel,
};

export const sandboxWords = {
  question: { zh: '在沙箱外运行一条命令？', en: 'Run a command outside the sandbox?' },
  about: (command: string) => ({
    zh: `${command}\n本机执行器的版本较旧，因此只能拒绝。更新后可以允许。`,
    en: `${command}\nThis Local Runner is too old for you to allow it. Once it is updated, you can.`,
  }),
} as const;
