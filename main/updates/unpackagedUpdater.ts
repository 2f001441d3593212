/**
 * Stands in for the platform's updater where the application isn't packaged, and so cannot be replaced: it reads the same
 * releases, downloads and verifies them, and starts the application anew instead of installing anything.
 */
import { createHash, createPublicKey, verify } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { boundedPieces } from '../../shared/boundedBody.ts';
import { boundedUpdateFetch } from './boundedUpdateFetch.ts';
import type { AppUpdater, CancelToken, UpdaterEvents } from './fullUpdates.ts';
import type { UpdateTrust } from './updateTrust.ts';
import { compareVersion } from './versions.ts';

const RELEASE_MAX_BYTES = 64 * 1024;
const FILE_MAX_BYTES = 1024 * 1024 * 1024;
const RELEASE_FILES: Readonly<Record<string, string>> = { darwin: 'latest-mac.yml', linux: 'latest-linux.yml' };

class DownloadToken implements CancelToken {
  readonly #end = new AbortController();
  readonly signal = this.#end.signal;
  cancel = () => this.#end.abort();
}

interface Release {
  version: string;
  path: string;
  sha512: string;
  size: number;
}

export interface UnpackagedUpdaterOptions {
  trust: UpdateTrust;
  currentVersion: string;
  restart(): void;
}

export function createUnpackagedUpdater({ trust, currentVersion, restart }: UnpackagedUpdaterOptions) {
  const events = new EventEmitter<UpdaterEvents>();
  const feed = `${trust.source}/desktop/stable`;
  let release: Release | null = null;

  async function readRelease(): Promise<Release> {
    const url = `${feed}/${RELEASE_FILES[process.platform] ?? 'latest.yml'}`;
    const [bytes, signature] = await Promise.all([
      boundedUpdateFetch(url, RELEASE_MAX_BYTES),
      boundedUpdateFetch(`${url}.sig`, RELEASE_MAX_BYTES),
    ]);
    if (!verify(null, bytes, createPublicKey(trust.publicKey), signature)) throw new Error('invalid_signature');
    const text = new TextDecoder().decode(bytes);
    const field = (name: string) => new RegExp(`^ *${name}: *(\\S+)$`, 'm').exec(text)?.[1] ?? '';
    return { version: field('version'), path: field('path'), sha512: field('sha512'), size: Number(field('size')) };
  }

  async function download({ path, sha512, size }: Release, signal: AbortSignal) {
    const answer = await fetch(`${feed}/${path}`, { redirect: 'error', signal });
    if (!answer.ok) throw new Error('update_fetch_failed');
    const digest = createHash('sha512');
    let transferred = 0;
    for await (const piece of boundedPieces(answer, { max: FILE_MAX_BYTES, digest })) {
      transferred += piece.length;
      events.emit('download-progress', { percent: (transferred / size) * 100, transferred, total: size });
    }
    if (digest.digest('base64') !== sha512) throw new Error('archive_digest_mismatch');
  }

  /** One failure comes as an event and as a rejection. */
  async function telling<T>(work: Promise<T>): Promise<T> {
    try {
      return await work;
    } catch (error) {
      if (!(error instanceof Error && error.name === 'AbortError')) events.emit('error', error);
      throw error;
    }
  }

  const updater: AppUpdater = {
    on: (name, listener) => events.on(name, listener as never),
    async checkForUpdates() {
      events.emit('checking-for-update');
      release = await telling(readRelease());
      const isNewer = compareVersion(release.version, currentVersion) > 0;
      events.emit(isNewer ? 'update-available' : 'update-not-available', release);
    },
    async downloadUpdate(token) {
      if (!release) throw new Error('Nothing to download.');
      await telling(download(release, (token as DownloadToken).signal));
      events.emit('update-downloaded', release);
    },
    quitAndInstall: restart,
  };
  return { updater, createToken: () => new DownloadToken() };
}
