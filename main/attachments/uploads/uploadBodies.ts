/** What a request to Core carries of a file: the whole of it as it comes, or one part of a video. */
import type { Writable } from 'node:stream';
import { fileChanged, uploadAborted } from '../../../core-adapter/attachments/uploadErrors.ts';
import type { VideoUploadPart } from '../../../core-adapter/attachments/videoUploadParts.ts';
import { UPLOAD_CHUNK_BYTES, type UploadSink } from './uploadSink.ts';

/** Waits while the connection has more than it can take. */
function write(body: Writable, bytes: Uint8Array): Promise<void> {
  return new Promise((resolve, reject) => {
    const closed = () => reject(new Error('Nothing more of the body is wanted.'));
    if (body.destroyed) return closed();
    if (body.write(bytes)) return resolve();
    const drained = () => {
      body.off('close', closed);
      resolve();
    };
    body.once('drain', drained);
    body.once('close', closed);
  });
}

/** The last piece goes out only once the file is whole, so Core never takes half a file for a whole one. */
export async function writeWholeFile(
  sink: UploadSink,
  body: Writable,
  progress: (sentBytes: number) => void,
): Promise<void> {
  let sent = 0;
  let last: Uint8Array | null = null;
  async function pass(piece: Uint8Array) {
    await write(body, piece);
    sent += piece.byteLength;
    progress(sent);
  }
  for (let next = await sink.take(); next; next = await sink.take()) {
    if (sent + (last?.byteLength ?? 0) + next.byteLength > sink.size) {
      throw fileChanged('The file grew while it was being read.');
    }
    if (last) await pass(last);
    last = next;
  }
  if (sent + (last?.byteLength ?? 0) !== sink.size) throw fileChanged();
  if (last) await pass(last);
}

export async function writeVideoPart(
  { start }: VideoUploadPart,
  bytes: Uint8Array,
  body: Writable,
  progress: (sentBytes: number) => void,
): Promise<void> {
  for (let at = 0; at < bytes.byteLength; at += UPLOAD_CHUNK_BYTES) {
    const piece = bytes.subarray(at, at + UPLOAD_CHUNK_BYTES);
    await write(body, piece);
    progress(start + at + piece.byteLength);
  }
}

/**
 * Takes the parts of a video off the stream that its page sends. The last part stays here until the next one is asked
 * for: without an answer it is sent again.
 */
export function createVideoPartReader(sink: UploadSink) {
  let consumed = 0;
  let held: { start: number; length: number } | null = null;
  /** Used again for each part, so that a long video needs the memory of one. */
  let room = new Uint8Array(0);

  async function take(length: number, into: Uint8Array | null) {
    for (let at = 0; at < length; ) {
      const piece = await sink.take(length - at);
      if (!piece) throw sink.error() ?? fileChanged();
      into?.set(piece, at);
      at += piece.byteLength;
      // Its memory is free at once: hundreds of pieces would wait for the collector otherwise.
      if (piece.byteLength === piece.buffer.byteLength) (piece.buffer as ArrayBuffer).transfer(0);
    }
    consumed += length;
  }

  return {
    get consumed(): number {
      return consumed;
    },
    async bytes({ start, end }: VideoUploadPart): Promise<Uint8Array> {
      const length = end - start + 1;
      if (held?.start === start && held.length === length) return room.subarray(0, length);
      // Only the page has these, and it sends the file from its first byte when somebody tries again.
      if (start < consumed) throw uploadAborted();
      held = null;
      await take(start - consumed, null);
      if (room.byteLength < length) room = new Uint8Array(length);
      await take(length, room);
      held = { start, length };
      return room.subarray(0, length);
    },
  };
}
