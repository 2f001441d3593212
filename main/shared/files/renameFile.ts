import fs from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { type FileMark, isSameMark, markOf } from './fileMark.ts';

const HELD: ReadonlySet<unknown> = new Set(['EPERM', 'EACCES', 'EBUSY']);
const PAUSES_MS = [10, 30, 100, 300, 600];

/** What the system says where another program has the file, or where it is protected. */
export const isHeldElsewhere = (error: unknown): boolean => HELD.has((error as NodeJS.ErrnoException).code);

/**
 * Windows gives no other name to a file, and none to another in its place, while a program looks into it for viruses. Where
 * that program has written to the file in the place meanwhile, it stays: nobody has looked at what it says now.
 *
 * `seen`: the file that was looked at, and no other may go. False when another stands there by now.
 */
export async function renameFile(
  from: string,
  to: string,
  rename = fs.rename,
  seen?: FileMark | null,
): Promise<boolean> {
  const before = await markOf(to);
  if (seen !== undefined && !isSameMark(before, seen)) return false;
  for (const ms of PAUSES_MS) {
    try {
      await rename(from, to);
      return true;
    } catch (error) {
      if (!isHeldElsewhere(error)) throw error;
      await pause(ms);
      if (!isSameMark(await markOf(to), before)) throw error;
    }
  }
  await rename(from, to);
  return true;
}
