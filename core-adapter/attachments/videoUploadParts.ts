/** A video goes to Core in parts, each from where Core's bytes end. */
import { GATEWAY_PROXY_FAILED, UPLOAD_RANGE_MISMATCH } from '../../core-contracts/attachments/uploads.ts';
import { VIDEO_ATTACHMENT_LIMITS } from '../../core-contracts/attachments/video.ts';
import {
  type AssistantAttachmentUploadFacts,
  type AssistantAttachmentUploadResult,
  completedFromStatus,
  completedResult,
  readAssistantAttachmentUploadAnswer,
  readAssistantAttachmentUploadPartAnswer,
  readAssistantAttachmentUploadStatus,
} from './uploadAnswers.ts';
import {
  AssistantAttachmentUploadError,
  hadNoAnswer,
  isRetryableAttachmentUploadCode,
  notCanonical,
  readAssistantAttachmentUploadError,
  uploadAborted,
  uploadCancelled,
  uploadFailure,
} from './uploadErrors.ts';

/** `end` is the last byte. */
export interface VideoUploadPart {
  start: number;
  end: number;
  total: number;
}

export interface UploadStepAnswer {
  status: number;
  data: unknown;
}

/** Each throws an `AssistantAttachmentUploadError` where the file or the person ends it, anything else without an answer. */
export interface AttachmentUploadTransport {
  create(body: AttachmentUploadRequest, idempotencyKey: string): Promise<UploadStepAnswer>;
  /** Sends the whole file, or one part of a video. */
  put(upload: AssistantAttachmentUploadFacts, part?: VideoUploadPart): Promise<UploadStepAnswer>;
  status(uploadId: string): Promise<UploadStepAnswer>;
}

export interface AttachmentUploadRequest {
  conversationId: string;
  fileName: string;
  mimeType: string;
  kind: string;
  byteLength: number;
}

export interface AttachmentUploadInput {
  request: AttachmentUploadRequest;
  idempotencyKey: string;
  transport: AttachmentUploadTransport;
  isCancelled?(): boolean;
}

/** Null when Core has all of them. */
export function nextVideoUploadPart(
  receivedBytes: number,
  total: number,
  partBytes: number = VIDEO_ATTACHMENT_LIMITS.partBytes,
): VideoUploadPart | null {
  if (!Number.isSafeInteger(receivedBytes) || !Number.isSafeInteger(total)) return null;
  if (receivedBytes < 0 || receivedBytes >= total || partBytes < 1) return null;
  return { start: receivedBytes, end: Math.min(total, receivedBytes + partBytes) - 1, total };
}

export const videoUploadContentRange = ({ start, end, total }: VideoUploadPart): string =>
  `bytes ${start}-${end}/${total}`;

export function parseVideoUploadContentRange(value: string): VideoUploadPart | null {
  const [, ...figures] = /^bytes (\d{1,10})-(\d{1,10})\/(\d{1,10})$/.exec(value.trim()) ?? [];
  if (figures.length === 0) return null;
  const [start, end, total] = figures.map(Number) as [number, number, number];
  return start <= end && end < total && total <= VIDEO_ATTACHMENT_LIMITS.ceilingBytes ? { start, end, total } : null;
}

/** The line between the BFF and Core broke: nobody knows what Core made of it. */
export const isUnanswered = ({ status, data }: UploadStepAnswer): boolean =>
  status === 502 && readAssistantAttachmentUploadError(data, status).code === GATEWAY_PROXY_FAILED;

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

/** How an upload stands that gave no answer. Null when Core does not say. */
export async function uploadStatus(
  { transport }: AttachmentUploadInput,
  uploadId: string,
): Promise<AssistantAttachmentUploadFacts | null> {
  const answer = await transport.status(uploadId).catch(() => null);
  return answer?.status === 200 ? readAssistantAttachmentUploadStatus(answer.data) : null;
}

/** Throws for an upload that will not go on. */
export function requireUnended({ state, failureCode }: AssistantAttachmentUploadFacts): void {
  if (state === 'expired') {
    throw new AssistantAttachmentUploadError('assistant_attachment_upload_expired', 'The upload expired.', {
      status: 410,
    });
  }
  if (state !== 'failed') return;
  if (!failureCode) throw uploadAborted();
  throw new AssistantAttachmentUploadError(failureCode, '', {
    retryable: isRetryableAttachmentUploadCode(failureCode),
  });
}

/** One broken line is overcome by itself. Whoever tries again goes on from where Core's bytes end. */
export async function runVideoUploadParts(
  first: AssistantAttachmentUploadFacts,
  input: AttachmentUploadInput,
): Promise<AssistantAttachmentUploadResult> {
  const { transport, isCancelled = () => false } = input;
  const { conversationId } = input.request;
  let upload = first;
  let mayResume = true;

  async function resume(): Promise<AssistantAttachmentUploadResult | null> {
    if (!mayResume) throw uploadAborted();
    mayResume = false;
    const now = await uploadStatus(input, upload.uploadId);
    if (isCancelled()) throw uploadCancelled();
    if (now?.uploadId !== upload.uploadId) throw uploadAborted();
    const result = completedFromStatus(now);
    if (result) return result;
    requireUnended(now);
    if (now.receivedBytes === undefined) throw uploadAborted();
    upload = now;
    return null;
  }

  async function put(part: VideoUploadPart): Promise<UploadStepAnswer | null> {
    try {
      const answer = await transport.put(upload, part);
      return isUnanswered(answer) ? null : answer;
    } catch (error) {
      if (!hadNoAnswer(error)) throw error;
      if (isCancelled()) throw uploadCancelled();
      return null;
    }
  }

  for (;;) {
    if (isCancelled()) throw uploadCancelled();
    const part = nextVideoUploadPart(upload.receivedBytes ?? 0, upload.byteLength, upload.partBytes);
    const answer = part && (await put(part));
    if (answer?.status === 202) {
      const { uploadId } = upload;
      const next = readAssistantAttachmentUploadPartAnswer(answer.data, { conversationId, uploadId });
      if (next?.receivedBytes !== part!.end + 1) throw notCanonical('part');
      upload = next;
      continue;
    }
    if (answer && isSuccess(answer.status)) {
      const read = readAssistantAttachmentUploadAnswer(answer.data, { conversationId });
      const result = read && completedResult(read);
      if (!result) throw notCanonical('content');
      return result;
    }
    if (answer) {
      const failure = uploadFailure(answer);
      if (failure.code !== UPLOAD_RANGE_MISMATCH) throw failure;
    }
    const result = await resume();
    if (result) return result;
  }
}
