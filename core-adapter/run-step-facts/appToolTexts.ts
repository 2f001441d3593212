/** How the window names the tools with which an agent observes and controls this application, and what went wrong. */
import {
  APP_CONTROL_TOOL_NAMES,
  APP_CROSS_CHAT_TOOL_NAMES,
  type AppToolName,
} from '../../core-contracts/run-step-facts/appTools.ts';
import type { Bilingual } from '../fact-forms/forms.ts';
import type { AssistantRunToolPreviewProbe } from './toolFacts.ts';

type Words = Readonly<Bilingual>;

function immutable<Code extends string>(table: Record<Code, Words>): Readonly<Record<Code, Words>> {
  for (const words of Object.values(table)) Object.freeze(words);
  return Object.freeze(table);
}

const wordsIn = <Code extends string>(table: Readonly<Record<Code, Words>>, code: unknown): Words | null =>
  typeof code === 'string' && Object.hasOwn(table, code) ? table[code as Code] : null;

export const ASSISTANT_RUN_APP_TOOL_STEP_TITLES = immutable<AppToolName>({
  'app.runs.list': { zh: '查看运行列表', en: 'View runs' },
  'app.run.get': { zh: '查看运行状态', en: 'View run status' },
  'app.run.events': { zh: '查看运行活动', en: 'View run activity' },
  'app.logs.tail': { zh: '查看日志', en: 'View logs' },
  'app.processes.list': { zh: '查看进程与会话', en: 'View processes and sessions' },
  'app.process.output': { zh: '查看进程输出', en: 'View process output' },
  'app.terminal.read': { zh: '查看终端', en: 'View a terminal' },
  'app.changes.list': { zh: '查看变更', en: 'View changes' },
  'app.policy.get': { zh: '查看权限设置', en: 'View permission settings' },
  'app.toolchain.get': { zh: '查看工具链', en: 'View the toolchain' },
  'app.device.status': { zh: '查看设备状态', en: 'View device status' },
  'app.process.start': { zh: '后台启动进程', en: 'Start a background process' },
  'app.process.stop': { zh: '停止进程', en: 'Stop a process' },
  'app.terminal.send': { zh: '在终端执行', en: 'Run in a terminal' },
  'app.preview.start': { zh: '启动预览', en: 'Start a preview' },
  'app.preview.stop': { zh: '停止预览', en: 'Stop a preview' },
  'app.preview.open_file': { zh: '打开文件', en: 'Open a file' },
  'app.run.cancel': { zh: '取消运行', en: 'Cancel a run' },
  'app.run.resume': { zh: '让运行继续', en: 'Resume a run' },
  'app.run.retry_step': { zh: '重试步骤', en: 'Retry a step' },
  'app.budget.request': { zh: '申请追加预算', en: 'Request more budget' },
  'app.process.restart': { zh: '重启进程', en: 'Restart a process' },
  'app.preview.screenshot': { zh: '截图验证', en: 'Take a screenshot' },
  'app.preview.probe': { zh: '检查预览', en: 'Check the preview' },
  'app.chats.search': { zh: '搜索聊天', en: 'Search chats' },
  'app.chat.read': { zh: '查看聊天', en: 'Read a chat' },
  'app.projects.list': { zh: '查看项目列表', en: 'View projects' },
  'app.project.tree': { zh: '查看项目文件树', en: "View a project's files" },
  'app.chat.send': { zh: '代发消息', en: 'Relay a message' },
  'app.task.create': { zh: '新建聊天或项目', en: 'Create a chat or project' },
  'app.artifact.share': { zh: '引用成果到聊天', en: 'Share an artifact to a chat' },
});

/** By the result code of a call. */
export const APP_CONTROL_V1_ERROR_TEXT = immutable({
  tool_unavailable: { zh: '这个查看工具现在不可用', en: 'This observation tool is not available right now' },
  app_source_unavailable: {
    zh: '这项信息只在你的设备上，当前位置无法读取',
    en: 'This information is only on your device and cannot be read from here',
  },
  app_target_not_owned: {
    zh: '没有找到这个对象，或它不属于你的账号',
    en: 'Not found, or it does not belong to your account',
  },
  app_observe_budget_exhausted: {
    zh: '本步骤的查看次数或数据量已用完',
    en: 'The observation budget of this step or run is used up',
  },
  app_invalid_input: { zh: '查看参数无效', en: 'The observation arguments are invalid' },
  terminal_input_not_allowed: {
    zh: 'Agent 不能向你的终端输入命令（终端不在沙箱内），请改用在沙箱中运行的命令',
    en: 'The agent cannot type into your terminal (it is not sandboxed); use a sandboxed command instead',
  },
  app_forbidden: { zh: '这个操作不允许由 Agent 执行', en: 'The agent is not allowed to do this' },
  app_remote_control_disabled: {
    zh: '这台电脑没有开启“允许网页端远程控制此电脑”，请在电脑上开启或直接在电脑上操作',
    en: 'This computer does not allow remote control from the web; turn it on or act on the computer itself',
  },
  app_control_limit: { zh: '本次运行的控制操作次数已用完', en: 'The control limit of this run is reached' },
  app_state_conflict: { zh: '目标当前的状态不支持这个操作', en: 'The target is not in a state this action applies to' },
  app_permission_denied: {
    zh: '权限设置或你的决定不允许这个操作',
    en: 'The permission settings or your decision did not allow this',
  },
  app_relay_depth_exceeded: {
    zh: '由代发引出的运行不能再代发消息',
    en: 'A run started by a relayed message cannot relay messages itself',
  },
  app_cross_chat_denied: { zh: '你没有同意这次代发', en: 'You did not allow this relayed message' },
});

