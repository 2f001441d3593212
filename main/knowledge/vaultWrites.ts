/** Writes notes for Core. One that changed since Core saw it is never overwritten, and none is ever deleted. */
import { createHash, randomBytes } from 'node:crypto';
import type { Stats } from 'node:fs';
import fs from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { VAULT_LIMITS, VAULT_WRITE_ID, VAULT_WRITES_PER_TASK } from '../../core-contracts/knowledge/vault.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { byteLength } from '../../shared/reading/values.ts';
import { streamSha256 } from '../shared/files/fileDigest.ts';
import { isSameMark, markOf } from '../shared/files/fileMark.ts';
import { fitsWindows, isInside } from '../shared/files/fileNames.ts';
import { FolderError, type HeldFolder, holdFolder } from '../shared/files/heldFolder.ts';
import { readRegular } from '../shared/files/readRegular.ts';
import { claim, discardStaged, replaceFile, stage } from '../shared/files/stagedFiles.ts';
import { decodeNote, normalizeVaultRelativePath, textHash, VaultSyncError } from './vaultPaths.ts';

interface Item {
  writeId: string;
  path: string;
  /** Of the note as Core last knew it; null when there must be none. */
  expectedHash: string | null;
}
export type VaultWriteItem = Item &
  ({ mode: 'write'; contentHash: string; content: string } | { mode: 'remove'; contentHash: null });

export interface VaultWriteResult {
  writeId: string;
  outcome: 'written' | 'conflict' | 'failed';
  /** Of the note afterwards; null when there is none, or nobody looked. */
  diskHash: string | null;
  failureCode?: string;
}

const DIGEST = /^[0-9a-f]{64}$/;
const isDigest = (value: unknown): value is string => typeof value === 'string' && DIGEST.test(value);

function readItem(value: unknown): VaultWriteItem | null {
  if (!isRecord(value)) return null;
  const { writeId, path, mode, expectedHash = null, contentHash = null, content } = value;
  if (typeof writeId !== 'string' || !VAULT_WRITE_ID.test(writeId) || typeof path !== 'string') return null;
  if (expectedHash !== null && !isDigest(expectedHash)) return null;
  const item = { writeId, path, expectedHash };
  if (mode === 'write') {
    return isDigest(contentHash) && typeof content === 'string' ? { ...item, mode, contentHash, content } : null;
  }
  return mode === 'remove' && contentHash === null && expectedHash !== null ? { ...item, mode, contentHash } : null;
}

/** Null unless every item reads: a task is done as a whole or not begun. */
export function parseVaultWriteItems(value: unknown): VaultWriteItem[] | null {
  if (!Array.isArray(value) || value.length === 0 || value.length > VAULT_WRITES_PER_TASK) return null;
  const items = value.flatMap(one => readItem(one) ?? []);
  const ids = new Set(items.map(one => one.writeId));
  return items.length === value.length && ids.size === value.length ? items : null;
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException | null)?.code;

/** Looks without following a link; null when nothing is there. */
async function look(path: string, unreadable: string): Promise<Stats | null> {
  try {
    return await fs.lstat(path);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null;
    throw new VaultSyncError('vault_path_unreadable', unreadable);
  }
}
const outside = () => new VaultSyncError('vault_path_outside_root', 'The note is outside the vault.');

function mustBeNote(stats: Stats) {
  if (stats.isSymbolicLink()) throw new VaultSyncError('vault_path_symlink', 'The note is a symbolic link.');
  if (!stats.isFile()) throw new VaultSyncError('vault_path_not_file', 'The note is not a file.');
}

export interface VaultWriteTarget {
  relPath: string;
  absolute: string;
  /** The outermost first. */
  missingDirs: string[];
}

export async function resolveVaultWriteTarget(root: string, path: unknown): Promise<VaultWriteTarget> {
  const relPath = normalizeVaultRelativePath(path);
  if (relPath === null) {
    throw new VaultSyncError('vault_path_rejected', 'VeskBrell named a path outside the vault rules.');
  }
  const missingDirs: string[] = [];
  const names = relPath.split('/');
  if (process.platform === 'win32' && !names.every(fitsWindows)) {
    throw new VaultSyncError('vault_path_rejected', 'Windows can’t hold a note of this name.');
  }
  const name = names.pop()!;
  let folder = root;
  for (const one of names) {
    folder = join(folder, one);
    const stats = missingDirs.length > 0 ? null : await look(folder, 'A folder of the note cannot be read.');
    if (!stats) missingDirs.push(folder);
    else if (stats.isSymbolicLink()) {
      throw new VaultSyncError('vault_path_symlink', 'The note lies behind a symbolic link.');
    } else if (!stats.isDirectory()) {
      throw new VaultSyncError('vault_path_not_directory', 'A folder of the note is a file.');
    }
  }
  const absolute = join(folder, name);
  if (missingDirs.length === 0) {
    const real = await fs.realpath(folder).catch(() => null);
    if (real === null || !isInside(root, real)) throw outside();
    const stats = await look(absolute, 'The note cannot be read.');
    if (stats) mustBeNote(stats);
  }
  if (!isInside(root, absolute)) throw outside();
  return { relPath, absolute, missingDirs };
}

/** What the note on the disk hashes to; null when there is none. A file that is no text hashes to what no text does. */
export async function vaultDiskHash(path: string): Promise<string | null> {
  const unreadable = 'The note cannot be read.';
  const stats = await look(path, unreadable);
  if (!stats) return null;
  mustBeNote(stats);
  const held = 2 * VAULT_LIMITS.fileBytes;
  const read = stats.size > held ? null : await readRegular(path, held);
  if (read?.state === 'missing') return null;
  if (read?.state === 'found') {
    const note = decodeNote(read.bytes);
    return note.ok ? note.contentHash : createHash('sha256').update(read.bytes).digest('hex');
  }
  if (read && read.code !== 'too_large') throw new VaultSyncError('vault_path_unreadable', unreadable);
  return (await streamSha256(path)).sha256;
}

