/** What Core says of an upload. */
import {
  type AssistantAttachmentFactV1,
  type AssistantAttachmentReferenceV1,
  ATTACHMENT_BYTES_MAX,
  AssistantAttachmentFactV1 as readFact,
  AssistantAttachmentReferenceV1 as readReference,
} from '../../core-contracts/attachments/attachment.ts';
import {
  ASSISTANT_ATTACHMENT_UPLOAD_SIZE_CLASSES,
  ATTACHMENT_UPLOADS_PATH,
} from '../../core-contracts/attachments/limits.ts';
import {
  ASSISTANT_ATTACHMENT_UPLOAD_KINDS,
  ASSISTANT_ATTACHMENT_UPLOAD_STATES,
  ATTACHMENT_UPLOAD_ID_PREFIX,
} from '../../core-contracts/attachments/uploads.ts';
import { VIDEO_ATTACHMENT_KIND, VIDEO_ATTACHMENT_LIMITS } from '../../core-contracts/attachments/video.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { exact, ifReads, optional, type Read, record, where } from '../../shared/reading/read.ts';
import { count, id, int, is, like, oneOf, text } from '../../shared/reading/values.ts';
import { isVideoAttachmentMimeType } from './videoTypes.ts';

const facts = where(
  record({
    uploadId: id(ATTACHMENT_UPLOAD_ID_PREFIX),
    conversationId: like(ID_FORMS.conversationId),
    fileName: text(255),
    mimeType: text(120),
    kind: oneOf(ASSISTANT_ATTACHMENT_UPLOAD_KINDS),
    sizeClass: oneOf(ASSISTANT_ATTACHMENT_UPLOAD_SIZE_CLASSES),
    byteLength: int(1),
    maxBytes: int(1, ATTACHMENT_BYTES_MAX),
    /** How much Core has. With the size of the parts it is there for videos alone. */
    receivedBytes: optional(count),
    partBytes: optional(is(VIDEO_ATTACHMENT_LIMITS.partBytes)),
    state: oneOf(ASSISTANT_ATTACHMENT_UPLOAD_STATES),
    contentPath: text(),
    expiresAt: text(),
    createdAt: text(),
    attachmentRef: optional(readReference),
    failureCode: ifReads(text(120)),
  }),
  ({
    uploadId,
    kind,
    sizeClass,
    byteLength,
    maxBytes,
    receivedBytes,
    partBytes,
    state,
    contentPath,
    attachmentRef,
  }) => {
    const isVideo = kind === VIDEO_ATTACHMENT_KIND;
    const signs = [sizeClass === 'video', receivedBytes !== undefined, partBytes !== undefined];
    return (
      byteLength <= maxBytes &&
      signs.every(sign => sign === isVideo) &&
      (receivedBytes ?? 0) <= byteLength &&
      contentPath === `${ATTACHMENT_UPLOADS_PATH}/${uploadId}/content` &&
      (attachmentRef !== undefined) === (state === 'completed')
    );
  },
);
export type AssistantAttachmentUploadFacts = Read<typeof facts>;

/** Core may keep a type that this device does not know. */
const uploadedFact = where(
  readFact,
  ({ kind, mimeType }) => (kind === VIDEO_ATTACHMENT_KIND) === isVideoAttachmentMimeType(mimeType),
);
export const parseUploadedAssistantAttachmentFact = (value: unknown): AssistantAttachmentFactV1 | null =>
  uploadedFact(value) ?? null;

const answer = record({
  ok: is(true),
  upload: facts,
  attachment: optional(uploadedFact),
  attachmentRef: optional(readReference),
  deduplicated: ifReads(is(true)),
  idempotentReplay: ifReads(is(true)),
});
export type AssistantAttachmentUploadAnswer = Read<typeof answer>;

const isSame = (left: AssistantAttachmentReferenceV1, right: AssistantAttachmentReferenceV1 | undefined) =>
  left.attachmentId === right?.attachmentId && left.contentHash === right.contentHash;

/** Null for an answer that breaks the contract, or speaks of another conversation. */
export function readAssistantAttachmentUploadAnswer(
  payload: unknown,
  { conversationId }: { conversationId: string },
): AssistantAttachmentUploadAnswer | null {
  const read = answer(payload);
  if (read?.upload.conversationId !== conversationId) return null;
  const { upload, attachment, attachmentRef, deduplicated } = read;
  const isDone = upload.state === 'completed';
  if ((attachment !== undefined) !== isDone || (attachmentRef !== undefined) !== isDone) return null;
  if (deduplicated && !isDone) return null;
  if (!attachment) return read;
  const isBound =
    attachment.lifecycle === 'active' &&
    attachment.conversationId === conversationId &&
    isSame(attachment, attachmentRef) &&
    isSame(attachment, upload.attachmentRef);
  return isBound ? read : null;
}

const status = record({ ok: is(true), upload: facts });
export const readAssistantAttachmentUploadStatus = (payload: unknown): AssistantAttachmentUploadFacts | null =>
  status(payload)?.upload ?? null;

const partAnswer = exact({ ok: is(true), upload: facts });
/** To a part of a video that is not the last one. */
export function readAssistantAttachmentUploadPartAnswer(
  payload: unknown,
  { conversationId, uploadId }: { conversationId: string; uploadId?: string },
): AssistantAttachmentUploadFacts | null {
  const upload = partAnswer(payload)?.upload;
  const isBound =
    upload?.kind === VIDEO_ATTACHMENT_KIND &&
    upload.state === 'receiving' &&
    upload.conversationId === conversationId &&
    (uploadId === undefined || upload.uploadId === uploadId);
  return isBound ? upload : null;
}

export interface AssistantAttachmentUploadResult {
  uploadId: string;
  /** Core had the same content already. */
  deduplicated: boolean;
  attachment: AssistantAttachmentFactV1;
  attachmentRef: AssistantAttachmentReferenceV1;
}

/** Null while the upload is not complete. */
export function completedResult(read: AssistantAttachmentUploadAnswer): AssistantAttachmentUploadResult | null {
  const { upload, attachment, attachmentRef, deduplicated = false } = read;
  return attachment && attachmentRef ? { uploadId: upload.uploadId, deduplicated, attachment, attachmentRef } : null;
}

export function completedFromStatus(upload: AssistantAttachmentUploadFacts): AssistantAttachmentUploadResult | null {
  const { uploadId, attachmentRef, conversationId, kind, fileName, mimeType, byteLength, createdAt } = upload;
  if (upload.state !== 'completed' || !attachmentRef) return null;
  const file = { conversationId, kind, fileName, mimeType, byteLength, createdAt };
  return {
    uploadId,
    deduplicated: false,
    attachmentRef,
    attachment: { ...attachmentRef, ...file, lifecycle: 'active' },
  };
}
