/** The archive of an update of the pages: a ustar archive under zstd, read here and by no tool of the system. */
import { createHash } from 'node:crypto';
import { createZstdDecompress } from 'node:zlib';
import { joinInTurns, type NextPiece, sha256InTurns, workInTurns } from '../shared/files/inTurns.ts';
import type { HotManifest } from './hotManifest.ts';
import { safeHotPath } from './pageFiles.ts';

/** File names and what is in them. */
export type HotFiles = ReadonlyMap<string, Uint8Array<ArrayBuffer>>;

export const MAX_HOT_EXPANDED_BYTES = 256 * 1024 * 1024;
const MAX_FILES = 4096;
const MAX_FILE_BYTES = 32 * 1024 * 1024;
const BLOCK = 512;
/** What comes out of the decompressor at once. */
const CHUNK = 256 * 1024;

const FOLDER = /^(?:assets|fonts|images)(?:\/[\w@-]+)*\/?$/;

/** Of a manifest or an archive. */
export const digest = (content: Uint8Array | string): string => createHash('sha256').update(content).digest('hex');

/** One digest for names, lengths and contents of all files. */
export async function hotTreeDigest(files: HotFiles, nextPiece: NextPiece = workInTurns()): Promise<string> {
  const tree = createHash('sha256');
  for (const name of [...files.keys()].sort()) {
    const content = files.get(name)!;
    tree.update(`${name}\0${content.length}\0${await sha256InTurns(content, nextPiece)}\n`);
    await nextPiece();
  }
  return tree.digest('hex');
}

/** The files lie in the bytes that were given: nothing is copied. */
export function readHotTar(bytes: Uint8Array): HotFiles {
  const archive = Buffer.from(bytes.buffer as ArrayBuffer, bytes.byteOffset, bytes.byteLength);
  const refuseUnless = (holds: boolean, code = 'invalid_tar') => {
    if (!holds) throw new Error(code);
  };
  refuseUnless(archive.length <= MAX_HOT_EXPANDED_BYTES && archive.length % BLOCK === 0);
  const files = new Map<string, Uint8Array<ArrayBuffer>>();
  let at = 0;
  for (;;) {
    refuseUnless(at + BLOCK <= archive.length);
    const header = archive.subarray(at, at + BLOCK);
    at += BLOCK;
    if (isZero(header)) break;
    refuseUnless(octal(header, 148, 156) === checksum(header));
    const prefix = text(header, 345, 500);
    const name = prefix ? `${prefix}/${text(header, 0, 100)}` : text(header, 0, 100);
    const size = octal(header, 124, 136);
    refuseUnless(at + size <= archive.length);
    const type = String.fromCharCode(header[156]!);
    if (type === '5') {
      refuseUnless(size === 0 && FOLDER.test(name), 'unsafe_tar_path');
      continue;
    }
    const isSafe =
      (type === '\0' || type === '0') &&
      safeHotPath(name) &&
      !files.has(name) &&
      files.size < MAX_FILES &&
      size <= MAX_FILE_BYTES;
    refuseUnless(isSafe, 'unsafe_tar_entry');
    files.set(name, archive.subarray(at, at + size));
    at += Math.ceil(size / BLOCK) * BLOCK;
  }
  refuseUnless(isZero(archive.subarray(at)) && files.has('index.html'));
  return files;
}

const ZERO = Buffer.alloc(64 * 1024);
function isZero(bytes: Buffer): boolean {
  for (let at = 0; at < bytes.length; at += ZERO.length) {
    const piece = bytes.subarray(at, at + ZERO.length);
    if (!piece.equals(ZERO.subarray(0, piece.length))) return false;
  }
  return true;
}

function text(header: Buffer, from: number, to: number): string {
  const field = header.subarray(from, to);
  const end = field.indexOf(0);
  return field.toString('utf8', 0, end < 0 ? field.length : end);
}

function octal(header: Buffer, from: number, to: number): number {
  const digits = text(header, from, to).trim();
  if (!/^[0-7]+$/.test(digits)) throw new Error('invalid_tar');
  return Number.parseInt(digits, 8);
}

/** Its own field counts as blanks. */
function checksum(header: Buffer): number {
  let sum = 0;
  for (let at = 0; at < BLOCK; at++) sum += at >= 148 && at < 156 ? 32 : header[at]!;
  return sum;
}

/** What the archive says that it holds; null where it says nothing. */
function expandedSize(archive: Buffer): number | null {
  const descriptor = archive[4] ?? 0;
  const isSingle = (descriptor & 0x20) !== 0;
  const at = 5 + (isSingle ? 0 : 1) + [0, 1, 2, 4][descriptor & 3]!;
  const length = [isSingle ? 1 : 0, 2, 4, 8][descriptor >> 6]!;
  if (length === 0 || archive.length < at + length) return null;
  if (length === 8) return Number(archive.readBigUInt64LE(at));
  return archive.readUIntLE(at, length) + (length === 2 ? 256 : 0);
}

/** Into one piece of memory if that can be: to free a second one would hold up the process. */
async function decompressed(archive: Uint8Array, nextPiece: NextPiece): Promise<Uint8Array> {
  const refuse = () => new RangeError('The archive holds more than is allowed.');
  const expected = expandedSize(Buffer.from(archive.buffer, archive.byteOffset, archive.byteLength));
  if (expected !== null && expected > MAX_HOT_EXPANDED_BYTES) throw refuse();
  const stream = createZstdDecompress({ chunkSize: Math.max(CHUNK, expected ?? 0) });
  stream.end(archive);
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of stream as AsyncIterable<Buffer>) {
    length += piece.length;
    // Leaving the loop ends the decompressor.
    if (length > MAX_HOT_EXPANDED_BYTES) throw refuse();
    pieces.push(piece);
    await nextPiece();
  }
  return pieces.length === 1 ? pieces[0]! : joinInTurns(pieces, nextPiece);
}

/** Nothing of the archive is opened before its size and digest are those that were signed. */
export async function verifyHotArchive(archive: Uint8Array, manifest: HotManifest): Promise<HotFiles> {
  const nextPiece = workInTurns();
  const isSigned = archive.length === manifest.size && (await sha256InTurns(archive, nextPiece)) === manifest.sha256;
  if (!isSigned) throw new Error('archive_digest_mismatch');
  const files = readHotTar(await decompressed(archive, nextPiece));
  await nextPiece();
  if ((await hotTreeDigest(files, nextPiece)) !== manifest.treeDigest) throw new Error('tree_digest_mismatch');
  return files;
}
