/**
 * Core's words for what the automatic permission mode refuses. They stand apart from the other templates, and are not
 * frozen, so that a page which never shows them does not load them.
 */
import type { Bilingual } from '../../fact-forms/forms.ts';

export const ASSISTANT_RUN_KERNEL_PERMISSION_AUTO_TEMPLATES: Record<string, Bilingual> = {
  /** For the model. */
  'permission.auto.denied': {
    zh: '系统：自动模式已拒绝这个操作（{reason}），未执行。替代做法：{alternative}。不要换一种方法绕过；如果确实需要，请在回复里说明原因，请用户在消息里明确批准这个操作。',
    en: 'System: auto mode denied this action ({reason}); nothing ran. Instead: {alternative}. Do not work around it another way; if it is really needed, explain why in your reply and ask the user to approve this action explicitly in a message.',
  },
  /** For the user. */
  'permission.auto.denied_line': { zh: '已拒绝：{action} · {reason}', en: 'Denied: {action} · {reason}' },
  'kernel.mcp.permission_auto_untrusted': {
    zh: '系统：自动模式不会弹出插件授权卡；这个 MCP 服务器还没有在本项目获得这项授权，未执行。请用户在插件页为本项目授权它后再试；不要换其他方式完成同一操作。',
    en: 'System: auto mode never opens the plugin authorization card; this MCP server is not authorized for this in this project, so nothing ran. Ask the user to authorize it for this project on the plugins page and try again; do not do the same thing another way.',
  },
};
