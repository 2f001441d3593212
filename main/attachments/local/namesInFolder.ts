/** Where a copy of the file manager leaves nothing but names: the files of these names in a folder. */
import { isAbsolute, join } from 'node:path';
import { type FolderEntry, folderEntries } from '../../shared/files/folderEntries.ts';
import { linesOf, PASTED_PATH_LIMITS } from './clipboardPaths.ts';

const LIMITS = { depth: 4, entries: 4_000 };
const isName = (name: string) => name.length <= 255 && !/[/\0]/.test(name) && name !== '.' && name !== '..';

/** In the order of the names. Nothing unless each of them belongs to exactly one file. */
export async function resolveNamesInRoot(text: string, root: string, limits = LIMITS): Promise<string[]> {
  const names = linesOf(text);
  const areNames = names.length > 0 && names.length <= PASTED_PATH_LIMITS.maxPaths && names.every(isName);
  if (!areNames || !isAbsolute(root)) return [];
  const found = new Map(names.map(name => [name, [] as string[]]));
  const queue = [{ folder: root, depth: 0 }];
  let seen = 0;
  for (const { folder, depth } of queue) {
    if (seen >= limits.entries) break;
    const entries = await folderEntries(folder).catch((): FolderEntry[] => []);
    seen += entries.length;
    for (const entry of entries) {
      if (entry.name.startsWith('.') || entry.name === 'node_modules') continue;
      const path = join(folder, entry.name);
      if (entry.isFile()) found.get(entry.name)?.push(path);
      else if (entry.isDirectory() && depth + 1 < limits.depth) queue.push({ folder: path, depth: depth + 1 });
    }
  }
  const files = [...found.values()];
  return files.every(paths => paths.length === 1) ? files.flat() : [];
}
