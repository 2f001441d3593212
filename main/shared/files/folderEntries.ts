import type { Dirent } from 'node:fs';
import fs from 'node:fs/promises';
import { join } from 'node:path';

export type FolderEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory' | 'isSymbolicLink'>;

/**
 * What lies in a folder. Windows calls each file a link that a cloud drive has not brought here yet, and each such folder:
 * taken for one, it would look deleted. Only `lstat` tells them from real links. What it can't tell counts as a file, so that
 * who reads it sees what is in the way.
 */
export async function folderEntries(path: string): Promise<FolderEntry[]> {
  const entries = await fs.readdir(path, { withFileTypes: true });
  return Promise.all(
    entries.map(async (entry): Promise<FolderEntry> => {
      if (!entry.isSymbolicLink()) return entry;
      const { name } = entry;
      const stats = await fs.lstat(join(path, name)).catch(() => null);
      if (stats) return Object.assign(stats, { name });
      return { name, isFile: () => true, isDirectory: () => false, isSymbolicLink: () => false };
    }),
  );
}
