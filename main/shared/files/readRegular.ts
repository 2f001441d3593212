import { constants, type Stats } from 'node:fs';
import fs from 'node:fs/promises';

export type RegularFile =
  | { state: 'found'; bytes: Buffer; stats: Stats }
  | { state: 'missing' }
  /** `not_regular` (a link, too), `too_large`, or the code of the system. */
  | { state: 'refused'; code: string };

const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;

const refused = (error: NodeJS.ErrnoException): { state: 'missing' } | { state: 'refused'; code: string } =>
  error.code === 'ENOENT'
    ? { state: 'missing' }
    : { state: 'refused', code: error.code === 'ELOOP' ? 'not_regular' : (error.code ?? 'unknown') };

/** Opens a file for reading that is no link, pipe or device. Everything is asked of the open file, never of its path. */
export async function openRegular(
  path: string,
): Promise<{ state: 'found'; file: fs.FileHandle; stats: Stats } | Exclude<RegularFile, { state: 'found' }>> {
  try {
    // A pipe would wait for its other end.
    const file = await fs.open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    const stats = await file.stat();
    // Windows opens what a link leads to all the same.
    const isLink = O_NOFOLLOW === 0 && !(await fs.lstat(path).catch(() => null))?.isFile();
    if (stats.isFile() && !isLink) return { state: 'found', file, stats };
    await file.close();
    return { state: 'refused', code: 'not_regular' };
  } catch (error) {
    return refused(error as NodeJS.ErrnoException);
  }
}

/** The whole of a regular file of at most `max` bytes, also when it grows while it is read. */
export async function readRegular(path: string, max: number): Promise<RegularFile> {
  const opened = await openRegular(path);
  if (opened.state !== 'found') return opened;
  const { file, stats } = opened;
  const tooLarge = { state: 'refused', code: 'too_large' } as const;
  try {
    if (stats.size > max) return tooLarge;
    const pieces: Buffer[] = [];
    let length = 0;
    // Some files of the system tell no size, so the end decides and not the size.
    for (let size = Math.min(stats.size, max) + 1; ; size = 65_536) {
      const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(size), 0, size, null);
      if (bytesRead === 0) break;
      length += bytesRead;
      if (length > max) return tooLarge;
      pieces.push(buffer.subarray(0, bytesRead));
    }
    return { state: 'found', bytes: pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces), stats };
  } catch (error) {
    return refused(error as NodeJS.ErrnoException);
  } finally {
    await file.close().catch(() => {});
  }
}

/** Whether both are regular files that hold the same bytes. */
export async function sameContent(left: string, right: string): Promise<boolean> {
  const files = await Promise.all([openRegular(left), openRegular(right)]);
  const [a, b] = files;
  try {
    if (a.state !== 'found' || b.state !== 'found' || a.stats.size !== b.stats.size) return false;
    const size = 256 * 1024;
    const [ours, theirs] = [Buffer.alloc(size), Buffer.alloc(size)];
    for (let at = 0; ; ) {
      const reads = await Promise.all([a.file.read(ours, 0, size, at), b.file.read(theirs, 0, size, at)]);
      const [{ bytesRead }, other] = reads;
      if (bytesRead !== other.bytesRead || ours.compare(theirs, 0, bytesRead, 0, bytesRead) !== 0) return false;
      if (bytesRead === 0) return true;
      at += bytesRead;
    }
  } catch {
    return false;
  } finally {
    for (const one of files) if (one.state === 'found') await one.file.close().catch(() => {});
  }
}
