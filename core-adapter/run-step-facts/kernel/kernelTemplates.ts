/** Core's words for what its agent kernel refuses, reminds of and hands over. The window shows no others for them. */
import type { ASSISTANT_RUN_KERNEL_NO_LOCAL_PROJECT_TEMPLATES } from '../../../core-contracts/run-step-facts/kernel/kernelDispatch.ts';
import type {
  ASSISTANT_RUN_KERNEL_FAILURE_REDIRECT_REMINDER,
  ASSISTANT_RUN_KERNEL_TOOL_ERROR_TEMPLATES,
} from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import { own } from '../../../shared/reading/read.ts';
import type { Bilingual } from '../../fact-forms/forms.ts';

export type KernelTemplates = Readonly<Record<string, Readonly<Bilingual>>>;
export type KernelTemplateValues = Readonly<Record<string, string | number>>;

type Named =
  | (typeof ASSISTANT_RUN_KERNEL_NO_LOCAL_PROJECT_TEMPLATES)[number]
  | (typeof ASSISTANT_RUN_KERNEL_TOOL_ERROR_TEMPLATES)[number]
  | typeof ASSISTANT_RUN_KERNEL_FAILURE_REDIRECT_REMINDER;

/** A refusal gives its own fields as the values. */
export const ASSISTANT_RUN_KERNEL_TEMPLATES: KernelTemplates = Object.freeze({
  'kernel.dispatch.executor_offline': {
    zh: '系统：执行 {toolName} 的设备不在线，未执行。请让设备上线后再试。',
    en: 'System: the device that runs {toolName} is offline; nothing ran. Bring it online and try again.',
  },
  'kernel.dispatch.runner_capability_missing': {
    zh: '系统：这台设备上的 Local Runner 还不支持 {toolName}，未执行。请更新后再试。',
    en: 'System: the Local Runner on this device cannot run {toolName} yet; nothing ran. Update it and try again.',
  },
  'kernel.dispatch.auth_required': {
    zh: '系统：{toolName} 需要你先登录，未执行。',
    en: 'System: {toolName} needs you to sign in first; nothing ran.',
  },
  'kernel.dispatch.user_rule_denied': {
    zh: '系统：你的规则不允许 {toolName}，未执行。',
    en: 'System: your rules do not allow {toolName}; nothing ran.',
  },
  'kernel.dispatch.user_rule_approval': {
    zh: '系统：按你的规则，{toolName} 需要你批准，尚未执行。',
    en: 'System: your rules ask for your approval of {toolName}; nothing has run yet.',
  },
  'kernel.dispatch.content_requested_action': {
    zh: '系统：要求 {toolName} 的是读到的内容，不是你，所以需要你批准，尚未执行。',
    en: 'System: {toolName} was asked for by content that was read, not by you, so it needs your approval; nothing has run yet.',
  },
  'kernel.dispatch.binding_required': {
    zh: '系统：{toolName} 需要先为这个对话绑定一个文件夹，未执行。',
    en: 'System: {toolName} needs a folder that is bound to this conversation; nothing ran.',
  },
  'kernel.dispatch.strict_local_cloud_site': {
    zh: '系统：这个项目的数据只留在本机，而 {toolName} 只能在云端执行，未执行。',
    en: 'System: the data of this project stays on its computer, and {toolName} runs in the cloud only; nothing ran.',
  },
  'kernel.dispatch.site_not_implemented': {
    zh: '系统：{toolName} 还不能在这里执行，未执行。',
    en: 'System: {toolName} cannot run here yet; nothing ran.',
  },
  'kernel.dispatch.no_execution_site': {
    zh: '系统：现在没有可以执行 {toolName} 的地方，未执行。',
    en: 'System: there is nowhere to run {toolName} right now; nothing ran.',
  },
  'kernel.dispatch.model_capability': {
    zh: '系统：当前模型不能使用 {toolName}，未执行。请换一个模型再试。',
    en: 'System: the current model cannot use {toolName}; nothing ran. Choose another model and try again.',
  },
  'kernel.dispatch.no_local_folder': {
    zh: '系统：这个对话没有本地项目，请在云端完成这项工作。',
    en: 'System: this conversation has no local project; do the work in the cloud.',
  },

  'kernel.tool_error.not_found': {
    zh: '系统：没有找到 {name}。',
    en: 'System: {name} was not found.',
  },
  'kernel.tool_error.timeout': {
    zh: '系统：{seconds} 秒内没有完成，已停止。',
    en: 'System: it was not done within {seconds} seconds and was stopped.',
  },
  'kernel.tool_error.too_large': {
    zh: '系统：内容超过上限 {limit}，未读取。',
    en: 'System: the content is larger than the limit of {limit} and was not read.',
  },

  'kernel.reminder.failure_redirect': {
    zh: '系统：同一种做法多次失败，已提醒助手换一种做法。',
    en: 'System: the same approach failed several times; the assistant was reminded to try another one.',
  },
  'kernel.reminder.budget': {
    zh: '系统：这次运行的预算已用 {percent}%。',
    en: 'System: {percent}% of the budget of this run is used.',
  },
  'kernel.reminder.context_compacted': {
    zh: '系统：对话较长，较早的内容已整理成摘要。',
    en: 'System: the conversation is long, so its earlier part was summarized.',
  },

  'kernel.route_handoff.artifact_create': { zh: '正在转为制作网页', en: 'Moving on to making a web page' },
  'kernel.route_handoff.artifact_edit': { zh: '正在转为修改网页', en: 'Moving on to editing the web page' },
  'kernel.route_handoff.image_generate': { zh: '正在转为生成图片', en: 'Moving on to making an image' },
  'kernel.route_handoff.video_generate': { zh: '正在转为生成视频', en: 'Moving on to making a video' },
  'kernel.route_handoff.web_search': { zh: '正在转为搜索网页', en: 'Moving on to searching the web' },
  'kernel.route_handoff.document_create': { zh: '正在转为生成文档', en: 'Moving on to writing a document' },
  'kernel.route_handoff.desktop_control': { zh: '正在转为操作电脑', en: 'Moving on to working on the desktop' },
  'kernel.route_handoff.project_edit': { zh: '正在转为修改项目', en: 'Moving on to editing the project' },
} satisfies KernelTemplates & Record<Named, Bilingual>);

