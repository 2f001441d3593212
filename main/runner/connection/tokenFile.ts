import { lstatSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { currentUid } from './socketSecurity.ts';

/** The Runner's token for this start. It makes a connection an observer and nothing more, but it is nobody else's. */
export function readRunnerTokenFile(dataDir: string): string | null {
  const path = join(dataDir, 'run', 'runner.token');
  try {
    const stats = lstatSync(path);
    const uid = currentUid();
    if (!stats.isFile() || (stats.mode & 0o077) !== 0 || (uid >= 0 && stats.uid !== uid)) return null;
    const token = readFileSync(path, 'utf8').trim();
    return /^[A-Za-z0-9_-]{16,256}$/.test(token) ? token : null;
  } catch {
    return null;
  }
}
