/** The words of the box in which a person confirms what the Local Runner must not do on its own. */
import type { HighRiskApprovalKind } from '../../core-contracts/runner/approvals/approvalKinds.ts';
import type { SandboxEvidence } from '../../core-contracts/runner/approvals/approvalSubjects.ts';
import type { PermissionPolicyV2 } from '../../core-contracts/runner/approvals/permissionPolicy.ts';
import type { TaskScopeOfferV1 } from '../../core-contracts/runner/approvals/taskScope.ts';
import type { RunnerApprovalReview } from '../../core-contracts/runner/files/fileBatch.ts';
import { type NativeFileBatchFacts, nativeFileBatchLines } from '../../core-contracts/runner/files/fileBatchWords.ts';
import {
  LOCAL_DATA_POLICY_LABELS_EN,
  LOCAL_DATA_POLICY_LABELS_ZH,
  type LocalDataPolicy,
} from '../../core-contracts/runner/settings.ts';
import { cut } from '../../shared/reading/values.ts';
import { onOneLine } from '../../shared/shownText.ts';
import { warningBox } from '../shared/native/personAsked.ts';

export type NativePromptKind = HighRiskApprovalKind | 'remember' | 'policy_change' | 'remember_batch' | 'task_scope';

/** What is approved, from facts that the main process read itself. */
export interface NativeConfirmPrompt {
  kind: NativePromptKind;
  subject: string;
  /** Kept for later: effect, kind and pattern. */
  rememberRule?: string | null;
  trash?: boolean;
  /** The rules of a batch. */
  changes?: readonly string[];
  policy?: Pick<PermissionPolicyV2, 'scope' | 'approval' | 'network' | 'allowlist'> & {
    newRules: readonly string[];
    /** Only where it changes. */
    dataPolicy?: LocalDataPolicy;
  };
  taskScope?: Pick<TaskScopeOfferV1, 'scopes' | 'operations'>;
  review?: Pick<
    RunnerApprovalReview,
    'object' | 'directory' | 'destination' | 'recoverable' | 'recoverableNote'
  > | null;
  fileBatch?: NativeFileBatchFacts | null;
  folder: string | null;
  deviceName: string;
  network: string | null;
  evidence: readonly SandboxEvidence[];
  taskTitle?: string | null;
}

interface KindWords {
  message: string;
  proceed: string;
  /** What is given up by it. */
  loss: string;
}
interface Words {
  title: string;
  cancel: string;
  footer: string;
  kinds: Record<NativePromptKind | 'trash', KindWords>;
  labels: Record<
    | 'reviewed'
    | 'subject'
    | 'remember'
    | 'changes'
    | 'folder'
    | 'device'
    | 'network'
    | 'evidence'
    | 'folderName'
    | 'task'
    | 'object'
    | 'directory'
    | 'destination'
    | 'undo'
    | 'area'
    | 'operations'
    | 'scope'
    | 'approval'
    | 'allowlist'
    | 'rule'
    | 'data',
    string
  >;
  until: string;
  /** For the values of scopes, policies and reviews; an unknown one shows as it is. */
  values: Readonly<Record<string, string>>;
}

