/** The bytes of sound and films while they are played. Nothing reads ahead: each piece is read when the player takes it. */
import type { FileHandle } from 'node:fs/promises';
import { BoundedMap } from '../../shared/boundedMap.ts';
import { openRegular } from '../shared/files/readRegular.ts';

export interface MediaBody {
  readonly size: number;
  /** Fewer bytes at the end, and none once it was let go. */
  readAt(offset: number, length: number): Promise<Uint8Array>;
  /** Both ends are included. */
  stream(start: number, end: number): ReadableStream<Uint8Array>;
  /** Safe to call twice. */
  dispose(): void;
}

const NOTHING = new Uint8Array(0);
const PIECE = 256 * 1024;

const piecesOf = (readAt: MediaBody['readAt'], start: number, end: number, most = PIECE) => {
  let at = start;
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const bytes = at > end ? NOTHING : await readAt(at, Math.min(most, end - at + 1));
        at += bytes.length;
        if (bytes.length === 0) controller.close();
        else controller.enqueue(bytes);
      },
    },
    { highWaterMark: 0 },
  );
};

/** How much there is of what was asked for. */
const within = (offset: number, length: number, size: number) =>
  offset < 0 || length <= 0 ? 0 : Math.max(0, Math.min(length, size - offset));

export class MemoryMediaBody implements MediaBody {
  #bytes: Uint8Array;
  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }
  get size() {
    return this.#bytes.length;
  }
  readAt = async (offset: number, length: number) =>
    this.#bytes.slice(offset, offset + within(offset, length, this.size));
  stream = (start: number, end: number) => piecesOf(this.readAt, start, end);
  dispose() {
    this.#bytes = NOTHING;
  }
}

/** Reads from the open file, whatever becomes of its name. */
export class FileMediaBody implements MediaBody {
  readonly size: number;
  #file: FileHandle | null;
  constructor(file: FileHandle, size: number) {
    this.#file = file;
    this.size = size;
  }
  readAt = async (offset: number, length: number) => {
    const wanted = within(offset, length, this.size);
    if (!this.#file || wanted === 0) return NOTHING;
    const { bytesRead, buffer } = await this.#file.read(Buffer.allocUnsafeSlow(wanted), 0, wanted, offset);
    return buffer.subarray(0, bytesRead);
  };
  stream = (start: number, end: number) => piecesOf(this.readAt, start, end);
  dispose() {
    // Reads that are under way end before it closes.
    this.#file?.close().catch(() => {});
    this.#file = null;
  }
}

export type OpenedBody = { ok: true; body: MediaBody } | { ok: false; code: string };

export async function openFileMediaBody(path: string, maxBytes: number): Promise<OpenedBody> {
  const opened = await openRegular(path);
  if (opened.state !== 'found') return { ok: false, code: 'media_source_failed' };
  const { file, stats } = opened;
  if (stats.size > 0 && stats.size <= maxBytes) return { ok: true, body: new FileMediaBody(file, stats.size) };
  await file.close().catch(() => {});
  return { ok: false, code: stats.size > 0 ? 'media_too_large' : 'media_empty' };
}

/** So much is asked of Core at once: a player that pauses then holds no connection. */
const CORE_PIECE = 512 * 1024;
const READ_CHUNK = 64 * 1024;
const READ_CHUNKS_KEPT = 16;

/** Each range comes from Core when it is asked for. Nothing is written to the disk. */
export class CoreRangeMediaBody implements MediaBody {
  readonly size: number;
  /** Throws when Core answers anything but just these bytes. */
  readonly #fetch: (start: number, end: number) => Promise<Uint8Array>;
  /** Headers are read in small steps. */
  readonly #chunks = new BoundedMap<number, Promise<Uint8Array>>(READ_CHUNKS_KEPT);
  #isDisposed = false;

  constructor(size: number, fetch: (start: number, end: number) => Promise<Uint8Array>) {
    this.size = size;
    this.#fetch = fetch;
  }

  #chunk(at: number): Promise<Uint8Array> {
    const known = this.#chunks.get(at);
    if (known) return known;
    const read = this.#fetch(at, Math.min(at + READ_CHUNK, this.size) - 1);
    this.#chunks.set(at, read);
    read.catch(() => this.#chunks.delete(at));
    return read;
  }

  readAt = async (offset: number, length: number) => {
    const end = offset + within(offset, length, this.size);
    const pieces: Uint8Array[] = [];
    for (let at = offset; at < end && !this.#isDisposed; ) {
      const from = at - (at % READ_CHUNK);
      const piece = (await this.#chunk(from)).subarray(at - from, end - from);
      pieces.push(piece);
      at += piece.length;
    }
    return this.#isDisposed ? NOTHING : Buffer.concat(pieces);
  };

  stream(start: number, end: number) {
    const read = async (at: number, length: number) => {
      const bytes = this.#isDisposed ? NOTHING : await this.#fetch(at, at + length - 1);
      return this.#isDisposed ? NOTHING : bytes;
    };
    return piecesOf(read, start, end, CORE_PIECE);
  }

  dispose() {
    this.#isDisposed = true;
    this.#chunks.clear();
  }
}