/** Why a preview did not start, a screenshot was not taken or, after `probe_`, a probe got no answer. */
export const APP_PREVIEW_FAILURE_TEXT = immutable({
  preview_server_unreachable: {
    zh: '预览没有启动：服务在约定的本机端口上一直没有响应（需要监听 127.0.0.1 和 PORT，或命令里写明的端口）；纯静态网站可以直接用静态预览',
    en: 'The preview did not start: the server never answered on its loopback port (it must listen on 127.0.0.1 and PORT, or the port in its command); a static site can use the static preview',
  },
  preview_server_exited: {
    zh: '预览没有启动：服务在就绪前就退出了，请查看它的输出',
    en: 'The preview did not start: the server exited before it was ready; check its output',
  },
  preview_failed: { zh: '预览没有启动', en: 'The preview did not start' },
  preview_not_open: {
    zh: '截图不可用：这次运行还没有正在运行的预览',
    en: 'Screenshot unavailable: this run has no running preview yet',
  },
  page_unreachable: { zh: '截图不可用：页面没有加载出来', en: 'Screenshot unavailable: the page did not load' },
  capture_failed: { zh: '截图不可用：截图失败', en: 'Screenshot unavailable: the capture failed' },
  capture_unsupported: {
    zh: '截图不可用：当前桌面应用不支持截图，请更新',
    en: 'Screenshot unavailable: this desktop app cannot take screenshots; update it',
  },
  host_unavailable: {
    zh: '截图不可用：桌面应用没有连接',
    en: 'Screenshot unavailable: the desktop app is not connected',
  },
  host_timeout: {
    zh: '截图不可用：桌面应用没有及时响应',
    en: 'Screenshot unavailable: the desktop app did not answer in time',
  },
  capture_invalid: { zh: '截图不可用：截到的图片无效', en: 'Screenshot unavailable: the captured image is not valid' },
  evidence_quota_exceeded: {
    zh: '截图不可用：这台电脑上的证据空间已满',
    en: 'Screenshot unavailable: the evidence folder on this computer is full',
  },
  evidence_unavailable: {
    zh: '截图不可用：这台电脑没有证据目录',
    en: 'Screenshot unavailable: this computer has no evidence folder',
  },
  probe_preview_not_open: {
    zh: '预览检查：这次运行还没有正在运行的预览',
    en: 'Preview check: this run has no running preview yet',
  },
  probe_unreachable: { zh: '预览检查：预览地址没有响应', en: 'Preview check: the preview did not answer' },
  probe_timeout: { zh: '预览检查：预览地址响应超时', en: 'Preview check: the preview did not answer in time' },
});

const APP_STEP = /^tool\.(?=app\.)/;
const isName = (value: string): value is AppToolName => Object.hasOwn(ASSISTANT_RUN_APP_TOOL_STEP_TITLES, value);

/** The tool that a step reports; null when it is none of the application's. */
export function assistantRunAppToolName(stepId: unknown): AppToolName | null {
  if (typeof stepId !== 'string' || !APP_STEP.test(stepId)) return null;
  const name = stepId.replace(APP_STEP, '');
  return isName(name) ? name : null;
}

export const assistantRunAppToolTitle = (stepId: unknown): Words | null =>
  wordsIn(ASSISTANT_RUN_APP_TOOL_STEP_TITLES, assistantRunAppToolName(stepId));

/** Takes a tool's name or the id of its step. */
const oneOfFamily = (names: readonly string[]) => {
  const known = new Set(names);
  return (value: unknown): boolean => typeof value === 'string' && known.has(value.replace(/^tool\./, ''));
};
export const isAppControlToolName = oneOfFamily(APP_CONTROL_TOOL_NAMES);
export const isAppCrossChatToolName = oneOfFamily(APP_CROSS_CHAT_TOOL_NAMES);

export const appControlErrorText = (code: unknown): Words | null => wordsIn(APP_CONTROL_V1_ERROR_TEXT, code);
export const appPreviewFailureText = (code: unknown): Words | null => wordsIn(APP_PREVIEW_FAILURE_TEXT, code);

export function appPreviewProbeText({ ok, status, reason }: Omit<AssistantRunToolPreviewProbe, 'durationMs'>): Words {
  if (status === null) return appPreviewFailureText(`probe_${reason}`) ?? APP_PREVIEW_FAILURE_TEXT.probe_unreachable;
  return ok
    ? { zh: `预览可以访问（HTTP ${status}）`, en: `The preview answers (HTTP ${status})` }
    : { zh: `预览返回了错误（HTTP ${status}）`, en: `The preview answered with an error (HTTP ${status})` };
}