const ZH: Words = {
  title: 'VeskBrell 安全确认',
  cancel: '取消',
  footer: '只有你本人在此电脑上确认才会生效。如果不是你发起的，请点“取消”。',
  kinds: {
    sandbox_denied: {
      message: '在沙箱外重新运行被拦下的命令？',
      proceed: '在沙箱外运行',
      loss: '这条命令将不受沙箱保护：它能读写你能访问的任何文件，也能使用网络。',
    },
    escalation: {
      message: '让这条命令离开沙箱运行一次？',
      proceed: '允许这一次',
      loss: '这条命令将不受沙箱保护：它能读写你能访问的任何文件，也能使用网络。',
    },
    write_outside_root: {
      message: '允许写入项目文件夹之外？',
      proceed: '允许写入',
      loss: '文件夹之外的改动不在项目的撤销保护之内。',
    },
    trash: {
      message: '把文件夹之外的文件放入废纸篓？',
      proceed: '放入废纸篓',
      loss: '文件会离开原处。需要时请从废纸篓中放回。',
    },
    user_terminal: {
      message: '向你自己的终端发送输入？',
      proceed: '允许发送',
      loss: '终端里的命令以你的身份运行，不受沙箱保护。',
    },
    file_batch: {
      message: '执行这份文件操作清单？',
      proceed: '全部执行',
      loss: '清单里的操作会一次完成。项目外的改动不在项目的撤销保护之内。',
    },
    task_scope_grant: {
      message: '预先允许本任务在这些范围内操作？',
      proceed: '允许这些范围',
      loss: '在这些范围内，VeskBrell 不再逐步询问你。',
    },
    task_scope: {
      message: '预先允许本任务在这些范围内操作？',
      proceed: '允许这些范围',
      loss: '在这些范围内，VeskBrell 不再逐步询问你。',
    },
    run_unsandboxed_grant: {
      message: '让本任务在沙箱外运行？',
      proceed: '允许本任务',
      loss: '直到本任务结束，它的命令不受沙箱保护：能读写你能访问的任何文件，也能使用网络。',
    },
    remember: {
      message: '以后不再询问这类操作？',
      proceed: '记住并允许',
      loss: '符合这条规则的操作以后不再询问你。你可以在文件夹的权限中删除它。',
    },
    policy_change: {
      message: '放宽这个文件夹的权限？',
      proceed: '放宽权限',
      loss: 'VeskBrell 在这个文件夹中能做的事会变多，询问会变少。',
    },
    remember_batch: {
      message: '记住这些规则？',
      proceed: '记住这些规则',
      loss: '符合这些规则的操作以后不再询问你。你可以在文件夹的权限中删除它们。',
    },
  },
  labels: {
    reviewed: '实际操作',
    subject: '要批准的内容',
    remember: '以后也允许',
    changes: '改动',
    folder: '文件夹',
    device: '电脑',
    network: '网络',
    evidence: '沙箱拦下的操作',
    folderName: '文件夹',
    task: '任务',
    object: '对象',
    directory: '目录',
    destination: '目的地',
    undo: '能否撤销',
    area: '范围',
    operations: '操作',
    scope: '范围',
    approval: '询问',
    allowlist: '允许的主机',
    rule: '新规则',
    data: '文件内容',
  },
  until: '直到本任务结束',
  values: {
    no_side_effect: '不会改动任何内容',
    recoverable: '可以撤销',
    not_recoverable: '无法撤销',
    unknown: '无法确定',
    folder: '项目文件夹内',
    outside: '项目文件夹外',
    write: '写入',
    move: '移动',
    delete: '删除',
    read_only: '只读',
    workspace_write: '可改动文件夹里的文件',
    isolated: '在隔离环境中工作',
    unsandboxed: '不使用沙箱',
    every_step: '每一步都询问',
    workspace_auto: '超出文件夹时询问',
    auto: '只在高风险时询问',
    never_ask: '不询问',
    off: '关闭',
    package_registries: '仅软件包仓库',
    allowlist: '仅允许的主机',
    on: '不受限制',
  },
};

