/** What of a folder can go along with a message: a bounded list of its files, and the content of those that were picked. */
import fs from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import type {
  FolderFilesAnswer,
  FolderFilesAsked,
  FolderManifest,
  FolderSkipReason,
} from '../../../window-contract/requests/attachments.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import type { FolderEntry } from '../../shared/files/folderEntries.ts';
import { holdFolder } from '../../shared/files/heldFolder.ts';
import { readWithin } from '../../shared/files/readWithin.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import { mimeTypeFromPath } from '../fileMimeTypes.ts';

const MB = 1024 * 1024;
export const FOLDER_PACK_LIMITS = Object.freeze({ maxDepth: 6, maxListed: 600, maxFiles: 20, maxTotalBytes: 20 * MB });
const SKIPPED_FOLDERS: ReadonlySet<string> = new Set([
  ...['node_modules', '__pycache__', 'venv', 'Pods', 'DerivedData', 'bower_components'],
]);

export interface FolderPackDeps {
  isGranted(folder: string): boolean;
  /** Worked out anew for each folder that is looked through. */
  pathPolicy(): (path: string) => string | null;
}

const refused = (code: string): Refusal => ({ success: false, error: code, code });

export function openFolder(folder: string, { isGranted, pathPolicy }: FolderPackDeps) {
  if (!isAbsolute(folder) || folder.includes('\0')) return refused('folder_path_invalid');
  if (!isGranted(folder)) return refused('folder_not_granted');
  const root = realPathOf(folder);
  if (root === null) return refused('folder_unreadable');
  const reasonOf = pathPolicy();
  if (reasonOf(folder) !== null || reasonOf(root) !== null) return refused('folder_not_granted');
  return { root, reasonOf };
}

/** By name, files before folders, so that a walk meets what lies near first. */
function sorted(entries: FolderEntry[]): FolderEntry[] {
  const byName = entries.toSorted((a, b) => a.name.localeCompare(b.name));
  return [...byName.filter(entry => !entry.isDirectory()), ...byName.filter(entry => entry.isDirectory())];
}

function skipReason(entry: FolderEntry, depth: number, isSensitive: () => boolean): FolderSkipReason | null {
  if (entry.name.startsWith('.')) return 'hidden';
  if (entry.isSymbolicLink()) return 'symlink';
  if (isSensitive()) return 'sensitive';
  if (!entry.isDirectory()) return entry.isFile() ? null : 'not_regular';
  if (SKIPPED_FOLDERS.has(entry.name)) return 'dependency_folder';
  return depth + 1 >= FOLDER_PACK_LIMITS.maxDepth ? 'too_deep' : null;
}

/** Null where it can't be listed, also because a link has taken its place. */
async function entriesOf(root: string, relative: string): Promise<FolderEntry[] | null> {
  const folder = await holdFolder(root, relative === '' ? [] : relative.split('/')).catch(() => null);
  if (!folder) return null;
  try {
    return await folder.entries().catch(() => null);
  } finally {
    await folder.close();
  }
}

export async function listFolderForPack(folder: string, deps: FolderPackDeps): Promise<FolderManifest | Refusal> {
  const opened = openFolder(folder, deps);
  if ('success' in opened) return opened;
  const { root, reasonOf } = opened;
  const manifest: FolderManifest = {
    success: true,
    folderName: basename(root) || root,
    entries: [],
    skipped: [],
    truncated: false,
  };
  const { entries, skipped } = manifest;
  const queue = [{ relative: '', depth: 0 }];
  for (const { relative, depth } of queue) {
    const inside = await entriesOf(root, relative);
    if (!inside) {
      if (relative === '') return refused('folder_unreadable');
      skipped.push({ relativePath: relative, reason: 'unreadable' });
      continue;
    }
    for (const entry of sorted(inside)) {
      if (entries.length + skipped.length >= FOLDER_PACK_LIMITS.maxListed) return { ...manifest, truncated: true };
      if (entry.name === '.DS_Store') continue;
      const relativePath = relative === '' ? entry.name : `${relative}/${entry.name}`;
      const path = join(root, relativePath);
      const reason = skipReason(entry, depth, () => reasonOf(path) !== null);
      if (reason) skipped.push({ relativePath, reason });
      else if (entry.isDirectory()) queue.push({ relative: relativePath, depth: depth + 1 });
      else {
        const stats = await fs.lstat(path).catch(() => null);
        if (stats) entries.push({ relativePath, size: stats.size, mimeType: mimeTypeFromPath(path) });
        else skipped.push({ relativePath, reason: 'unreadable' });
      }
    }
  }
  return manifest;
}

/** Null for whatever does not lie in the folder by itself, without a link on the way. */
async function resolveInside(root: string, relative: string, reasonOf: (path: string) => string | null) {
  if (relative === '' || relative.length > 4_096 || /[\0\\]/.test(relative)) return null;
  // No part is empty, hidden, "." or "..".
  if (relative.split('/').some(part => part === '' || part.startsWith('.'))) return null;
  const path = join(root, ...relative.split('/'));
  const stats = await fs.lstat(path).catch(() => null);
  return stats?.isFile() && realPathOf(path) === path && reasonOf(path) === null ? path : null;
}

export async function readFolderPackFiles(
  { folder, relativePaths, maxFileBytes: bound }: FolderFilesAsked,
  deps: FolderPackDeps,
): Promise<FolderFilesAnswer | Refusal> {
  const opened = openFolder(folder, deps);
  if ('success' in opened) return opened;
  const { root, reasonOf } = opened;
  const { maxFiles, maxTotalBytes } = FOLDER_PACK_LIMITS;
  const maxFileBytes = Math.min(Math.max(0, bound), maxTotalBytes);
  const answer: FolderFilesAnswer = { success: true, files: [], refused: [] };
  let total = 0;
  for (const given of relativePaths.slice(0, maxFiles)) {
    const relativePath = given.slice(0, 300);
    const refuse = (reason: FolderFilesAnswer['refused'][number]['reason']) =>
      void answer.refused.push({ relativePath, reason });
    const path = await resolveInside(root, given, reasonOf);
    if (!path) {
      refuse('invalid');
      continue;
    }
    const read = await readWithin(root, given.split('/'), maxFileBytes);
    if (read?.state !== 'found')
      refuse(read?.state === 'refused' && read.code === 'too_large' ? 'too_large' : 'unreadable');
    else if (total + read.bytes.byteLength > maxTotalBytes) refuse('over_total');
    else {
      total += read.bytes.byteLength;
      answer.files.push({ relativePath: given, mimeType: mimeTypeFromPath(path), bytes: read.bytes });
    }
  }
  return answer;
}
