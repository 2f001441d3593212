import fs from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { isSameMark, markOf } from './fileMark.ts';

const HELD: ReadonlySet<unknown> = new Set(['EPERM', 'EACCES', 'EBUSY']);
const PAUSES_MS = [10, 30, 100, 300, 600];

/** What the system says where another program has the file, or where it is protected. */
export const isHeldElsewhere = (error: unknown): boolean => HELD.has((error as NodeJS.ErrnoException).code);

/**
 * Windows gives no other name to a file, and none to another in its place, while a program looks into it for viruses. Where
 * that program has written to the file in the place meanwhile, it stays: nobody has looked at what it says now.
 */
export async function renameFile(from: string, to: string, rename = fs.rename): Promise<void> {
  const before = await markOf(to);
  for (const ms of PAUSES_MS) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!isHeldElsewhere(error)) throw error;
      await pause(ms);
      if (!isSameMark(await markOf(to), before)) throw error;
    }
  }
  await rename(from, to);
}