const EN: Words = {
  title: 'VeskBrell security confirmation',
  cancel: 'Cancel',
  footer:
    'This only takes effect when you confirm it yourself on this computer. If you did not start this, choose Cancel.',
  kinds: {
    sandbox_denied: {
      message: 'Run the blocked command again outside the sandbox?',
      proceed: 'Run outside the sandbox',
      loss: 'The sandbox will not protect you from this command: it can read and write every file that you can, and use the network.',
    },
    escalation: {
      message: 'Let this command leave the sandbox once?',
      proceed: 'Allow this once',
      loss: 'The sandbox will not protect you from this command: it can read and write every file that you can, and use the network.',
    },
    write_outside_root: {
      message: 'Allow writing outside the project folder?',
      proceed: 'Allow writing',
      loss: 'Changes outside the folder are not covered by undoing the project.',
    },
    trash: {
      message: 'Move files from outside the folder to the Trash?',
      proceed: 'Move to the Trash',
      loss: 'The files leave their place. Put them back from the Trash if you need them.',
    },
    user_terminal: {
      message: 'Send input to your own terminal?',
      proceed: 'Allow sending',
      loss: 'Commands in your terminal run as you, without the sandbox.',
    },
    file_batch: {
      message: 'Carry out this list of file operations?',
      proceed: 'Carry out all',
      loss: 'The whole list is carried out at once. Changes outside the project are not covered by undoing it.',
    },
    task_scope_grant: {
      message: 'Allow this task to work in these places?',
      proceed: 'Allow these places',
      loss: 'VeskBrell will not ask you about each step there.',
    },
    task_scope: {
      message: 'Allow this task to work in these places?',
      proceed: 'Allow these places',
      loss: 'VeskBrell will not ask you about each step there.',
    },
    run_unsandboxed_grant: {
      message: 'Let this task run outside the sandbox?',
      proceed: 'Allow this task',
      loss: 'Until the task ends, the sandbox does not protect you from its commands: they can read and write every file that you can, and use the network.',
    },
    remember: {
      message: 'Stop asking about actions like this?',
      proceed: 'Remember and allow',
      loss: "You will not be asked about actions that fit this rule. You can remove it in the folder's permissions.",
    },
    policy_change: {
      message: 'Widen the permissions of this folder?',
      proceed: 'Widen permissions',
      loss: 'VeskBrell will be able to do more in this folder, and ask you less.',
    },
    remember_batch: {
      message: 'Remember these rules?',
      proceed: 'Remember these rules',
      loss: "You will not be asked about actions that fit these rules. You can remove them in the folder's permissions.",
    },
  },
  labels: {
    reviewed: 'What really happens',
    subject: 'To approve',
    remember: 'Also allowed later',
    changes: 'Changes',
    folder: 'Folder',
    device: 'Computer',
    network: 'Network',
    evidence: 'Blocked by the sandbox',
    folderName: 'Folder',
    task: 'Task',
    object: 'Object',
    directory: 'Directory',
    destination: 'Destination',
    undo: 'Undo',
    area: 'Place',
    operations: 'Operations',
    scope: 'Reach',
    approval: 'Asks',
    allowlist: 'Allowed hosts',
    rule: 'New rule',
    data: 'Contents',
  },
  until: 'Until this task ends',
  values: {
    no_side_effect: 'Changes nothing',
    recoverable: 'Can be undone',
    not_recoverable: 'Cannot be undone',
    unknown: 'Not known',
    folder: 'inside the project folder',
    outside: 'outside the project folder',
    write: 'write',
    move: 'move',
    delete: 'delete',
    read_only: 'read only',
    workspace_write: 'changes files in the folder',
    isolated: 'works in isolation',
    unsandboxed: 'without a sandbox',
    every_step: 'at every step',
    workspace_auto: 'when it leaves the folder',
    auto: 'only when the risk is high',
    never_ask: 'never',
    off: 'off',
    package_registries: 'package registries only',
    allowlist: 'allowed hosts only',
    on: 'unrestricted',
  },
};

const wordsOf = (locale: string): Words => (/^zh/i.test(locale) ? ZH : EN);
const valueIn = ({ values }: Words, value: string) =>
  Object.hasOwn(values, value) ? (values[value] as string) : onOneLine(value);
const clip = (value: string, max = 300) => {
  const line = onOneLine(value);
  return line.length > max ? `${cut(line, max - 1)}…` : line;
};

/** Each line of a command does something of its own. Indented, none can pass for a line of the box. */
const subjectLines = (subject: string) =>
  subject
    .split(/\r\n?|[\n\u2028\u2029]/)
    .map(onOneLine)
    .join('\n    ');

export function nativeReviewLines(review: NonNullable<NativeConfirmPrompt['review']>, locale = 'en'): string[] {
  const words = wordsOf(locale);
  const { object, directory, destination, recoverable, recoverableNote } = review;
  const line = (label: string, text: string | null) => (text === null ? [] : [`${label}: ${onOneLine(text)}`]);
  const undo = valueIn(words, recoverable) + (recoverableNote ? ` — ${recoverableNote}` : '');
  return [
    ...line(words.labels.object, object),
    // Inside the Runner a folder has a reference that tells nobody anything.
    ...line(words.labels.directory, directory?.startsWith('root:') ? null : directory),
    ...line(words.labels.destination, destination),
    ...line(words.labels.undo, undo),
  ];
}

export function taskScopeLines(scope: NonNullable<NativeConfirmPrompt['taskScope']>, locale = 'en'): string[] {
  const words = wordsOf(locale);
  return [
    ...scope.scopes.map(({ area, pattern }) => `${words.labels.area}: ${onOneLine(pattern)} (${valueIn(words, area)})`),
    `${words.labels.operations}: ${scope.operations.map(operation => valueIn(words, operation)).join(' / ')}`,
    words.until,
  ];
}

