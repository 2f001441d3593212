/** Videos that this computer has just sent to Core. */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import type { Subject } from '../runner.ts';

export const mediaMethods: Subject = () => ({
  async 'media.attachmentProbe'({ path, contentHash }) {
    const hash = createHash('sha256');
    await pipeline(createReadStream(String(path)), hash);
    if (hash.digest('hex') !== contentHash) return { ok: true, stored: false, reason: 'hash_mismatch' };
    // The local Core looks into them by itself.
    return { ok: true, stored: false, reason: 'already_probed', state: 'probed' };
  },
});
