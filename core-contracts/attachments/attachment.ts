/**
 * The files of a conversation as Core holds them, and the request that gives it one inside a body.
 * `ASSISTANT_ATTACHMENT_V1_LIMITS` and `ATTACHMENT_GONE_CODE` are assumed.
 */

import { exact, optional, type Read, where } from '../../shared/reading/read.ts';
import { bytes, code, digest, int, is, like, oneOf, text, time } from '../../shared/reading/values.ts';
import { ATTACHMENT_FILE_NAME, ATTACHMENT_ID } from '../factValues.ts';
import { ID_FORMS } from '../ids.ts';

const KB = 1024;
export const ASSISTANT_ATTACHMENT_V1_LIMITS = {
  /** The largest file that comes inside a request where Core publishes no limits of its own. */
  decodedBytes: 1024 * KB,
  /** The largest part of a message that is too long to be a run's text. */
  markdownDecodedBytes: 256 * KB,
  fileNameBytes: 255,
} as const;
/** A run has at most so many attachments. */
export const MAX_ASSISTANT_RUN_ATTACHMENT_REFS = 32;
/** Core counts the bytes of an attachment with 32 bits. */
export const ATTACHMENT_BYTES_MAX = 2 ** 31 - 1;

export const FILE_ATTACHMENT_KIND = 'user_file_attachment';
export const MARKDOWN_ATTACHMENT_KIND = 'user_markdown_attachment';
export const AUDIO_ATTACHMENT_KIND = 'user_audio_attachment';
/** Of the files that a request can bring. */
const INLINE_ATTACHMENT_KINDS = [FILE_ATTACHMENT_KIND, MARKDOWN_ATTACHMENT_KIND, AUDIO_ATTACHMENT_KIND] as const;

export const AssistantAttachmentReferenceV1 = exact({ attachmentId: like(ATTACHMENT_ID), contentHash: digest });
export type AssistantAttachmentReferenceV1 = Read<typeof AssistantAttachmentReferenceV1>;

const conversationId = like(ID_FORMS.conversationId);
const { fileNameBytes } = ASSISTANT_ATTACHMENT_V1_LIMITS;
const fileName = where(bytes(fileNameBytes), name => ATTACHMENT_FILE_NAME.test(name));
const mimeType = text(120);

export const AssistantAttachmentCreateRequestV1 = exact({
  conversationId,
  fileName,
  mimeType,
  kind: oneOf(INLINE_ATTACHMENT_KINDS),
  contentBase64: text(),
});
export type AssistantAttachmentCreateRequestV1 = Read<typeof AssistantAttachmentCreateRequestV1>;

export const AssistantAttachmentFactV1 = exact({
  attachmentId: like(ATTACHMENT_ID),
  conversationId,
  kind: code(120),
  fileName: text(255),
  mimeType,
  contentHash: digest,
  byteLength: int(1, ATTACHMENT_BYTES_MAX),
  /** `active` while it can be used. */
  lifecycle: code(120),
  createdAt: time,
});
export type AssistantAttachmentFactV1 = Read<typeof AssistantAttachmentFactV1>;

const created = {
  ok: optional(is(true)),
  attachment: AssistantAttachmentFactV1,
  attachmentRef: AssistantAttachmentReferenceV1,
};
export const AssistantAttachmentCreateResponseV1 = exact(created);
export type AssistantAttachmentCreateResponseV1 = Read<typeof AssistantAttachmentCreateResponseV1>;
export const AssistantAttachmentReadResponseV1 = exact({ ...created, contentBase64: text() });
export type AssistantAttachmentReadResponseV1 = Read<typeof AssistantAttachmentReadResponseV1>;

/** Core's refusals to read an attachment that is no longer there. Any other leaves that open. */
export const ATTACHMENT_GONE_CODE = /_(?:not_found|expired|deleted|tombstoned)$/;
