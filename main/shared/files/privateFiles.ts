import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { createPrivateFiles } from '../../../shared/files/privateFiles.ts';

export const privateFiles = createPrivateFiles({ fs, dirname, processId: process.pid, userId: process.getuid?.() });

const DRAFT = /\.\d+\.tmp$/;

/**
 * A process that was killed while it wrote leaves its draft, with all that was in the file. Its number says nothing: in a
 * container each start has the same. This process writes nothing meanwhile, since it writes in one go.
 */
export function sweepDrafts(folder: string): void {
  try {
    for (const name of fs.readdirSync(folder)) {
      if (DRAFT.test(name)) fs.rmSync(join(folder, name), { force: true });
    }
  } catch {
    // Without the folder there are none.
  }
}
