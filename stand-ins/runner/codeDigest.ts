import { createHash } from 'node:crypto';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Of the source files that a Runner started now would load. */
export function codeDigest(): string {
  const files = globSync('**/*.{ts,json}', { cwd: import.meta.dirname })
    .filter(file => !/\.test\.ts$|(?:^|[\\/])testing[\\/]/.test(file))
    .sort();
  const digest = createHash('sha256');
  for (const file of files) digest.update(`${file}\0`).update(readFileSync(join(import.meta.dirname, file)));
  return digest.digest('hex');
}
