/** Reads notes for Core: the list of them all, and the texts of those that it names. It follows no link. */
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { VAULT_LIMITS } from '../../core-contracts/knowledge/vault.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { byteLength } from '../../shared/reading/values.ts';
import { fileHashCacheKey, fileOfHashKey } from '../shared/files/fileHashCache.ts';
import { FolderError, type HeldFolder, holdFolder } from '../shared/files/heldFolder.ts';
import { readRegular } from '../shared/files/readRegular.ts';
import { FileAccessDeniedError, resolveAuthorizedFilePath } from './authorizedFile.ts';
import { decodeNote, normalizeVaultRelativePath, VaultSyncError } from './vaultPaths.ts';

export type MissingReason =
  'not_found' | 'outside_root' | 'symlink' | 'file_too_large' | 'read_failed' | 'binary_content' | 'not_utf8';

export interface VaultBatch {
  files: { path: string; contentHash: string; content: string }[];
  missing: { path: string; reason: MissingReason }[];
  /** For a later answer: this one is full. */
  deferred: string[];
}

type Bytes = { bytes: Buffer } | { reason: MissingReason };

async function readIn(folder: HeldFolder, name: string): Promise<Bytes> {
  const read = await readRegular(await folder.at(name), VAULT_LIMITS.fileBytes);
  if (read.state === 'found') return { bytes: read.bytes };
  if (read.state === 'missing') return { reason: 'not_found' };
  if (read.code === 'too_large') return { reason: 'file_too_large' };
  if (read.code !== 'not_regular') return { reason: 'read_failed' };
  const stats = await fs.lstat(await folder.at(name)).catch(() => null);
  return { reason: stats?.isSymbolicLink() ? 'symlink' : 'not_found' };
}

