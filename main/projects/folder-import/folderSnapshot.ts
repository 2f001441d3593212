/**
 * A folder as it travels to Core: every file that belongs to the project with its facts, and the content of those that Core
 * takes. A file that is missing from it counts as deleted, so nothing is ever left out because it could not be read.
 */
import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import {
  PROJECT_WORKSPACE_LOCAL_IMPORT_V1_LIMITS as LIMITS,
  type LocalImportEncoding,
  projectWorkspaceLocalImportPathViolation,
} from '../../../core-contracts/projects/pathPolicy.ts';
import { inParallel } from '../../../shared/inParallel.ts';
import type { Log } from '../../../shared/log.ts';
import { byteLength } from '../../../shared/reading/values.ts';
import { streamSha256 } from '../../shared/files/fileDigest.ts';
import { fileHashCacheKey } from '../../shared/files/fileHashCache.ts';
import type { FolderEntry } from '../../shared/files/folderEntries.ts';
import { type FolderIdentity, identityOf, isSameFolder } from '../../shared/files/folderIdentity.ts';
import { FolderError, type HeldFolder, holdFolder } from '../../shared/files/heldFolder.ts';
import { workInTurns } from '../../shared/files/inTurns.ts';
import { readRegular } from '../../shared/files/readRegular.ts';
import { LocalFolderImportError } from '../../shared/stores/localFolderImportError.ts';
import { gitignored, type IgnoreRule, parseGitignore, rulesInside } from './gitignore.ts';
import { IGNORED_FOLDERS, isIgnoredFileName } from './ignoredNames.ts';
import { binarySignatureMatches, classifyLocalFile } from './localFileKinds.ts';
import { type IgnoreFileAbove, ignoreFilesAbove } from './repositoryAbove.ts';

export interface SnapshotEntry {
  path: string;
  byteSize: number;
  contentHash: string;
  mediaType: string;
  encoding: LocalImportEncoding;
  content?: string;
}

export interface LocalFolderSnapshot {
  root: FolderIdentity;
  files: SnapshotEntry[];
  manifest: { ignoredCount: number; truncated: boolean };
  unnamed: readonly string[];
  /** What the next snapshot needs not read again. */
  usedHashes: Map<string, string>;
}

interface FoundFile {
  /** In one Unicode form, as Core has it. */
  path: string;
  /** As the disk has it: some systems do not find the file by another form. */
  onDisk: string;
  size: number;
  mtimeMs: number;
}

export interface LocalFolderScan {
  files: FoundFile[];
  ignoredCount: number;
  /** Counted there, too: no program can say their names. Old archives bring such. */
  unnamed: string[];
  /** Whether the folder is still the one that was scanned. */
  identity: FolderIdentity;
  /** The ignore files above it, which may be saved meanwhile. */
  above: readonly IgnoreFileAbove[];
}

/** Each entry of the folder is held against each rule. Real folders have a few hundred. */
const GITIGNORE_BYTES = 256 * 1024;
const GITIGNORE_RULES = 5_000;
/** Reads side by side: a disk answers several at once. */
const READERS = 16;
const PROGRESS_EVERY = 50;

export const FOLDER_CHANGING = 'local_folder_changing';
const changing = () =>
  new LocalFolderImportError(FOLDER_CHANGING, 'The folder is being changed right now. Try again in a moment.');
const unreadable = (path: string) =>
  new LocalFolderImportError('local_import_file_unreadable', `VeskBrell can’t read “${path}”. Check who may open it.`);

/** Without its rules, what it leaves out would travel. */
const tooManyRules = (path: string) =>
  new LocalFolderImportError('local_import_gitignore_too_long', `“${path}” is too long for VeskBrell to follow.`);

/** What is gone by now, or something else, was there a moment ago; anything else is in the way for good. */
function failureOf(error: unknown, path: string): LocalFolderImportError {
  const { code } = error as NodeJS.ErrnoException;
  const isOther = error instanceof FolderError || ['ENOENT', 'ENOTDIR', 'not_regular'].includes(code ?? '');
  return isOther ? changing() : unreadable(path);
}