export function policyChangeLines(policy: NonNullable<NativeConfirmPrompt['policy']>, locale = 'en'): string[] {
  const words = wordsOf(locale);
  const { labels } = words;
  const { scope, approval, network, allowlist, newRules, dataPolicy } = policy;
  const data = words === ZH ? LOCAL_DATA_POLICY_LABELS_ZH : LOCAL_DATA_POLICY_LABELS_EN;
  return [
    `${labels.scope}: ${valueIn(words, scope)}`,
    `${labels.approval}: ${valueIn(words, approval)}`,
    `${labels.network}: ${valueIn(words, network)}`,
    ...(network === 'allowlist' && allowlist.length > 0 ? [`${labels.allowlist}: ${allowlist.join(', ')}`] : []),
    ...newRules.map(rule => `${labels.rule}: ${onOneLine(rule)}`),
    ...(dataPolicy ? [`${labels.data}: ${data[dataPolicy].title}`] : []),
  ];
}

function reviewedLines({ fileBatch, review }: NativeConfirmPrompt, locale: string): string[] {
  if (fileBatch) return nativeFileBatchLines(fileBatch, locale);
  return review ? nativeReviewLines(review, locale) : [];
}

/** All that is approved. It is shown whole or not at all. */
export function nativeConfirmDecisionText(prompt: NativeConfirmPrompt): string {
  const { subject, rememberRule, changes = [], policy, taskScope } = prompt;
  return [
    subject,
    rememberRule ?? '',
    ...changes,
    ...(policy ? policyChangeLines(policy) : []),
    ...(taskScope ? taskScopeLines(taskScope) : []),
    ...reviewedLines(prompt, 'en'),
  ].join('\n');
}

export function nativeConfirmDialogOptions(prompt: NativeConfirmPrompt, locale = 'en'): Electron.MessageBoxOptions {
  const words = wordsOf(locale);
  const { message, proceed } = words.kinds[shownKind(prompt)];
  const detail = (prompt.kind === 'run_unsandboxed_grant' ? grantLines : approvalLines)(prompt, words, locale);
  return warningBox({ title: words.title, message, detail: detail.join('\n'), buttons: [words.cancel, proceed] });
}

const shownKind = ({ kind, trash }: NativeConfirmPrompt) => (kind === 'write_outside_root' && trash ? 'trash' : kind);

function grantLines(
  { folder, taskTitle, deviceName }: NativeConfirmPrompt,
  { labels, kinds, footer }: Words,
): string[] {
  const name = folder?.replace(/\/+$/, '').split('/').at(-1) || folder;
  return [
    ...(name ? [`${labels.folderName}: ${clip(name, 120)}`] : []),
    ...(taskTitle ? [`${labels.task}: ${clip(taskTitle, 120)}`] : []),
    `${labels.device}: ${clip(deviceName, 120)}`,
    '',
    kinds.run_unsandboxed_grant.loss,
    '',
    footer,
  ];
}

function approvalLines(prompt: NativeConfirmPrompt, words: Words, locale: string): string[] {
  const { subject, rememberRule, changes = [], policy, taskScope, folder, deviceName, network, evidence } = prompt;
  const { labels, kinds } = words;
  const reviewed = reviewedLines(prompt, locale);
  const changed = [...changes.map(onOneLine), ...(policy ? policyChangeLines(policy, locale) : [])];
  const denied = evidence.slice(0, 3).map(({ operation, target }) => `${operation} ${clip(target, 120)}`);
  return [
    ...(reviewed.length > 0 ? [`${labels.reviewed}:`, ...reviewed, ''] : []),
    `${labels.subject}: ${subjectLines(subject)}`,
    ...(rememberRule ? [`${labels.remember}: ${onOneLine(rememberRule)}`] : []),
    ...(changed.length > 0 ? [`${labels.changes}:`, ...changed.map(line => `  ${line}`)] : []),
    ...(taskScope ? taskScopeLines(taskScope, locale) : []),
    ...(folder ? [`${labels.folder}: ${clip(folder, 200)}`] : []),
    `${labels.device}: ${clip(deviceName, 120)}`,
    ...(network ? [`${labels.network}: ${valueIn(words, network)}`] : []),
    ...(denied.length > 0 ? [`${labels.evidence}: ${denied.join('; ')}`] : []),
    '',
    ...(rememberRule && prompt.kind !== 'remember' ? [kinds.remember.loss, ''] : []),
    kinds[shownKind(prompt)].loss,
    '',
    words.footer,
  ];
}
