/** What lies in the folder of a project, three levels deep: nothing of it goes along, since its runs work there. */
import fs from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectTreeEntry } from '../../../window-contract/requests/attachments.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { IGNORED_FOLDERS } from '../../projects/folder-import/ignoredNames.ts';
import { type FolderEntry, folderEntries } from '../../shared/files/folderEntries.ts';
import { type FolderPackDeps, openFolder } from './folderAttachmentPack.ts';

const ENTRIES_AT_ONCE = 160;
/** The levels below an entry of the first one that are looked into. */
const LEVELS_BELOW = 2;
const DEPTH_MAX = 3;
/** Of the whole tree: folders beyond it are shown, and not looked into. */
const ENTRIES_MAX = 4_000;

const byKind = (a: FolderEntry, b: FolderEntry) =>
  Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name);

/** Throws when the first folder can't be read; one below it is empty then. */
export async function buildProjectFileTree(
  rootPath: string,
  baseRelativePath = '',
  depth = 0,
  counted = { entries: 0 },
): Promise<ProjectTreeEntry[]> {
  if (depth > DEPTH_MAX) return [];
  const found = await folderEntries(join(rootPath, baseRelativePath));
  const shown = found
    .filter(({ name }) => !name.startsWith('.DS_Store'))
    .sort(byKind)
    .slice(0, ENTRIES_AT_ONCE);
  counted.entries += shown.length;
  const tree: ProjectTreeEntry[] = [];
  for (const entry of shown) {
    const { name } = entry;
    const relativePath = join(baseRelativePath, name);
    const stats = await fs.lstat(join(rootPath, relativePath)).catch(() => null);
    const isFolder = entry.isDirectory();
    const isSkipped = isFolder && IGNORED_FOLDERS.has(name);
    const isLookedInto = isFolder && !isSkipped && depth < LEVELS_BELOW && counted.entries < ENTRIES_MAX;
    tree.push({
      name,
      relativePath,
      type: isFolder ? 'directory' : 'file',
      ...(stats && { size: stats.size, modified: stats.mtimeMs }),
      ...(isSkipped && { skipped: true }),
      ...(isLookedInto && {
        children: await buildProjectFileTree(rootPath, relativePath, depth + 1, counted).catch(() => []),
      }),
    });
  }
  return tree;
}

export async function readProjectFileTree(
  folder: string,
  deps: FolderPackDeps,
): Promise<{ success: true; entries: ProjectTreeEntry[] } | Refusal> {
  const opened = openFolder(folder, deps);
  if ('success' in opened) return opened;
  try {
    return { success: true, entries: await buildProjectFileTree(opened.root) };
  } catch {
    return { success: false, error: 'folder_unreadable', code: 'folder_unreadable' };
  }
}
