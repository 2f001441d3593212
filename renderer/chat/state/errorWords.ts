import { coreTitle } from '../../page/saidByCore.ts';
import type { Language } from '../../state/settings.ts';

/** Core says why in English; for what it says often there are Chinese words. */
const CHINESE: Readonly<Record<string, string>> = {
  core_restarted: '服务刚刚重启，请再试一次。',
  core_busy: '服务现在很忙，请稍后再试。',
  provider_unavailable: '所选的模型暂时无法使用。',
  user_did_not_answer: '等了很久没有收到你的回答。',
  assistant_conversation_run_active: '上一个回答还没有结束。',
  assistant_attachment_too_large: '文件太大了。',
  assistant_attachment_not_found: '附件已经不在了，请重新添加。',
  assistant_conversation_forbidden: '这个对话属于另一个账号。',
  ui_followup_invalid: '这个组件的消息没有被接受。',
  ui_followup_off: '现在不能从组件发送消息。',
  ui_followup_source_not_found: '那个回答已经不在了。',
  ui_followup_component_not_found: '那个组件已经不在了。',
  ui_followup_action_not_found: '这个按钮已经不能用了。',
  ui_followup_values_invalid: '填写的内容没有被接受。',
  rate_limited: '请求太多了，请稍等片刻。',
};

/** Why something failed, in the language of the window; nothing where there are no such words. */
export const errorWords = (
  { code, message }: { code?: string | null | undefined; message?: string | null | undefined },
  language: Language,
): string | undefined => (language === 'zh' && code ? CHINESE[code] : undefined) ?? coreTitle(message, language);