/** Some systems write their text files in UTF-16, and say so with the first two bytes. */
const encodingOf = (bytes: Buffer) => (bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'utf-8');

/** Without a byte order mark, and in the form of the paths: else a rule is lost, and what it names travels. */
const rulesOf = ({ bytes, base, foldsCase }: IgnoreFileAbove): IgnoreRule[] =>
  parseGitignore(new TextDecoder(encodingOf(bytes)).decode(bytes).normalize('NFC'), base.normalize('NFC'), foldsCase);

/** Git goes on without one above that it cannot read, and so does this. */
const readAbove = (root: string, log?: Pick<Log, 'warn'>) =>
  ignoreFilesAbove(root, GITIGNORE_BYTES, (code, way) => {
    if (code === 'too_large') throw tooManyRules(way);
    log?.warn(`A .gitignore above a folder can’t be read (${code}).`);
  });

/** `inRepository`: the folder as its rules name it. */
async function rulesIn(
  held: HeldFolder,
  folder: string,
  inRepository: string,
  entries: readonly FolderEntry[],
): Promise<IgnoreRule[]> {
  const listed = entries.filter(entry => entry.name.toLowerCase() === '.gitignore');
  if (listed.length === 0) return [];
  const path = join(folder, '.gitignore');
  const read = await readRegular(await held.at('.gitignore'), GITIGNORE_BYTES);
  if (read.state === 'found') {
    // A disk that has one file by both names takes `A` and `a` for the same anywhere.
    const other = listed[0]!.name === '.gitignore' ? '.GITIGNORE' : '.gitignore';
    const foldsCase = listed.length === 1 && (await fs.lstat(await held.at(other)).then(Boolean, () => false));
    return rulesOf({ bytes: read.bytes, base: inRepository, foldsCase });
  }
  // One that was listed and is gone may be on its way to be saved anew.
  const wasThere = listed.some(entry => entry.name === '.gitignore' && entry.isFile());
  if (read.state === 'missing' && wasThere) throw changing();
  if (read.state === 'missing' || read.code === 'not_regular') return [];
  throw read.code === 'too_large' ? tooManyRules(path) : unreadable(path);
}

/** Each is held once for all who read in it. No link leads out of them, also one that was put there since they were listed. */
function foldersHeldIn(root: string) {
  const held = new Map<string, { folder: Promise<HeldFolder>; readers: number }>();
  return async <T>(path: string, work: (folder: HeldFolder) => Promise<T>): Promise<T> => {
    const one = held.get(path) ?? { folder: holdFolder(root, path === '' ? [] : path.split('/')), readers: 0 };
    held.set(path, one);
    one.readers++;
    try {
      return await work(await one.folder);
    } catch (error) {
      throw error instanceof LocalFolderImportError ? error : failureOf(error, path);
    } finally {
      if (--one.readers === 0) {
        held.delete(path);
        await one.folder.then(folder => folder.close()).catch(() => {});
      }
    }
  };
}

/** A name that is no text in Unicode comes with marks in place of its letters, and by these nothing is found. */
async function isUnnamed(folder: HeldFolder, name: string): Promise<boolean> {
  if (!name.isWellFormed()) return true;
  if (!name.includes('\ufffd')) return false;
  return fs.lstat(await folder.at(name)).then(
    () => false,
    (error: NodeJS.ErrnoException) => error.code === 'ENOENT',
  );
}

/** Some disks hold two names that Core knows as one. Of the first that differ, the one that is written like Core's is it. */
function isWrittenLikeCores(onDisk: string, other: string): boolean {
  const others = other.split('/');
  const differing = onDisk.split('/').find((name, at) => name !== others[at]);
  return differing !== undefined && differing === differing.normalize('NFC');
}

