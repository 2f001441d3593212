import { chmodSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { hex } from './proofs.ts';

/** Puts the file there in one step: where the disk is full, what was there stays whole. It keeps its mode. */
export function writeWhole(place: string, content: Uint8Array | string, { mode = 0o666 } = {}): void {
  const draft = join(dirname(place), `.${hex(8)}.tmp`);
  const there = statSync(place, { throwIfNoEntry: false });
  try {
    writeFileSync(draft, content, { flag: 'wx', mode });
    if (there) chmodSync(draft, there.mode);
    renameSync(draft, place);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}
