/** Uploads the files of messages that do not go inside a request. Nothing here opens a file: the page pushes its bytes. */
import { preflightAssistantAttachment } from '../../../core-adapter/attachments/attachmentPreflight.ts';
import {
  assistantAttachmentUploadIdempotencyKey,
  runAssistantAttachmentUpload,
} from '../../../core-adapter/attachments/attachmentUpload.ts';
import { isStrictLocalDataHandling } from '../../../core-adapter/attachments/dataHandling.ts';
import {
  AssistantAttachmentUploadError,
  uploadCancelled,
  uploadUnreachable,
} from '../../../core-adapter/attachments/uploadErrors.ts';
import {
  type AttachmentUploadTransport,
  videoUploadContentRange,
} from '../../../core-adapter/attachments/videoUploadParts.ts';
import { DEVICE_LOCAL_ATTACHMENT_ERROR_CODES } from '../../../core-contracts/attachments/deviceLocal.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { cut } from '../../../shared/reading/values.ts';
import type {
  AttachmentUploadAsked,
  AttachmentUploadOutcome,
  AttachmentUploadProgress,
} from '../../../window-contract/requests/attachments.ts';
import type { AskBff, ConversationScopes } from '../../shared/core-requests/chatRequests.ts';
import {
  type BodyWriter,
  type createStreamedRequests,
  StreamedRequestError,
} from '../../shared/core-requests/streamedRequest.ts';
import type { AttachmentLimitsCache } from '../attachmentLimitsCache.ts';
import type { ConversationDataHandlings } from '../conversationDataHandling.ts';
import { createVideoPartReader, writeVideoPart, writeWholeFile } from './uploadBodies.ts';
import { type ChunkAnswer, createUploadSink, STOP, type UploadSink } from './uploadSink.ts';

export const SAFE_CODE = /^[A-Za-z0-9_.:@-]{1,160}$/;
const ANSWER_TIMEOUT_MS = 15_000;
const IDLE_MS = 60_000;
const MAX_PARALLEL = 3;
const PROGRESS_EVERY_MS = 100;

export interface AttachmentUploaderOptions {
  /** The empty text when nobody is signed in. */
  userToken(): string;
  limits: Pick<AttachmentLimitsCache, 'get'>;
  dataHandling: Pick<ConversationDataHandlings, 'of'>;
  askBff: AskBff;
  streamed: ReturnType<typeof createStreamedRequests>;
  scopes: ConversationScopes;
  /** Hears of each file that Core has taken. */
  stored?(file: { attachmentId: string; fileName: string; mimeType: string; byteLength: number }): void;
  clock?: Clock;
}

export type AttachmentUploader = ReturnType<typeof createDesktopAttachmentUploader>;

const refused = (
  code: string,
  message: string,
  facts?: ConstructorParameters<typeof AssistantAttachmentUploadError>[2],
) => new AssistantAttachmentUploadError(code, message, facts);

function outcomeOf(error: unknown): AttachmentUploadOutcome {
  const known = error instanceof AssistantAttachmentUploadError ? error : uploadUnreachable(messageOf(error));
  const { code, message, retryable, limit } = known;
  const safeCode = SAFE_CODE.test(code) ? code : 'attachment_upload_failed';
  return {
    success: false,
    error: { code: safeCode, message: cut(message, 300), retryable, ...(limit && { limit }) },
  };
}

