/** What Core tells of a conversation's messages beyond their text: their files, who wrote them, what they refer to. */
import { hexId } from '../ids.ts';

export const ASSISTANT_MESSAGE_ATTACHMENT_KINDS = ['screenshot', 'clipboard_text', 'web_crawl_page_set'] as const;
export const ASSISTANT_MESSAGE_ATTACHMENT_MIME_TYPES = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'text/plain',
  'application/json',
] as const;
export const ASSISTANT_MESSAGE_ATTACHMENT_MAX_BYTES = 5 * 1024 * 1024;
export const ASSISTANT_MESSAGE_WEB_CRAWL_MAX_BYTES = 20 * 1024 * 1024;
export const ASSISTANT_MESSAGE_ATTACHMENT_MAX_COUNT = 32;
/** Core's names for the attachments that a run captured on a device. */
export const ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS = [
  'assistant_desktop_screenshot',
  'assistant_desktop_clipboard',
] as const;
export const ASSISTANT_ATTACHMENT_READ_STATES = ['full', 'partial', 'not_read'] as const;
export const ASSISTANT_MESSAGE_VESK_LIST_LIMIT = 32;
export const NAMED_AGENT_ID = hexId('personal_agent');

export const ASSISTANT_MESSAGE_ORIGIN_KINDS = ['agent', 'interjection', 'vesk', 'vesk_source'] as const;
export const ASSISTANT_VESK_DELEGATION_MODES = ['open', 'continue'] as const;
export const ASSISTANT_MESSAGE_RELAY_MODES = ['display', 'prompt'] as const;
export const ASSISTANT_MESSAGE_RELAY_TOOLS = ['app.chat.send', 'app.task.create', 'app.artifact.share'] as const;
export const ASSISTANT_VESK_NAME_MAX = 64;
export const ASSISTANT_INTERJECTION_MESSAGE_ORIGIN_KEYS = ['kind', 'clientMessageId', 'targetRunId'] as const;
export const DELEGATION_ID = hexId('vx', 24);
export const SOURCE_ID = hexId('vsrc');
export const ADMISSION_DECISION_ID = hexId('vadm');
