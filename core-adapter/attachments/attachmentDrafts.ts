/** The files that stand in the composer, and whether they can go out with the message. */
import {
  ASSISTANT_ATTACHMENT_V1_LIMITS,
  FILE_ATTACHMENT_KIND,
  MARKDOWN_ATTACHMENT_KIND,
  MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
} from '../../core-contracts/attachments/attachment.ts';
import { INLINE_AUDIO_MAX_BYTES } from '../../core-contracts/attachments/limits.ts';
import { VIDEO_ATTACHMENT_KIND } from '../../core-contracts/attachments/video.ts';
import { base64ByteLength, isBase64 } from '../../shared/base64.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { fittedName } from './fittedName.ts';
import { assistantRunUploadMimeType } from './inlineMimeType.ts';
import { isAssistantRunLocalFolderReference, type LocalFolderDraft } from './localFolderReferences.ts';
import { isAssistantAttachmentUploadStale } from './uploadStaleness.ts';

export interface AssistantRunAttachmentDraft extends LocalFolderDraft {
  type?: 'image' | 'file' | 'folder' | 'workspace';
  base64?: string;
  size?: number;
  /** With `contentHash`: Core has the bytes already. */
  attachmentId?: string;
  contentHash?: string;
  assistantAttachmentKind?: string;
  /** How the bytes reach Core: inside a request of the send, or before it. */
  transport?: 'inline' | 'upload';
  /** `unavailable` when the file is gone: it is neither checked nor sent. */
  availability?: string;
  uploadCompletedAt?: number;
  uploadTtlSeconds?: number;
  uploadConversationId?: string;
  /** Of a message that was too long for a run's text, from 1. */
  markdownPartIndex?: number;
  markdownPartCount?: number;
}

export interface AttachmentDraftLimits {
  inline: { fileMaxBytes: number; markdownMaxBytes: number; audioMaxBytes: number };
  perMessage: { maxFiles: number; maxTotalBytes: number; maxReferences: number };
  /** Null where Core takes files only inside a request. */
  upload: { ttlSeconds: number } | null;
}
export const DEFAULT_ATTACHMENT_DRAFT_LIMITS: Readonly<AttachmentDraftLimits> = {
  inline: {
    fileMaxBytes: ASSISTANT_ATTACHMENT_V1_LIMITS.decodedBytes,
    markdownMaxBytes: ASSISTANT_ATTACHMENT_V1_LIMITS.markdownDecodedBytes,
    audioMaxBytes: INLINE_AUDIO_MAX_BYTES,
  },
  perMessage: {
    maxFiles: MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
    maxTotalBytes: Number.MAX_SAFE_INTEGER,
    maxReferences: MAX_ASSISTANT_RUN_ATTACHMENT_REFS,
  },
  upload: null,
};

const ISSUE_TEXTS = {
  empty: 'the file is empty',
  unreadable: 'its content could not be read',
  too_large: 'it is larger than the limit for files sent with a message',
  unsupported_type: 'this file type is not supported',
  too_many: 'too many attachments',
  total_too_large: 'the attachments of this message are larger than the limit',
  upload_incomplete: 'it has not finished uploading',
  upload_stale: 'its upload has expired; add it again',
} as const;
export type AssistantAttachmentIssueCode = keyof typeof ISSUE_TEXTS;
export interface AssistantAttachmentIssue {
  id: string;
  name: string;
  code: AssistantAttachmentIssueCode;
}

export class AssistantAttachmentValidationError extends Error {
  override readonly name = 'AssistantAttachmentValidationError';
  readonly code = 'assistant_attachment_invalid';
  readonly issues: AssistantAttachmentIssue[];

  constructor(issues: readonly AssistantAttachmentIssue[]) {
    super(issues.map(({ name, code }) => `"${name}" cannot be attached: ${ISSUE_TEXTS[code]}.`).join(' '));
    this.issues = issues.map(issue => ({ ...issue }));
  }
}

const memberOf = (draft: unknown, key: keyof AssistantRunAttachmentDraft): unknown =>
  isRecord(draft) ? own(draft, key) : undefined;
const isMarkdownPart = (draft: unknown): boolean =>
  memberOf(draft, 'assistantAttachmentKind') === MARKDOWN_ATTACHMENT_KIND;
export const isVideoAttachmentStaged = (draft: unknown): boolean =>
  memberOf(draft, 'assistantAttachmentKind') === VIDEO_ATTACHMENT_KIND;
