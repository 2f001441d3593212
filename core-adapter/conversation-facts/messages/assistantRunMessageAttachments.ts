/** The files that Core itself wrote into a conversation: what a run captured on a device, and the pages it crawled. */

import {
  ASSISTANT_ATTACHMENT_READ_STATES,
  ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS,
  ASSISTANT_MESSAGE_ATTACHMENT_KINDS,
  ASSISTANT_MESSAGE_ATTACHMENT_MAX_BYTES,
  ASSISTANT_MESSAGE_ATTACHMENT_MAX_COUNT,
  ASSISTANT_MESSAGE_ATTACHMENT_MIME_TYPES,
  ASSISTANT_MESSAGE_WEB_CRAWL_MAX_BYTES,
} from '../../../core-contracts/conversation-facts/messages.ts';
import { ATTACHMENT_FILE_NAME } from '../../../core-contracts/factValues.ts';
import { WEB_CRAWL_ID } from '../../../core-contracts/run-step-facts/networkSession.ts';
import { decodeBase64 } from '../../../shared/base64.ts';
import {
  exact,
  isRecord,
  type JsonRecord,
  type Read,
  type Reader,
  record,
  where,
} from '../../../shared/reading/read.ts';
import { digest, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { sha256Hex } from '../../../shared/sha256.ts';
import { attachmentId, CONTROL, tolerant, webCrawlPages } from '../../fact-forms/forms.ts';
import { withMessageFacts, withoutMessageKeys } from '../../fact-forms/messageExtras.ts';
import { deviceAttachmentId, toolCallId } from '../../fact-forms/stepIds.ts';

export {
  ASSISTANT_ATTACHMENT_READ_STATES,
  ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS,
  ASSISTANT_MESSAGE_ATTACHMENT_KINDS,
  ASSISTANT_MESSAGE_ATTACHMENT_MAX_BYTES,
  ASSISTANT_MESSAGE_ATTACHMENT_MAX_COUNT,
  ASSISTANT_MESSAGE_ATTACHMENT_MIME_TYPES,
  ASSISTANT_MESSAGE_WEB_CRAWL_MAX_BYTES,
};

const MAX_COUNT = ASSISTANT_MESSAGE_ATTACHMENT_MAX_COUNT;

const identity = { attachmentId, contentHash: digest };
const reference = exact(identity);
export type AssistantMessageAttachmentReference = Read<typeof reference>;
export const parseAssistantMessageAttachmentReference = tolerant(reference);

const READ_PATH = '/v1/chat/attachments/';
const fileName = like(ATTACHMENT_FILE_NAME);

const desktopDetail = where(
  record({
    ...identity,
    kind: oneOf(['screenshot', 'clipboard_text']),
    mimeType: oneOf(['image/png', 'image/jpeg', 'image/webp', 'text/plain']),
    byteLength: int(1, ASSISTANT_MESSAGE_ATTACHMENT_MAX_BYTES),
    fileName,
    readPath: text(),
    source: exact({
      kind: is('desktop_control'),
      stepOrdinal: int(1, 64),
      deviceAttachmentId,
    }),
  }),
  it =>
    it.mimeType.startsWith('image/') === (it.kind === 'screenshot') && it.readPath === `${READ_PATH}${it.attachmentId}`,
);

const readState = oneOf(ASSISTANT_ATTACHMENT_READ_STATES);
const readReason = where(text(200), value => value.trim() !== '' && !CONTROL.test(value));
export interface AssistantAttachmentReadFacts {
  readState?: (typeof ASSISTANT_ATTACHMENT_READ_STATES)[number];
  readReason?: string;
}

/** How far the model got through the file, as far as Core said so. */
export function readAssistantAttachmentReadFacts(value: unknown): AssistantAttachmentReadFacts {
  const sent = isRecord(value) ? value : {};
  const state = readState(sent.readState);
  if (!state) return {};
  const reason = readReason(sent.readReason);
  return { readState: state, ...(reason !== undefined && { readReason: reason }) };
}

export type AssistantMessageDesktopAttachmentDetail = Read<typeof desktopDetail> & AssistantAttachmentReadFacts;
export function parseAssistantMessageAttachmentDetail(value: unknown): AssistantMessageDesktopAttachmentDetail | null {
  const read = desktopDetail(value);
  return read ? { ...read, ...readAssistantAttachmentReadFacts(value) } : null;
}

const webCrawlDetail = where(
  record({
    ...identity,
    kind: is('web_crawl_page_set'),
    mimeType: is('application/json'),
    byteLength: int(1, ASSISTANT_MESSAGE_WEB_CRAWL_MAX_BYTES),
    fileName,
    readPath: text(),
    source: exact({
      kind: is('web_crawl'),
      toolCallId,
      crawlId: like(WEB_CRAWL_ID),
      startUrl: like(/^https?:\/\//i, 2_048),
      pages: webCrawlPages,
    }),
  }),
  it => it.readPath === `${READ_PATH}${it.attachmentId}/content`,
);
export type AssistantMessageWebCrawlDetail = Read<typeof webCrawlDetail>;
export const parseAssistantMessageWebCrawlDetail = tolerant(webCrawlDetail);

export type AssistantMessageAttachmentDetail = AssistantMessageDesktopAttachmentDetail | AssistantMessageWebCrawlDetail;
export const parseAssistantMessageAnyAttachmentDetail = (value: unknown): AssistantMessageAttachmentDetail | null =>
  parseAssistantMessageAttachmentDetail(value) ?? parseAssistantMessageWebCrawlDetail(value);

/** The readable ones among the first entries, each attachment once, and how many entries were left out. */
function firstOfEach<T extends { attachmentId: string }>(sent: readonly unknown[], read: (value: unknown) => T | null) {
  const kept = new Map<string, T>();
  for (const one of sent.slice(0, MAX_COUNT)) {
    const found = read(one);
    if (found && !kept.has(found.attachmentId)) kept.set(found.attachmentId, found);
  }
  return { kept: [...kept.values()], dropped: sent.length - kept.size };
}

const pairOf = (one: AssistantMessageAttachmentReference) => `${one.attachmentId} ${one.contentHash}`;

/** Only what the message itself refers to, with the same content, is shown. */
export function parseAssistantMessageAttachmentDetails(
  value: unknown,
  references: readonly AssistantMessageAttachmentReference[] = [],
): { details: AssistantMessageAttachmentDetail[]; dropped: number } {
  if (!Array.isArray(value)) return { details: [], dropped: value === undefined ? 0 : 1 };
  const known = new Set(references.map(pairOf));
  const { kept, dropped } = firstOfEach(value, one => {
    const detail = parseAssistantMessageAnyAttachmentDetail(one);
    return detail && known.has(pairOf(detail)) ? detail : null;
  });
  return { details: kept, dropped };
}

const contentDone = (event: unknown): JsonRecord | null => {
  const payload = isRecord(event) && event.type === 'assistant_content_done' ? event.payload : null;
  const hasAny = isRecord(payload) && ['attachments', 'attachmentDetails'].some(key => Object.hasOwn(payload, key));
  return hasAny ? payload : null;
};

export const hasContentDoneAttachments = (event: unknown): boolean => contentDone(event) !== null;

export interface WithheldContentDoneAttachments<Event> {
  event: Event;
  attachments?: AssistantMessageAttachmentReference[];
  attachmentDetails?: AssistantMessageAttachmentDetail[];
  dropped: number;
}

export function withholdContentDoneAttachments<Event>(event: Event): WithheldContentDoneAttachments<Event> {
  const payload = contentDone(event);
  if (!payload) return { event, dropped: 0 };
  const { attachments, attachmentDetails, ...rest } = payload;
  const references = Array.isArray(attachments)
    ? firstOfEach(attachments, parseAssistantMessageAttachmentReference)
    : { kept: [], dropped: attachments === undefined ? 0 : 1 };
  const { details, dropped } = parseAssistantMessageAttachmentDetails(attachmentDetails, references.kept);
  return {
    event: { ...event, payload: rest },
    ...(references.kept.length > 0 && { attachments: references.kept }),
    ...(details.length > 0 && { attachmentDetails: details }),
    dropped: references.dropped + dropped,
  };
}

type DetailsByMessageId = ReadonlyMap<string, readonly AssistantMessageAttachmentDetail[]>;

export function withholdConversationMessageAttachmentDetails<Body>(body: Body): {
  body: Body;
  detailsByMessageId: DetailsByMessageId;
  dropped: number;
} {
  const detailsByMessageId = new Map<string, AssistantMessageAttachmentDetail[]>();
  let dropped = 0;
  const rest = withoutMessageKeys(body, ['attachmentDetails'], (message, messageId) => {
    const sent = Array.isArray(message.attachments) ? message.attachments : [];
    const references = sent.map(one => reference(one)).filter(one => one !== undefined);
    const read = parseAssistantMessageAttachmentDetails(message.attachmentDetails, references);
    dropped += read.dropped;
    if (read.details.length === 0) return;
    if (message.role === 'assistant' && messageId !== null) detailsByMessageId.set(messageId, read.details);
    else dropped += read.details.length;
  });
  return { body: rest, detailsByMessageId, dropped };
}

export const restoreConversationMessageAttachmentDetails = <Message extends { messageId: string }>(
  messages: readonly Message[],
  detailsByMessageId: DetailsByMessageId,
): Message[] =>
  withMessageFacts(messages, messageId => {
    const attachmentDetails = detailsByMessageId.get(messageId);
    return attachmentDetails && { attachmentDetails };
  });

const FACT_KINDS = {
  screenshot: 'assistant_desktop_screenshot',
  clipboard_text: 'assistant_desktop_clipboard',
  web_crawl_page_set: 'assistant_web_crawl',
} as const;

/** The attachment as the window lists it. Its content is read when somebody wants to see it. */
export const presentAssistantMessageAttachmentDetail = (detail: AssistantMessageAttachmentDetail) => ({
  id: detail.attachmentId,
  attachmentId: detail.attachmentId,
  contentHash: detail.contentHash,
  name: detail.fileName,
  type: detail.kind === 'screenshot' ? ('image' as const) : ('file' as const),
  mimeType: detail.mimeType,
  base64: '',
  size: detail.byteLength,
  assistantAttachmentKind: FACT_KINDS[detail.kind],
  assistantAttachmentDetail: detail,
});

/** The files that a finished reply brings, as the window lists them. */
export function assistantContentDoneAttachmentCards(event: unknown) {
  const { attachmentDetails = [] } = withholdContentDoneAttachments(event);
  return attachmentDetails.map(presentAssistantMessageAttachmentDetail);
}

const MAX_BASE64 = Math.ceil(ASSISTANT_MESSAGE_ATTACHMENT_MAX_BYTES / 3) * 4;

/** The attachment that the answer is about has to be the one of the detail, and still there. */
const isOf = (detail: AssistantMessageAttachmentDetail, attachment: JsonRecord) =>
  attachment.attachmentId === detail.attachmentId &&
  attachment.kind === ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS[detail.kind === 'screenshot' ? 0 : 1] &&
  attachment.mimeType === detail.mimeType &&
  attachment.contentHash === detail.contentHash &&
  attachment.byteLength === detail.byteLength &&
  attachment.lifecycle !== 'tombstoned';

const base64: Reader<string> = text(MAX_BASE64, 0);

export type AssistantMessageAttachmentContent = { kind: 'text'; text: string } | { kind: 'image'; dataUrl: string };

/** The content that Core answered, once it has proved to be the one that the message refers to. */
export async function readAssistantMessageAttachmentContent(
  payload: unknown,
  detail: AssistantMessageAttachmentDetail,
): Promise<AssistantMessageAttachmentContent | null> {
  if (!isRecord(payload) || payload.ok !== true || !isRecord(payload.attachment)) return null;
  if (!isOf(detail, payload.attachment)) return null;
  const content = base64(payload.contentBase64);
  const bytes = content === undefined ? null : decodeBase64(content);
  if (bytes?.length !== detail.byteLength || (await sha256Hex(bytes)) !== detail.contentHash) return null;
  if (detail.kind !== 'clipboard_text') {
    return { kind: 'image', dataUrl: `data:${detail.mimeType};base64,${content}` };
  }
  try {
    return { kind: 'text', text: new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes) };
  } catch {
    return null;
  }
}
