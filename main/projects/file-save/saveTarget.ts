/** What stands in a folder where a file is to go. The person's own edits are never written over. */
import type { Dirent, Stats } from 'node:fs';
import fs from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { streamSha256 } from '../../shared/files/fileDigest.ts';
import { type FileMark, markOf } from '../../shared/files/fileMark.ts';
import { isInside } from '../../shared/files/fileNames.ts';
import { DesktopProjectSaveError } from './saveFailures.ts';
import { DESKTOP_PROJECT_SAVE_LIMITS, type ProjectFileSaveEntry } from './saveManifest.ts';

export interface ProjectTarget {
  absolutePath: string;
  /** Folders above it that are not there yet, the outermost first. */
  missingDirectories: string[];
  /**
   * The digest is empty for a file that is too large to be compared; `file` names it whatever its path. Who has saved it
   * since it was read has changed its `mark`.
   */
  local: { digest: string; mode: number; bytes: number; file: string; mark: FileMark | null } | null;
}
export type ProjectFileDecision = 'created' | 'updated' | 'unchanged' | 'deleted' | 'absent' | 'conflict';

const COMPARED_BYTES = 4 * DESKTOP_PROJECT_SAVE_LIMITS.fileBytes;
export const pathRejection = (message: string) => new DesktopProjectSaveError('pathRejected', message);
const unbound = (message: string) => new DesktopProjectSaveError('rootUnbound', message);
const LEAVES = 'Path leaves the project folder.';
export const BAD_FOLDER = 'A folder on the path is a link or a file.';

const moved = () => unbound('The project folder moved since it was imported.');

/** `isThere`: whether it is the folder that was imported. */
export async function resolveProjectRoot(root: string | null, isThere: () => boolean): Promise<string> {
  if (root === null || !isAbsolute(root)) throw unbound('This project has no local folder on this desktop.');
  const real = await fs.realpath(root).catch(() => null);
  const stats = real === null ? null : await fs.lstat(real).catch(() => null);
  if (real === null || !stats?.isDirectory()) {
    throw unbound('The project folder is not available on this desktop.');
  }
  if (real !== root) throw moved();
  requireRoot(isThere);
  return real;
}

/** A drive may go at any time. In the folder that stands in its place then, every file is missing. */
export function requireRoot(isThere: () => boolean): void {
  if (!isThere()) throw moved();
}