export function createDesktopAttachmentUploader(options: AttachmentUploaderOptions) {
  const { userToken, limits, dataHandling, askBff, streamed, scopes, clock = systemClock } = options;
  const active = new Map<string, AbortController>();
  const sinks = new Map<string, UploadSink>();
  const queue: (() => void)[] = [];
  let running = 0;

  async function acquire(signal: AbortSignal) {
    if (running < MAX_PARALLEL) return void running++;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const cancel = () => {
      const at = queue.indexOf(resolve);
      if (at >= 0) queue.splice(at, 1);
      reject(signal.reason);
    };
    queue.push(resolve);
    signal.addEventListener('abort', cancel, { once: true });
    await promise;
    signal.removeEventListener('abort', cancel);
  }
  /** The slot goes to who has waited longest. */
  function release() {
    const next = queue.shift();
    if (next) next();
    else running--;
  }

  /** What Core takes this file for. */
  async function preflight({ fileName, mimeType, stream: { size } }: AttachmentUploadAsked) {
    const { limits: known } = await limits.get();
    if (!known.upload) {
      throw refused('attachment_upload_unavailable', 'This server accepts attachments only up to its inline bound.');
    }
    const found = preflightAssistantAttachment({ name: fileName, mimeType, size }, known);
    if (found.ok) return found;
    if (found.code === 'empty') throw refused('attachment_file_unreadable', 'The file is empty.');
    if (found.code === 'too_large') {
      const { sizeClass, maxBytes: maximum } = found;
      const limit = { scope: 'file', sizeClass, actual: size, maximum } as const;
      throw refused('assistant_attachment_too_large', 'The file is larger than the limit for its type.', { limit });
    }
    throw refused('assistant_attachment_type_unsupported', 'This file type is not supported.');
  }

  async function requireLeave(conversationId: string) {
    const facts = await dataHandling.of(conversationId).catch(error => {
      throw uploadUnreachable(messageOf(error));
    });
    if (!isStrictLocalDataHandling(facts)) return;
    throw refused(
      DEVICE_LOCAL_ATTACHMENT_ERROR_CODES.uploadRefusedStrictLocal,
      'The documents of this conversation stay on this computer.',
    );
  }

  function transportOf(
    file: AttachmentUploadAsked,
    { token, sink, signal }: { token: string; sink: UploadSink; signal: AbortSignal },
    progress: (sentBytes: number) => void,
  ): AttachmentUploadTransport {
    const { conversationId: scopeOf, stream } = file;
    let parts: ReturnType<typeof createVideoPartReader> | null = null;
    const asked = { token, scopeOf, signal, timeoutMs: ANSWER_TIMEOUT_MS };

    async function send(uploadId: string, headers: Record<string, string>, write: BodyWriter) {
      const path = attachmentRoutes.uploadContent.path({ uploadId });
      const all = { ...scopes.headersFor(scopeOf), 'Content-Type': 'application/octet-stream', ...headers };
      try {
        return await streamed(path, { token, headers: all, signal, idleMs: IDLE_MS }, write);
      } catch (error) {
        if (error instanceof AssistantAttachmentUploadError) throw error;
        const isSilent = error instanceof StreamedRequestError && error.code === 'silent';
        throw uploadUnreachable(isSilent ? 'The server did not answer in time.' : messageOf(error));
      }
    }

    return {
      async create(body, key) {
        const headers = { [IDEMPOTENCY_KEY_HEADER]: key };
        const answer = await askBff(attachmentRoutes.startUpload.path(), { ...asked, method: 'POST', body, headers });
        scopes.noteObjects(scopeOf, answer.data);
        return answer;
      },
      status: uploadId => askBff(attachmentRoutes.upload.path({ uploadId }), asked),
      async put({ uploadId }, part) {
        if (!part) {
          const length = { 'Content-Length': String(stream.size) };
          return send(uploadId, length, body => writeWholeFile(sink, body, progress));
        }
        parts ??= createVideoPartReader(sink);
        const bytes = await parts.bytes(part);
        const headers = { 'Content-Length': String(bytes.byteLength), 'Content-Range': videoUploadContentRange(part) };
        return send(uploadId, headers, body => writeVideoPart(part, bytes, body, progress));
      },
    };
  }

  async function runOne(
    file: AttachmentUploadAsked,
    line: { token: string; sink: UploadSink; signal: AbortSignal },
    progress: (sentBytes: number) => void,
  ): Promise<AttachmentUploadOutcome> {
    const { uploadKey, conversationId, fileName, stream } = file;
    const { mimeType, kind } = await preflight(file);
    await requireLeave(conversationId);
    line.signal.throwIfAborted();
    const result = await runAssistantAttachmentUpload({
      request: { conversationId, fileName, mimeType, kind, byteLength: stream.size },
      idempotencyKey: assistantAttachmentUploadIdempotencyKey(uploadKey, conversationId),
      transport: transportOf(file, line, progress),
      isCancelled: () => line.signal.aborted,
    });
    const { uploadId, deduplicated, attachmentRef, attachment } = result;
    options.stored?.(attachment);
    scopes.noteObjects(conversationId, { attachmentId: attachmentRef.attachmentId });
    return {
      success: true,
      uploadId,
      deduplicated,
      completedAt: clock.now(),
      attachmentRef,
      attachment: {
        ...attachmentRef,
        fileName: attachment.fileName,
        mimeType: attachment.mimeType,
        byteLength: attachment.byteLength,
      },
    };
  }

  /** Not every piece is worth an event. */
  function paced({ uploadKey, stream }: AttachmentUploadAsked, tell: (progress: AttachmentUploadProgress) => void) {
    let last = Number.NEGATIVE_INFINITY;
    return (sentBytes: number) => {
      const now = performance.now();
      if (sentBytes !== stream.size && now - last < PROGRESS_EVERY_MS) return;
      last = now;
      tell({ uploadKey, phase: 'uploading', sentBytes, totalBytes: stream.size });
    };
  }

  return {
    /** Answers when the upload has ended, and never throws. */
    async upload(
      file: AttachmentUploadAsked,
      onProgress: (progress: AttachmentUploadProgress) => void,
    ): Promise<AttachmentUploadOutcome> {
      const { uploadKey, mimeType, stream } = file;
      if (active.has(uploadKey)) {
        const facts = { retryable: true };
        const code = 'assistant_attachment_upload_in_progress';
        return outcomeOf(refused(code, 'This file is already uploading.', facts));
      }
      // At once: the first pieces are on their way already.
      const sink = createUploadSink({ size: stream.size, mimeType });
      sinks.set(uploadKey, sink);
      const controller = new AbortController();
      const { signal } = controller;
      signal.addEventListener('abort', () => sink.fail(signal.reason as Error));
      active.set(uploadKey, controller);
      try {
        const token = userToken().trim();
        if (token === '') throw refused('assistant_attachment_identity_required', 'Sign in to upload attachments.');
        await acquire(signal);
        try {
          return await runOne(file, { token, sink, signal }, paced(file, onProgress));
        } finally {
          release();
        }
      } catch (error) {
        // What closed the intake is the reason for what failed after it.
        return outcomeOf(error instanceof AssistantAttachmentUploadError ? error : (sink.error() ?? error));
      } finally {
        active.delete(uploadKey);
        sink.stop();
        if (sinks.get(uploadKey) === sink) sinks.delete(uploadKey);
      }
    },
    async pushChunk(uploadKey: string | null, bytes: Uint8Array | null, final: boolean): Promise<ChunkAnswer> {
      const sink = uploadKey === null ? undefined : sinks.get(uploadKey);
      return sink ? sink.push(bytes, final) : STOP;
    },
    /** False when nothing is uploaded under this key. */
    cancel(uploadKey: string | null): boolean {
      const controller = uploadKey === null ? undefined : active.get(uploadKey);
      controller?.abort(uploadCancelled());
      return controller !== undefined;
    },
    cancelAll(): void {
      for (const controller of active.values()) controller.abort(uploadCancelled());
    },
    get activeCount(): number {
      return active.size;
    },
  };
}