const reasonOf = (error: unknown): MissingReason =>
  (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'not_found' : 'read_failed';

async function readNote(root: string, path: string): Promise<Bytes> {
  try {
    resolveAuthorizedFilePath(join(root, path), [root]);
  } catch (error) {
    if (!(error instanceof FileAccessDeniedError)) throw error;
    return { reason: error.code === 'file_access_not_found' ? 'not_found' : 'outside_root' };
  }
  const names = path.split('/');
  const name = names.pop()!;
  try {
    const folder = await holdFolder(root, names);
    try {
      return await readIn(folder, name);
    } finally {
      await folder.close();
    }
  } catch (error) {
    if (error instanceof FolderError) return { reason: 'symlink' };
    return { reason: reasonOf(error) };
  }
}

const FRAME_BYTES = 2_048;
const NOTE_BYTES = 160;

export async function readVaultBatch(root: string, requested: readonly JsonRecord[]): Promise<VaultBatch> {
  const batch: VaultBatch = { files: [], missing: [], deferred: [] };
  const wanted = requested.slice(0, VAULT_LIMITS.batchFiles).map(one => {
    const path = normalizeVaultRelativePath(one['path']);
    if (path !== null) return path;
    throw new VaultSyncError('vault_path_rejected', 'VeskBrell requested a path outside the vault rules.');
  });
  let size = FRAME_BYTES;
  for (const path of wanted) {
    const read = await readNote(root, path);
    const note = 'bytes' in read ? decodeNote(read.bytes) : { ok: false as const, reason: read.reason };
    if (!note.ok) {
      batch.missing.push({ path, reason: note.reason });
      continue;
    }
    const cost = byteLength(JSON.stringify(note.text)) + byteLength(path) + NOTE_BYTES;
    if (batch.files.length > 0 && size + cost > VAULT_LIMITS.requestBytes) {
      batch.deferred.push(path);
      continue;
    }
    size += cost;
    batch.files.push({ path, contentHash: note.contentHash, content: note.text });
  }
  return batch;
}

export interface ManifestEntry {
  path: string;
  size: number;
  mtimeMs: number;
  contentHash: string;
}
export interface VaultManifest {
  manifest: ManifestEntry[];
  /** How many notes were left out, by the reason. */
  skipped: Partial<Record<MissingReason | 'path_rejected', number>>;
  truncated: boolean;
}

/** So many notes of a folder are read side by side. */
const AT_ONCE = 16;

/** All notes of the vault, in the order of their folders. `cache` knows the hashes of those that did not change. */
export async function enumerateVault(
  root: string,
  limits: { fileBytes?: number | undefined; manifestEntries?: number | undefined },
  cache: ReadonlyMap<string, string>,
  /** Throws when the work may not go on. */
  checkpoint: () => void = () => {},
): Promise<VaultManifest> {
  const fileBytes = Math.min(limits.fileBytes || VAULT_LIMITS.fileBytes, VAULT_LIMITS.fileBytes);
  const max = limits.manifestEntries || VAULT_LIMITS.manifestEntries;
  const found: VaultManifest = { manifest: [], skipped: {}, truncated: false };
  const skip = (reason: MissingReason | 'path_rejected') => {
    found.skipped[reason] = (found.skipped[reason] ?? 0) + 1;
  };

  const add = (one: ManifestEntry) => {
    if (found.manifest.length < max) found.manifest.push(one);
    else found.truncated = true;
  };
  /** What is missing from the list is deleted at Core: a note that can't be read just now is listed as it was. */
  let known: Map<string, ManifestEntry> | null = null;
  const lastKnown = () => {
    known ??= new Map(
      [...cache].map(([key, contentHash]) => [fileOfHashKey(key).path, { ...fileOfHashKey(key), contentHash }]),
    );
    return known;
  };

  async function look(folder: HeldFolder, path: string, name: string): Promise<ManifestEntry | MissingReason> {
    const stats = await fs.lstat(await folder.at(name)).catch(reasonOf);
    if (typeof stats === 'string') return stats;
    if (!stats.isFile()) return stats.isSymbolicLink() ? 'symlink' : 'not_found';
    if (stats.size > fileBytes) return 'file_too_large';
    const { size } = stats;
    const mtimeMs = Math.floor(stats.mtimeMs);
    const hash = cache.get(fileHashCacheKey(path, size, mtimeMs));
    if (hash !== undefined) return { path, size, mtimeMs, contentHash: hash };
    const read = await readIn(folder, name);
    if ('reason' in read) return read.reason;
    const note = decodeNote(read.bytes);
    return note.ok ? { path, size, mtimeMs, contentHash: note.contentHash } : note.reason;
  }

  async function walk(names: readonly string[]): Promise<void> {
    checkpoint();
    let folder: HeldFolder;
    try {
      folder = await holdFolder(root, names);
    } catch (error) {
      // The vault itself must be there; a folder in it may have gone since it was listed.
      if (names.length === 0) throw error;
      if (error instanceof FolderError) return skip('symlink');
      skip('read_failed');
      if (reasonOf(error) === 'not_found') return;
      for (const [path, one] of lastKnown()) if (path.startsWith(`${names.join('/')}/`)) add(one);
      return;
    }
    const below: string[] = [];
    try {
      const entries = (await folder.entries()).filter(one => !one.name.startsWith('.'));
      entries.sort((a, b) => (a.name < b.name ? -1 : 1));
      const notes: { name: string; path: string }[] = [];
      for (const entry of entries) {
        const { name } = entry;
        const path = [...names, name].join('/');
        if (entry.isDirectory()) below.push(name);
        else if (!/\.md$/i.test(name)) continue;
        else if (entry.isSymbolicLink()) skip('symlink');
        else if (normalizeVaultRelativePath(path) === null) skip('path_rejected');
        else notes.push({ name, path });
      }
      for (let at = 0; at < notes.length; at += AT_ONCE) {
        const looked = notes.slice(at, at + AT_ONCE).map(async ({ name, path }) => {
          const one = await look(folder, path, name);
          // One that was listed and is gone may be on its way to be saved anew. If not, the next list is without it.
          return one === 'read_failed' || one === 'not_found' ? (lastKnown().get(path) ?? one) : one;
        });
        for (const one of await Promise.all(looked)) {
          if (typeof one === 'string') skip(one);
          else add(one);
        }
        if (found.truncated) return;
      }
    } finally {
      await folder.close();
    }
    for (const name of below) {
      if (found.truncated) return;
      if (names.length + 1 < VAULT_LIMITS.pathDepth) await walk([...names, name]);
    }
  }
  await walk([]);
  return found;
}