/** Gives the note its new text in one step, unless it has changed by then. */
export async function atomicWriteNote(
  folder: HeldFolder,
  name: string,
  text: string,
  expectedHash: string | null,
): Promise<'written' | 'conflict'> {
  const before = await look(await folder.at(name), 'The note cannot be read.');
  const staged = await stage(folder, Buffer.from(text), {
    name: `.veskbrell-write-${randomBytes(8).toString('hex')}.tmp`,
    mode: before ? before.mode & 0o777 : 0o644,
  });
  try {
    const seen = await markOf(await folder.at(name));
    if ((await vaultDiskHash(await folder.at(name))) !== expectedHash) return 'conflict';
    // Nobody has looked at a note that appears only now.
    if (expectedHash === null) return (await claim(folder, staged, [name])) === null ? 'conflict' : 'written';
    return (await replaceFile(folder, staged, name, seen)) ? 'written' : 'conflict';
  } finally {
    await discardStaged(folder, staged);
  }
}

/** Follows no link, not even one that has taken the place of the vault or of a folder since they were looked at. */
async function holdInVault(root: string, names: readonly string[], options?: { create: number }): Promise<HeldFolder> {
  if ((await fs.realpath(root).catch(() => null)) !== root) throw outside();
  return holdFolder(root, names, options).catch(error => {
    if (!(error instanceof FolderError)) throw error;
    throw new VaultSyncError('vault_path_not_directory', 'A folder of the note is not a folder.');
  });
}

export async function createVaultDirs(root: string, folders: readonly string[]): Promise<void> {
  for (const folder of folders) {
    if (!isInside(root, folder)) throw outside();
    const made = await holdInVault(root, relative(root, folder).split(sep), { create: 0o777 });
    await made.close();
  }
}

export function writeFailureCode(error: unknown): string {
  if (error instanceof VaultSyncError) return error.code;
  const code = codeOf(error);
  if (code === 'ENOSPC') return 'vault_disk_full';
  return ['EACCES', 'EPERM', 'EROFS'].includes(code ?? '') ? 'vault_write_denied' : 'vault_write_failed';
}

export interface VaultWritePorts {
  trashItem?: ((absolutePath: string) => Promise<void>) | undefined;
  /** Throws when nothing more may be written; the task ends with it. */
  checkpoint?(): void;
}

async function write(
  root: string,
  { relPath, missingDirs }: VaultWriteTarget,
  item: VaultWriteItem & { mode: 'write' },
  checkpoint: () => void,
) {
  const { content, contentHash, expectedHash } = item;
  if (byteLength(content) > VAULT_LIMITS.fileBytes) {
    throw new VaultSyncError('vault_write_too_large', 'The note is too large.');
  }
  if (textHash(content) !== contentHash) {
    throw new VaultSyncError('vault_write_content_mismatch', 'The text does not match its hash.');
  }
  await createVaultDirs(root, missingDirs);
  const names = relPath.split('/');
  const name = names.pop()!;
  const folder = await holdInVault(root, names);
  try {
    // The folder that is held now may be that of a drive which has just gone.
    checkpoint();
    return await atomicWriteNote(folder, name, content, expectedHash);
  } finally {
    await folder.close();
  }
}

/** The same for names that many disks take for one. */
const foldedPath = (path: string): string => path.normalize('NFC').toLowerCase();

/**
 * One after the other. What fails or has changed stops none of the others. To many disks "Plan.md" and "plan.md" are one
 * note: who writes the one and removes the other has renamed it.
 */
export async function executeVaultWrites(
  root: string,
  items: readonly VaultWriteItem[],
  { trashItem, checkpoint = () => {} }: VaultWritePorts,
): Promise<VaultWriteResult[]> {
  const results: VaultWriteResult[] = [];
  const writes = new Map<string, { absolute: string; outcome: VaultWriteResult['outcome'] }>();
  for (const item of items) {
    checkpoint();
    const { writeId, expectedHash, contentHash } = item;
    let diskHash: string | null = null;
    try {
      const target = await resolveVaultWriteTarget(root, item.path);
      const { absolute, missingDirs } = target;
      diskHash = missingDirs.length > 0 ? null : await vaultDiskHash(absolute);
      let outcome: VaultWriteResult['outcome'] = 'written';
      // Done before, by a task that lost its lease.
      if (diskHash !== contentHash) {
        if (diskHash !== expectedHash) outcome = 'conflict';
        else {
          const other = item.mode === 'remove' ? writes.get(foldedPath(target.relPath)) : undefined;
          const isRenamed =
            other !== undefined &&
            other.absolute !== absolute &&
            isSameMark(await markOf(other.absolute), await markOf(absolute));
          if (isRenamed) {
            outcome = other.outcome;
            if (outcome === 'written') await fs.rename(absolute, other.absolute);
          } else if (item.mode === 'write') outcome = await write(root, target, item, checkpoint);
          else if (trashItem) await trashItem(absolute);
          else throw new VaultSyncError('vault_trash_unavailable', 'The Trash is not available.');
          diskHash = isRenamed && outcome === 'written' ? null : await vaultDiskHash(absolute);
        }
      }
      if (item.mode === 'write') writes.set(foldedPath(target.relPath), { absolute, outcome });
      results.push({ writeId, outcome, diskHash });
    } catch (error) {
      results.push({ writeId, outcome: 'failed', diskHash, failureCode: writeFailureCode(error) });
    }
  }
  return results;
}
