/** Why a file did not reach Core. */
import { ASSISTANT_ATTACHMENT_UPLOAD_SIZE_CLASSES } from '../../core-contracts/attachments/limits.ts';
import { isRecord, optional, own, type Read, record } from '../../shared/reading/read.ts';
import { count, cut, int, oneOf } from '../../shared/reading/values.ts';

const readLimit = record({
  scope: oneOf(['file', 'message_files', 'message_bytes']),
  sizeClass: optional(oneOf(ASSISTANT_ATTACHMENT_UPLOAD_SIZE_CLASSES)),
  actual: count,
  maximum: int(1),
});
/** Which bound was passed, and by how much. */
export type AttachmentUploadLimit = Read<typeof readLimit>;

export interface AssistantAttachmentUploadErrorRecord {
  code: string;
  message: string;
  limit?: AttachmentUploadLimit;
}

const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === 'string' && value !== '');

export function readAssistantAttachmentUploadError(payload: unknown, status = 0): AssistantAttachmentUploadErrorRecord {
  const body = isRecord(payload) ? payload : {};
  const error = own(body, 'error');
  const inner = isRecord(error) ? error : {};
  const unnamed = status ? `http_${status}` : 'attachment_upload_network';
  const limit = readLimit(own(body, 'limit') ?? own(inner, 'limit'));
  return {
    code: cut(firstText(own(body, 'code'), own(inner, 'code')) ?? unnamed, 120),
    message: cut(firstText(own(body, 'message'), own(inner, 'message'), error) ?? '', 1_000),
    ...(limit && { limit }),
  };
}

export interface AttachmentUploadErrorFacts {
  status?: number;
  /** Whether the same file may well arrive when it is sent again. */
  retryable?: boolean;
  limit?: AttachmentUploadLimit | undefined;
}

export class AssistantAttachmentUploadError extends Error {
  override readonly name = 'AssistantAttachmentUploadError';
  readonly code: string;
  readonly status: number;
  readonly retryable: boolean;
  readonly limit?: AttachmentUploadLimit;

  constructor(
    code: string,
    message: string,
    { status = 0, retryable = false, limit }: AttachmentUploadErrorFacts = {},
  ) {
    super(message || code);
    this.code = code;
    this.status = status;
    this.retryable = retryable;
    if (limit) this.limit = limit;
  }
}

const NETWORK = 'attachment_upload_network';
const RETRYABLE_CODES: ReadonlySet<string> = new Set([
  NETWORK,
  'attachment_upload_cancelled',
  'attachment_file_changed',
  'assistant_attachment_upload_aborted',
  'assistant_attachment_upload_in_progress',
  'http_408',
  'http_429',
]); // assumed: those of Core that pass by themselves

export const isRetryableAttachmentUploadCode = (code: string): boolean =>
  RETRYABLE_CODES.has(code) || /^http_5\d\d$/.test(code);

export const uploadCancelled = () =>
  new AssistantAttachmentUploadError('attachment_upload_cancelled', 'The upload was cancelled.', { retryable: true });
export const uploadAborted = () =>
  new AssistantAttachmentUploadError('assistant_attachment_upload_aborted', 'The upload was interrupted.', {
    retryable: true,
  });
export const uploadUnreachable = (message = 'The upload could not reach the server.') =>
  new AssistantAttachmentUploadError(NETWORK, message, { retryable: true });
export const fileChanged = (message = 'The file changed while it was being read.') =>
  new AssistantAttachmentUploadError('attachment_file_changed', message, { retryable: true });
/** An answer that breaks the contract is never taken for success. */
export const notCanonical = (step: 'create' | 'part' | 'content') =>
  new AssistantAttachmentUploadError(
    'assistant_attachment_answer_invalid',
    `The server's answer is not valid (${step}).`,
  );

export function uploadFailure({ status, data }: { status: number; data: unknown }): AssistantAttachmentUploadError {
  const { code, message, limit } = readAssistantAttachmentUploadError(data, status);
  const retryable = isRetryableAttachmentUploadCode(code) || status >= 500;
  return new AssistantAttachmentUploadError(code, message, { status, retryable, limit });
}

/** What the transport threw because there was no answer. Everything else is the file's own trouble, or a wish to stop. */
export const hadNoAnswer = (error: unknown): boolean =>
  !(error instanceof AssistantAttachmentUploadError) || error.code === NETWORK;
