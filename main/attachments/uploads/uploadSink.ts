/** Takes the bytes of one file from the page, and hands them on no faster than Core takes them. */
import { AssistantAttachmentUploadError, fileChanged } from '../../../core-adapter/attachments/uploadErrors.ts';
import { pictureTypeOf } from '../../../shared/firstBytes.ts';

export const UPLOAD_CHUNK_BYTES = 262_144;
export const RENDERER_CHUNK_MAX = 1_048_576;
/** A page makes these itself. All other types are Core's to look at. */
const RENDERER_IMAGE_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/webp']);

export type ChunkAnswer = { ok: true } | { ok: false; stop: true };
const TAKEN: ChunkAnswer = { ok: true };
export const STOP: ChunkAnswer = { ok: false, stop: true };

export type UploadSink = ReturnType<typeof createUploadSink>;

export function createUploadSink({ size, mimeType }: { size: number; mimeType: string }) {
  const waiting: Uint8Array[] = [];
  let held = 0;
  let received = 0;
  let isWhole = false;
  let isClosed = false;
  let error: Error | null = null;
  let changed = Promise.withResolvers<void>();

  function tell() {
    changed.resolve();
    changed = Promise.withResolvers();
  }
  function stop() {
    isClosed = true;
    waiting.length = 0;
    held = 0;
    tell();
  }
  function fail(reason: Error) {
    if (isClosed) return;
    error = reason;
    stop();
  }
  function refuse(reason: Error): ChunkAnswer {
    fail(reason);
    return STOP;
  }

  return {
    size,
    stop,
    fail,
    /** Why it was closed before its end. */
    error: () => error,

    /** Answers once there is room for the next piece. Nobody else may use the bytes afterwards. */
    async push(bytes: unknown, final: boolean): Promise<ChunkAnswer> {
      if (isClosed || isWhole) return STOP;
      if (!(bytes instanceof Uint8Array) || bytes.byteLength > RENDERER_CHUNK_MAX) {
        const message = 'A chunk of the upload is invalid.';
        return refuse(new AssistantAttachmentUploadError('assistant_attachment_request_invalid', message));
      }
      if (received === 0 && RENDERER_IMAGE_TYPES.has(mimeType) && pictureTypeOf(bytes) !== mimeType) {
        const message = 'The content does not match its image type.';
        return refuse(new AssistantAttachmentUploadError('assistant_attachment_content_invalid', message));
      }
      received += bytes.byteLength;
      if (received > size || (final && received !== size)) return refuse(fileChanged());
      if (bytes.byteLength > 0) {
        waiting.push(bytes);
        held += bytes.byteLength;
      }
      isWhole = final;
      tell();
      if (final) return TAKEN;
      while (held >= UPLOAD_CHUNK_BYTES && !isClosed) await changed.promise;
      return isClosed ? STOP : TAKEN;
    },

    /** The next bytes, at most so many; null at the end of the file. */
    async take(max = Number.POSITIVE_INFINITY): Promise<Uint8Array | null> {
      for (;;) {
        if (error) throw error;
        const next = waiting.shift();
        if (next) {
          const taken = next.subarray(0, max);
          if (taken.byteLength < next.byteLength) waiting.unshift(next.subarray(max));
          held -= taken.byteLength;
          tell();
          return taken;
        }
        if (isWhole || isClosed) return null;
        await changed.promise;
      }
    },
  };
}