/** Null when nothing is there. */
async function look(path: string, message: string): Promise<Stats | null> {
  try {
    return await fs.lstat(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw new DesktopProjectSaveError('writeFailed', message);
  }
}

/** The name on the disk: its letters may be composed in another way there than Core writes them. */
async function nameOnDisk(folder: string, name: string): Promise<string> {
  if (/^[\u0020-\u007e]*$/.test(name) || (await fs.lstat(join(folder, name)).catch(() => null))) return name;
  const entries = await fs.readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
  return entries.find(entry => entry.name.normalize('NFC') === name.normalize('NFC'))?.name ?? name;
}

export const fileIdOf = ({ dev, ino }: Pick<Stats, 'dev' | 'ino'>): string => `${dev}:${ino}`;

export async function inspectProjectTarget(root: string, relativePath: string): Promise<ProjectTarget> {
  const names = relativePath.split('/');
  const last = names.pop()!;
  const missingDirectories: string[] = [];
  let folder = root;
  for (const name of names) {
    const isMissing = missingDirectories.length > 0;
    folder = join(folder, isMissing ? name : await nameOnDisk(folder, name));
    const stats = isMissing ? null : await look(folder, 'A project folder could not be read.');
    if (!stats) missingDirectories.push(folder);
    else if (!stats.isDirectory()) throw pathRejection(BAD_FOLDER);
  }
  const isThere = missingDirectories.length === 0;
  const absolutePath = join(folder, isThere ? await nameOnDisk(folder, last) : last);
  if (!isInside(root, absolutePath)) throw pathRejection(LEAVES);
  if (!isThere) return { absolutePath, missingDirectories, local: null };
  const real = await fs.realpath(folder).catch(() => null);
  if (real === null) throw new DesktopProjectSaveError('writeFailed', 'A project folder could not be read.');
  if (!isInside(root, real)) throw pathRejection(LEAVES);
  const stats = await look(absolutePath, 'A project file could not be read.');
  if (!stats) return { absolutePath, missingDirectories, local: null };
  if (!stats.isFile()) throw pathRejection('The target is a link or a folder.');
  const { size: bytes } = stats;
  const mark = await markOf(absolutePath);
  const read = bytes > COMPARED_BYTES ? { sha256: '' } : await streamSha256(absolutePath).catch(() => null);
  if (!read) throw new DesktopProjectSaveError('writeFailed', 'A project file could not be read.');
  const local = { digest: read.sha256, mode: stats.mode & 0o7777, bytes, file: fileIdOf(stats), mark };
  return { absolutePath, missingDirectories, local };
}

export function decideProjectFileAction(
  entry: ProjectFileSaveEntry,
  local: { digest: string } | null,
): ProjectFileDecision {
  const isKnown = local !== null && entry.previousDigest !== null && local.digest === entry.previousDigest;
  if (entry.action === 'delete') return local === null ? 'absent' : isKnown ? 'deleted' : 'conflict';
  if (local === null) return 'created';
  if (local.digest === entry.contentDigest) return 'unchanged';
  return isKnown ? 'updated' : 'conflict';
}

/** The same for names that many disks take for one. */
const foldedPath = (path: string): string => path.normalize('NFC').toLowerCase();

export interface FolderMemory {
  lastHere: ReadonlyMap<string, unknown>;
  lastSaved: ReadonlyMap<string, unknown>;
  /** What a save that never came to its end was about to leave there; null for what it was to delete. */
  begun: ReadonlyMap<string, unknown>;
  /** Paths of which it knows better than the state that is saved. */
  outdated: ReadonlySet<string>;
}

interface Found {
  entry: ProjectFileSaveEntry;
  /** Without `file`, the disk is not known to tell one from another. */
  local: { digest: string; file?: string } | null;
}
export type Decided<T extends Found> = T & {
  action: ProjectFileDecision;
  /** What the project called the file before, where that names the same one here. */
  renamedFrom: T | null;
};

/**
 * Decides on each entry. To many disks "README.md" and "Readme.md" are one file: a state of the project that has dropped
 * one name for the other has renamed it, and deleting the old name would delete the file.
 *
 * `lastHere`: what the folder held at the last save or import. The person has deleted such a file since, and where the
 * project only has it still, it does not come back.
 *
 * `lastSaved`: what the last save has left there. Core may not have heard of that save yet, but nobody has edited such a file.
 */
export function decideProjectFileActions<T extends Found>(
  given: readonly T[],
  { lastHere, lastSaved, begun, outdated }: FolderMemory,
): Decided<T>[] {
  const found = given.map(one => {
    const { entry, local } = one;
    const isOurs = local !== null && [lastSaved, begun].some(known => known.get(entry.path) === local.digest);
    return isOurs ? { ...one, entry: { ...entry, previousDigest: local.digest } } : one;
  });
  const fileOf = ({ entry, local }: T) => local && `${local.file ?? local.digest} ${foldedPath(entry.path)}`;
  const byFile = Map.groupBy(found, fileOf);
  return found.map(one => {
    const { entry, local } = one;
    const names = (local && byFile.get(fileOf(one))) || [one];
    const written = names.filter(other => other.entry.action === 'write');
    const owner = written.find(other => other.entry.previousDigest !== null) ?? written[0];
    const isOurDeletion = begun.get(entry.path) === null;
    const wasDeleted =
      !local && !isOurDeletion && entry.action === 'write' && lastHere.get(entry.path) === entry.contentDigest;
    const told = decideProjectFileAction(entry, local);
    const isLeft = wasDeleted || (outdated.has(entry.path) && ['created', 'updated', 'deleted'].includes(told));
    const action = isLeft ? 'conflict' : told;
    const decided: Decided<T> = { ...one, action, renamedFrom: null };
    if (!owner || names.length === 1) return decided;
    if (entry.action === 'delete') return { ...decided, action: 'absent' };
    if (one !== owner) return local?.file === undefined ? decided : { ...decided, action: 'conflict' };
    const renamedFrom = names.find(other => other.entry.action === 'delete') ?? null;
    const previousDigest = entry.previousDigest ?? renamedFrom?.entry.previousDigest ?? null;
    const renamed = { ...entry, previousDigest };
    return { ...one, entry: renamed, action: decideProjectFileAction(renamed, local), renamedFrom };
  });
}

/** Makes the missing folders, and looks at each again: a link may have been put there meanwhile. */
export async function ensureDirectories(root: string, missing: readonly string[]): Promise<void> {
  for (const path of missing) {
    await fs.mkdir(path, 0o755).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
    const [stats, real] = [await fs.lstat(path), await fs.realpath(path)];
    if (!stats.isDirectory() || !isInside(root, real)) throw pathRejection(BAD_FOLDER);
  }
}