/** A file that goes out with the message, beside its folders and the parts of its own text. */
export const isSentFile = (draft: unknown): boolean =>
  isRecord(draft) &&
  memberOf(draft, 'availability') !== 'unavailable' &&
  !isMarkdownPart(draft) &&
  !isAssistantRunLocalFolderReference(draft);
export const needsRegistration = (draft: AssistantRunAttachmentDraft): boolean =>
  !draft.attachmentId || !draft.contentHash;
export const attachmentKindOf = (draft: AssistantRunAttachmentDraft): string =>
  draft.assistantAttachmentKind || FILE_ATTACHMENT_KIND;

const SUFFIX_MAX = 16;

/** A name that Core takes. A long one keeps its start and its extension. */
export function fitAssistantAttachmentFileName(name: string): string {
  const clean = name.replace(/[\u0000-\u001f\u007f/\\]/g, '_').trim();
  if (clean === '' || clean === '.' || clean === '..') return 'attachment';
  const dot = clean.lastIndexOf('.');
  const extension = dot < 0 ? '' : clean.slice(dot + 1);
  return fittedName(clean, extension !== '' && extension.length <= SUFFIX_MAX ? `.${extension}` : '');
}

export const uploadIsStale = (draft: AssistantRunAttachmentDraft, now: number): boolean =>
  draft.transport === 'upload' &&
  isAssistantAttachmentUploadStale({ completedAt: draft.uploadCompletedAt, ttlSeconds: draft.uploadTtlSeconds }, now);

/** What a file counts toward the bytes of its message: nothing where its size is not known. */
export function countedSize(size: unknown): number {
  const bytes = Number(size);
  return Number.isFinite(bytes) && bytes > 0 ? bytes : 0;
}

function contentIssue(draft: AssistantRunAttachmentDraft, maxBytes: number): AssistantAttachmentIssueCode | null {
  const { base64 = '', size, name = '', mimeType = '' } = draft;
  if (base64 === '') return countedSize(size) > 0 ? 'unreadable' : 'empty';
  if (!isBase64(base64)) return 'unreadable';
  const bytes = base64ByteLength(base64);
  if (bytes === 0) return 'empty';
  if (bytes > maxBytes) return 'too_large';
  return assistantRunUploadMimeType({ mimeType, name, base64 }) === null ? 'unsupported_type' : null;
}

export interface AttachmentDraftCheck {
  /** In epoch milliseconds. */
  now?: number;
  /** For a chat that has no conversation yet: its files are uploaded by the send itself. */
  allowPendingUploads?: boolean;
  /** Where the message goes: an upload that was made for another conversation is none here. */
  conversationId?: string;
}

/** What stands in the way of sending these drafts, the first issue of each. */
export function validateAssistantRunAttachmentDrafts(
  drafts: readonly AssistantRunAttachmentDraft[],
  limits: Pick<AttachmentDraftLimits, 'inline' | 'perMessage'> = DEFAULT_ATTACHMENT_DRAFT_LIMITS,
  { now = Date.now(), allowPendingUploads = false, conversationId }: AttachmentDraftCheck = {},
): AssistantAttachmentIssue[] {
  const maxFiles = Math.min(limits.perMessage.maxFiles, MAX_ASSISTANT_RUN_ATTACHMENT_REFS);
  const { maxTotalBytes } = limits.perMessage;
  let files = 0;
  let total = 0;

  function issueOf(draft: AssistantRunAttachmentDraft): AssistantAttachmentIssueCode | null {
    files++;
    if (files > maxFiles) return 'too_many';
    const size = isVideoAttachmentStaged(draft) ? 0 : countedSize(draft.size);
    if (total + size > maxTotalBytes) return 'total_too_large';
    total += size;
    if (uploadIsStale(draft, now)) return 'upload_stale';
    const { transport, uploadConversationId } = draft;
    const isElsewhere = conversationId !== undefined && uploadConversationId && uploadConversationId !== conversationId;
    if (transport === 'upload' && isElsewhere) return 'upload_incomplete';
    if (!needsRegistration(draft)) return null;
    if (transport === 'upload') return allowPendingUploads ? null : 'upload_incomplete';
    return contentIssue(draft, limits.inline.fileMaxBytes);
  }

  return drafts.filter(isSentFile).flatMap(draft => {
    const code = issueOf(draft);
    return code ? [{ id: draft.id, name: draft.name ?? '', code }] : [];
  });
}
