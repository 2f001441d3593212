import fs from 'node:fs/promises';

/** A file as it was at one moment. */
export interface FileMark {
  ino: bigint;
  size: bigint;
  mtimeNs: bigint;
  mode: number;
}

export async function markOf(path: string): Promise<FileMark | null> {
  const stats = await fs.lstat(path, { bigint: true }).catch(() => null);
  if (!stats?.isFile()) return null;
  const { ino, size, mtimeNs, mode } = stats;
  return { ino, size, mtimeNs, mode: Number(mode) & 0o666 };
}

/** Whether nobody has written to it since; also where there was no file, and is none. */
export const isSameMark = (left: FileMark | null, right: FileMark | null): boolean =>
  left?.ino === right?.ino && left?.size === right?.size && left?.mtimeNs === right?.mtimeNs;