const PLACEHOLDER = /\{([A-Za-z]+)\}/g;
export const hasKernelPlaceholder = (words: string): boolean => words.search(PLACEHOLDER) >= 0;

export const isAssistantRunKernelTemplateKey = (key: unknown): key is string =>
  typeof key === 'string' && Object.hasOwn(ASSISTANT_RUN_KERNEL_TEMPLATES, key);

const wordsOf = (key: unknown, language: keyof Bilingual): string | undefined =>
  isAssistantRunKernelTemplateKey(key) ? ASSISTANT_RUN_KERNEL_TEMPLATES[key]?.[language] : undefined;

/** The words with these values put in; a placeholder without a value stays as it is. Null for an unknown key. */
export function assistantRunKernelTemplateText(
  key: string,
  language: keyof Bilingual,
  values: KernelTemplateValues = {},
): string | null {
  // Once through, so that what stands in a value is never taken for a placeholder.
  return wordsOf(key, language)?.replace(PLACEHOLDER, (sent, name) => String(own(values, name) ?? sent)) ?? null;
}

/** The same, or null when a placeholder has no value. */
export function assistantRunKernelTemplateTextComplete(
  key: string,
  language: keyof Bilingual,
  values: KernelTemplateValues = {},
): string | null {
  const names = [...(wordsOf(key, language) ?? '').matchAll(PLACEHOLDER)].map(([, name = '']) => name);
  return names.every(name => own(values, name) !== undefined)
    ? assistantRunKernelTemplateText(key, language, values)
    : null;
}