export interface ScanOptions {
  onProgress?(scanned: number): void;
  log?: Pick<Log, 'warn'>;
}

export async function scanLocalFolder(
  rootPath: string,
  { onProgress, log }: ScanOptions = {},
): Promise<LocalFolderScan> {
  const identity = identityOf(rootPath);
  if (!identity) throw changing();
  const { files: above, within } = await readAbove(rootPath, log);
  const inRepository = (path: string) => [within, path].filter(Boolean).join('/');
  const files = new Map<string, FoundFile>();
  const unnamed: string[] = [];
  let ignoredCount = 0;
  let scanned = 0;

  const isLeftOut = (entry: FolderEntry, path: string, rules: readonly IgnoreRule[]) => {
    const isFolder = entry.isDirectory();
    if (!isFolder && !entry.isFile()) return true;
    const isIgnored = isFolder ? IGNORED_FOLDERS.has(entry.name) : isIgnoredFileName(entry.name);
    return (
      isIgnored ||
      projectWorkspaceLocalImportPathViolation(path) !== null ||
      gitignored(rules, inRepository(path), isFolder)
    );
  };

  const take = async (held: HeldFolder, entry: FolderEntry, path: string, onDisk: string) => {
    const stats = await fs.lstat(await held.at(entry.name)).catch(error => {
      throw failureOf(error, path);
    });
    const file = { path, onDisk, size: stats.size, mtimeMs: stats.mtimeMs };
    const other = files.get(path);
    if (other) ignoredCount++;
    if (!other || isWrittenLikeCores(onDisk, other.onDisk)) files.set(path, file);
  };

  const nextPiece = workInTurns();
  const held = foldersHeldIn(rootPath);
  let level = [{ folder: '', above: rulesInside(above.flatMap(rulesOf), within) }];
  while (level.length > 0) {
    const below: typeof level = [];
    const look = async ({ folder, above }: (typeof level)[0], here: HeldFolder) => {
      const entries = await here.entries();
      const own = await rulesIn(here, folder, inRepository(folder), entries);
      const rules = own.length > 0 ? [...above, ...own] : above;
      if (rules.length > GITIGNORE_RULES) throw tooManyRules(join(folder, '.gitignore'));
      for (const entry of entries) {
        const onDisk = folder === '' ? entry.name : `${folder}/${entry.name}`;
        const path = onDisk.normalize('NFC');
        if (isLeftOut(entry, path, rules)) ignoredCount++;
        else if (await isUnnamed(here, entry.name)) {
          ignoredCount++;
          unnamed.push(path);
        } else if (entry.isDirectory()) below.push({ folder: onDisk, above: rules });
        else await take(here, entry, path, onDisk);
        if (++scanned % PROGRESS_EVERY === 0) onProgress?.(scanned);
        await nextPiece();
      }
    };
    await inParallel(level, READERS, one => held(one.folder, here => look(one, here)));
    level = below;
  }
  onProgress?.(scanned);
  const sorted = [...files.values()].sort((a, b) => (a.path < b.path ? -1 : 1));
  return { files: sorted, ignoredCount, unnamed, identity, above };
}

const strictText = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** The content as Core takes it; null when it would refuse it. */
function carried(bytes: Buffer, path: string): { encoding: LocalImportEncoding; content: string } | null {
  const { kind, mediaType } = classifyLocalFile(path);
  if (kind === 'binary') {
    return binarySignatureMatches(bytes, mediaType) ? { encoding: 'base64', content: bytes.toString('base64') } : null;
  }
  try {
    return { encoding: 'utf8', content: strictText.decode(bytes) };
  } catch {
    return null;
  }
}

const maxCarried = (path: string) => {
  const { kind } = classifyLocalFile(path);
  return kind === 'text' ? LIMITS.utf8FileBytes : kind === 'binary' ? LIMITS.base64FileBytes : -1;
};
/** Room for the facts of a file in the body, its path apart. */
const FACT_BYTES = 400;

