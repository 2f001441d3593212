/** Keeps the UI libraries on disk, so that they work without a connection. A file counts only with the digest that the manifest names. */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  isUiLibraryPath,
  UI_LIBS_MANIFEST_PATH,
  uiLibsManifestIntegrity,
} from '../../core-contracts/ui-components/libraries.ts';
import type { Log } from '../../shared/log.ts';
import type { UiLibsFetchResult } from '../../window-contract/requests/uiLibs.ts';
import { renameFile } from '../shared/files/renameFile.ts';
import { digestMatches, type UiLibsFetch } from './libraryFetch.ts';

export const UI_LIBS_CACHE_DIR = 'ui-libs-cache';
export const UI_LIBS_CACHE_MAX_BYTES = 64 * 1024 * 1024;

export interface UiLibsDiskCacheOptions {
  dir: string;
  fetchFile: UiLibsFetch;
  maxBytes?: number;
  log?: Pick<Log, 'info' | 'warn'>;
  /** Core names other files than before. */
  onManifest?(): void;
}

const reasonOf = (error: unknown) => (error instanceof Error ? error.message : 'write failed');
const found = (body: string): UiLibsFetchResult => ({ ok: true, status: 200, body });

async function store(target: string, text: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  const draft = `${target}.${randomBytes(6).toString('hex')}.partial`;
  try {
    await writeFile(draft, text, { mode: 0o600, flag: 'wx' });
    await renameFile(draft, target);
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    throw error;
  }
}

export function createUiLibsDiskCache(options: UiLibsDiskCacheOptions): UiLibsFetch {
  const { dir, fetchFile, maxBytes = UI_LIBS_CACHE_MAX_BYTES, log, onManifest } = options;
  const files = join(dir, 'files');
  const manifestFile = join(dir, 'manifest.json');
  /** No text from the network becomes part of a name. */
  const placeOf = (path: string) => join(files, `${createHash('sha256').update(path).digest('hex')}.bin`);
  let current: { body: string; integrity: ReadonlyMap<string, string> } | null = null;

  /** False when it names no file at all. */
  function take(body: string): boolean {
    if (current?.body === body) return true;
    const integrity = uiLibsManifestIntegrity(body);
    if (integrity.size === 0) return false;
    const isNewer = current !== null;
    current = { body, integrity };
    if (isNewer) onManifest?.();
    return true;
  }

  async function fetchManifest(): Promise<UiLibsFetchResult> {
    const answer = await fetchFile(UI_LIBS_MANIFEST_PATH).catch(() => ({ ok: false, status: 502, body: '' }));
    if (answer.ok) {
      if (take(answer.body)) {
        await store(manifestFile, answer.body).catch(error =>
          log?.warn(`ui-libs manifest not cached (${reasonOf(error)}).`),
        );
      }
      return answer;
    }
    const kept = await readFile(manifestFile, 'utf8').catch(() => '');
    if (!take(kept)) return answer;
    log?.info('ui-libs manifest served from the disk cache (Core unreachable).');
    return found(kept);
  }

  async function prune(): Promise<void> {
    const names = (await readdir(files).catch(() => [])).filter(name => /^[0-9a-f]{64}\.bin$/.test(name));
    const measured = await Promise.all(
      names.map(async name => {
        const path = join(files, name);
        const facts = await stat(path).catch(() => null);
        return facts ? [{ path, size: facts.size, usedAt: facts.mtimeMs }] : [];
      }),
    );
    const oldestFirst = measured.flat().sort((left, right) => left.usedAt - right.usedAt);
    let total = oldestFirst.reduce((sum, { size }) => sum + size, 0);
    for (const { path, size } of oldestFirst) {
      if (total <= maxBytes) return;
      await rm(path, { force: true }).catch(() => {});
      total -= size;
    }
  }

  return async path => {
    if (path === UI_LIBS_MANIFEST_PATH) return await fetchManifest();
    if (!isUiLibraryPath(path)) return await fetchFile(path);
    if (!current) await fetchManifest();
    const integrity = current?.integrity.get(path);
    if (integrity === undefined) return await fetchFile(path);
    const place = placeOf(path);
    const kept = await readFile(place).catch(() => null);
    if (kept && digestMatches(kept, integrity)) {
      const now = new Date();
      utimes(place, now, now).catch(() => {});
      return found(new TextDecoder('utf-8', { ignoreBOM: true }).decode(kept));
    }
    const answer = await fetchFile(path);
    // What does not match is handed on and refused by who uses it, but never kept.
    if (answer.ok && digestMatches(Buffer.from(answer.body), integrity)) {
      try {
        await store(place, answer.body);
        await prune();
      } catch (error) {
        log?.warn(`ui-libs file not cached (${reasonOf(error)}).`);
      }
    }
    return answer;
  };
}
