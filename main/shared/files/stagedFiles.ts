/**
 * Files come into being whole: written beside their place under a name of their own, and only then given their name.
 * A process that ends in between leaves the old state and at most a `.partial` file.
 */
import { createHash, randomBytes } from 'node:crypto';
import { constants } from 'node:fs';
import fs from 'node:fs/promises';
import { inParallel } from '../../../shared/inParallel.ts';
import { type FileMark, markOf } from './fileMark.ts';
import type { HeldFolder } from './heldFolder.ts';
import { openRegular } from './readRegular.ts';
import { renameFile } from './renameFile.ts';

export interface StagedFile {
  name: string;
  /** Of what is on the disk. */
  sha256: string;
  byteLength: number;
}

export interface StageOptions {
  mode?: number;
  /** A name of the caller's own form; it must be free. */
  name?: string;
  /** False for one of very many: who writes them calls `flush` before anything relies on them. */
  flushed?: boolean;
}

export const partialName = () => `.veskbrell-${randomBytes(8).toString('hex')}.partial`;

const PIECE = 1024 * 1024;

/** Writes the file beside its later place, flushes it and reads it back. On any failure nothing of it stays. */
export async function stage(
  folder: HeldFolder,
  content: Uint8Array | AsyncIterable<Uint8Array>,
  { mode = 0o644, name = partialName(), flushed = true }: StageOptions = {},
): Promise<StagedFile> {
  const { O_RDWR, O_CREAT, O_EXCL, O_NOFOLLOW = 0 } = constants;
  const path = await folder.at(name);
  const file = await fs.open(path, O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW, mode);
  try {
    const written = createHash('sha256');
    let byteLength = 0;
    for await (const piece of content instanceof Uint8Array ? [content] : content) {
      await writeWhole(file, piece);
      written.update(piece);
      byteLength += piece.byteLength;
    }
    // The mode that it was made with lost what the process's mask forbids.
    await file.chmod(mode);
    const sha256 = written.digest('hex');
    if (!flushed) return { name, sha256, byteLength };
    await file.sync();
    const read = createHash('sha256');
    const buffer = Buffer.alloc(Math.min(PIECE, byteLength + 1));
    for (let at = 0; ; ) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, at);
      if (bytesRead === 0) break;
      read.update(buffer.subarray(0, bytesRead));
      at += bytesRead;
    }
    if (sha256 !== read.digest('hex')) throw new Error('The written file differs from what was written.');
    return { name, sha256, byteLength };
  } catch (error) {
    await fs.rm(path, { force: true }).catch(() => {});
    throw error;
  } finally {
    await file.close().catch(() => {});
  }
}

async function writeWhole(file: fs.FileHandle, bytes: Uint8Array) {
  for (let at = 0; at < bytes.byteLength; ) {
    at += (await file.write(bytes, at, bytes.byteLength - at)).bytesWritten;
  }
}

const NO_HARD_LINKS: ReadonlySet<unknown> = new Set([
  ...['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EXDEV', 'EMLINK'],
  // Windows says so of FAT and exFAT, as most sticks are.
  'EISDIR',
]);

/**
 * Gives a staged file the first of these names that is free, and answers it; null when none was, with the staged file
 * still there. Never over anything that exists, not even over a link to nothing.
 */
export async function claim(
  folder: HeldFolder,
  staged: Pick<StagedFile, 'name'>,
  names: Iterable<string>,
  { flushed = true }: Pick<StageOptions, 'flushed'> = {},
): Promise<string | null> {
  const from = await folder.at(staged.name);
  for (const name of names) {
    const to = await folder.at(name);
    if (!(await take(from, to))) continue;
    await fs.rm(from, { force: true }).catch(() => {});
    if (flushed) await folder.sync();
    return name;
  }
  return null;
}

async function take(from: string, to: string): Promise<boolean> {
  const ifTaken = (error: NodeJS.ErrnoException): false => {
    if (error.code === 'EEXIST') return false;
    throw error;
  };
  try {
    await fs.link(from, to);
    return true;
  } catch (error) {
    if (!NO_HARD_LINKS.has((error as NodeJS.ErrnoException).code)) return ifTaken(error as NodeJS.ErrnoException);
  }
  // A copy could be cut off in the middle. So the name is taken by an empty file, which the whole one then replaces.
  const { O_WRONLY, O_CREAT, O_EXCL } = constants;
  const place = await fs.open(to, O_WRONLY | O_CREAT | O_EXCL, 0o600).catch(ifTaken);
  if (!place) return false;
  await place.close();
  try {
    await renameFile(from, to);
    return true;
  } catch (error) {
    // What somebody has written into it meanwhile is theirs.
    if ((await markOf(to))?.size === 0n) await fs.rm(to, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Puts a staged file in the place of another, or of none, in one step. A link there is replaced, not followed. With `seen`
 * only that file is replaced: false when somebody has saved another one there since, with the staged file still there.
 */
export async function replaceFile(
  folder: HeldFolder,
  staged: Pick<StagedFile, 'name'>,
  name: string,
  seen?: FileMark | null,
): Promise<boolean> {
  const isDone = await renameFile(await folder.at(staged.name), await folder.at(name), fs.rename, seen);
  if (isDone) await folder.sync();
  return isDone;
}

/** Makes many files outlive a power cut. Asked for side by side, the disk does it in a fraction of the time. */
export const flushFiles = (paths: readonly string[]): Promise<void> =>
  inParallel(paths, 32, async path => {
    const opened = await openRegular(path);
    // The person may have moved it by now.
    if (opened.state !== 'found') return;
    const { file } = opened;
    try {
      await file.sync();
    } catch (error) {
      // Not every system does this for a file that was opened to be read.
      if ((error as NodeJS.ErrnoException).code !== 'EPERM') throw error;
    } finally {
      await file.close();
    }
  });

/** Removes what was staged and is not wanted any more. */
export async function discardStaged(folder: HeldFolder, staged: Pick<StagedFile, 'name'>): Promise<void> {
  await fs.rm(await folder.at(staged.name), { force: true }).catch(() => {});
}
