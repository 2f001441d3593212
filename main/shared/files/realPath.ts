import { realpathSync } from 'node:fs';

/**
 * Where a path leads, spelled as it is on the disk; null where that cannot be told. The one way to ask for it, beside that of
 * `node:fs/promises`, which gives the same: `realpathSync` itself gives another path for a mapped drive of Windows.
 */
export function realPathOf(path: string): string | null {
  try {
    return realpathSync.native(path);
  } catch {
    return null;
  }
}
