/** A file of Core that comes in one piece only: verified in a private place that is gone before a byte of it is played. */
import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import { boundedPieces } from '../../shared/boundedBody.ts';
import { mimeTypeOfAnswer } from '../shared/core-requests/readBytes.ts';
import { type OpenedBody, openFileMediaBody } from './mediaBodies.ts';

export const MEDIA_TEMP_PREFIX = 'veskbrell-media-';
const IDLE_MS = 60_000;
export const CONTENT_DIGEST = /^sha-256=:[A-Za-z0-9+/]+={0,2}:$/;

export interface MediaCopyAsked {
  address: string;
  byteLength: number;
  token: string;
  fetch: Fetch;
  /** Until the head of the answer is there. */
  timeoutMs: number;
  tmpDir?: string;
  /** Asked as it comes: nobody waits for a long film that was closed meanwhile. */
  isWanted?(): boolean;
}

const refused = (code: string) => ({ ok: false as const, code });

export async function downloadArtifactToTemp(asked: MediaCopyAsked): Promise<OpenedBody> {
  const { address, byteLength, token, fetch, timeoutMs, tmpDir = tmpdir(), isWanted = () => true } = asked;
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), timeoutMs).unref();
  let folder: string | null = null;
  try {
    const answer = await fetch(address, {
      headers: {
        Accept: 'application/octet-stream',
        Authorization: `Bearer ${token}`,
        'Accept-Encoding': 'identity',
      },
      redirect: 'error',
      signal: late.signal,
    });
    clearTimeout(timer);
    const { ok, status, headers } = answer;
    const digest = headers.get('content-digest') ?? '';
    const isIt =
      mimeTypeOfAnswer(headers) === 'application/octet-stream' &&
      headers.get('content-length') === String(byteLength) &&
      CONTENT_DIGEST.test(digest);
    if (!ok || !isIt) {
      void answer.body?.cancel().catch(() => {});
      if (status === 401) return refused('not_signed_in');
      return refused(ok ? 'media_response_invalid' : `core_http_${status}`);
    }
    folder = await fs.mkdtemp(join(tmpDir, MEDIA_TEMP_PREFIX));
    const path = join(folder, 'media');
    const hash = createHash('sha256');
    let taken = 0;
    const file = await fs.open(path, 'wx', 0o600);
    try {
      for await (const piece of boundedPieces(answer, { max: byteLength, idleMs: IDLE_MS, digest: hash })) {
        if (!isWanted()) return refused('media_source_failed');
        await file.writeFile(piece);
        taken += piece.byteLength;
      }
    } finally {
      await file.close();
    }
    if (taken !== byteLength || `sha-256=:${hash.digest('base64')}:` !== digest)
      return refused('media_response_invalid');
    return await openFileMediaBody(path, byteLength);
  } catch (error) {
    const isOfDisk = typeof (error as NodeJS.ErrnoException).syscall === 'string' && folder !== null;
    return refused(isOfDisk ? 'media_source_failed' : 'core_unreachable');
  } finally {
    clearTimeout(timer);
    // From here on only who has it open can read it. Where open files can't be removed, a later start does it.
    if (folder) await fs.rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

const STALE_NAME = new RegExp(`^${MEDIA_TEMP_PREFIX}[A-Za-z0-9]{6}$`);
const HOUR_MS = 3_600_000;

/** Removes what a crash has left. Answers how many folders. */
export async function sweepStaleMediaTemp({ tmpDir = tmpdir(), now = Date.now(), maxAgeMs = HOUR_MS } = {}) {
  const entries = await fs.readdir(tmpDir, { withFileTypes: true }).catch(() => []);
  let removed = 0;
  for (const entry of entries) {
    if (!entry.isDirectory() || !STALE_NAME.test(entry.name)) continue;
    const folder = join(tmpDir, entry.name);
    try {
      const stats = await fs.lstat(folder);
      const isOurs = !process.getuid || stats.uid === process.getuid();
      if (!stats.isDirectory() || now - stats.mtimeMs < maxAgeMs || !isOurs) continue;
      const file = join(folder, 'media');
      if ((await fs.lstat(file).catch(() => null))?.isFile()) await fs.unlink(file);
      await fs.rmdir(folder);
      removed++;
    } catch {
      // Somebody else's, or not empty.
    }
  }
  return removed;
}