export interface SnapshotOptions {
  /** From `fileHashCacheKey` to the hash. */
  hashCache: ReadonlyMap<string, string>;
  onProgress?(processed: number, total: number): void;
}

export async function buildLocalFolderSnapshot(
  rootPath: string,
  scan: LocalFolderScan,
  { hashCache, onProgress }: SnapshotOptions,
): Promise<LocalFolderSnapshot> {
  const kept = scan.files.slice(0, LIMITS.files);
  // Decided before anything is read, and by path: each time the same files travel.
  let planned = 0;
  const travels = kept.map(({ path, size }) => {
    const fits = size <= maxCarried(path) && planned + size <= LIMITS.totalContentBytes;
    if (fits) planned += size;
    return fits;
  });
  const files: SnapshotEntry[] = new Array(kept.length);
  const hashes: [key: string, hash: string][] = new Array(kept.length);
  /** What the content takes in the body, where text may need more room than on the disk. */
  const written: number[] = new Array(kept.length).fill(0);
  let processed = 0;

  const held = foldersHeldIn(rootPath);
  const look = async (folder: HeldFolder, found: FoundFile, at: number) => {
    const { path, onDisk, size, mtimeMs } = found;
    const place = () => folder.at(basename(onDisk));
    const { mediaType } = classifyLocalFile(path);
    const facts = (contentHash: string, byteSize: number, more: Partial<SnapshotEntry> = {}) => {
      files[at] = { path, byteSize, contentHash, mediaType, encoding: 'omitted', ...more };
      hashes[at] = [fileHashCacheKey(path, byteSize, mtimeMs), contentHash];
    };
    const read = travels[at] ? await readRegular(await place(), maxCarried(path)) : null;
    if (read?.state === 'found') {
      // Size and hash are those of what travels: a cached hash may be that of other bytes.
      const hash = createHash('sha256').update(read.bytes).digest('hex');
      const more = carried(read.bytes, path);
      facts(hash, read.bytes.byteLength, more ?? {});
      if (more) written[at] = Buffer.byteLength(JSON.stringify(more.content));
    } else if (read?.state === 'missing') throw changing();
    else if (read && read.code !== 'too_large') throw failureOf(read, path);
    else {
      // One that grew since the scan is another file by now.
      const known = read ? undefined : hashCache.get(fileHashCacheKey(path, size, mtimeMs));
      const { sha256, byteSize } = known
        ? { sha256: known, byteSize: size }
        : await streamSha256(await place()).catch(error => {
            throw failureOf(error, path);
          });
      facts(sha256, byteSize);
    }
    if (++processed % PROGRESS_EVERY === 0 || processed === kept.length) onProgress?.(processed, kept.length);
  };
  const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')));
  await inParallel(kept, READERS, (found, at) => held(folderOf(found.onDisk), folder => look(folder, found, at)));

  // The body has a bound of its own.
  let body = 0;
  let content = 0;
  for (const [at, file] of files.entries()) {
    body += byteLength(file.path) * 2 + FACT_BYTES;
    if (file.content === undefined) continue;
    const size = written[at]!;
    if (body + size <= LIMITS.requestBodyBytes && content + file.byteSize <= LIMITS.totalContentBytes) {
      body += size;
      content += file.byteSize;
    } else {
      const { content: _, ...facts } = file;
      files[at] = { ...facts, encoding: 'omitted' };
    }
  }

  const root = identityOf(rootPath);
  if (!root || !isSameFolder(root, scan.identity)) throw changing();
  if (!isDeepStrictEqual((await readAbove(rootPath)).files, scan.above)) throw changing();
  const truncated = kept.length < scan.files.length;
  const manifest = { ignoredCount: scan.ignoredCount, truncated };
  return { root, files, manifest, unnamed: scan.unnamed, usedHashes: new Map(hashes) };
}
