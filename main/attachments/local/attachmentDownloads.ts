/** Saves attachments of a conversation in the folder for downloads, never over another file, and shows them there. */
import { constants } from 'node:fs';
import fs from 'node:fs/promises';
import { dirname, extname, isAbsolute, join } from 'node:path';
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { ATTACHMENT_BYTES_MAX } from '../../../core-contracts/attachments/attachment.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { BodyError, boundedPieces, boundedText } from '../../../shared/boundedBody.ts';
import { coreErrorCode } from '../../../shared/coreErrorBody.ts';
import { parsedJson } from '../../../shared/json.ts';
import { byteLength } from '../../../shared/reading/values.ts';
import type {
  AttachmentDownloadAsked,
  AttachmentDownloadProgress,
} from '../../../window-contract/requests/attachments.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { fitsWindows } from '../../shared/files/fileNames.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import { renameFile } from '../../shared/files/renameFile.ts';
import { partialName } from '../../shared/files/stagedFiles.ts';
import type { RevealablePathRegistry } from './revealablePaths.ts';

/** With room for a number within what file systems take. */
const NAME_MAX_BYTES = 240;
const EXTENSION_MAX_BYTES = 16;
const NUMBERS = 1_000;
const IDLE_MS = 60_000;
const PROGRESS_EVERY_MS = 100;

const INVISIBLE = /[\u0000-\u001f\u007f-\u009f\u200b-\u200f\u202a-\u202e\u2066-\u2069\ufeff]/g;

export function safeDownloadFileName(raw: unknown): string {
  const last = (typeof raw === 'string' ? raw.normalize('NFC') : '').split(/[/\\]/).at(-1)!;
  const plain = last
    .replace(INVISIBLE, '')
    .replace(/[:*?"<>|]/g, '_')
    .replace(/\s+/g, ' ')
    .trim();
  // No hidden files, and none that Windows would name otherwise.
  const bare = plain.replace(/^[.\s]+/, '').replace(/[.\s]+$/, '');
  if (bare === '') return 'attachment';
  const name = fitsWindows(bare) ? bare : `_${bare}`;
  if (byteLength(name) <= NAME_MAX_BYTES) return name;
  const dot = name.lastIndexOf('.');
  const ending = dot < 0 ? '' : name.slice(dot);
  const kept = ending.length > 1 && byteLength(ending) <= EXTENSION_MAX_BYTES ? ending : '';
  const stem = [...name.slice(0, name.length - kept.length)];
  while (stem.length > 0 && byteLength(stem.join('')) + byteLength(kept) > NAME_MAX_BYTES) stem.pop();
  return (stem.join('').trim() || 'attachment') + kept;
}

const codeError = (code: string) => Object.assign(new Error(code), { code });
const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW = 0 } = constants;

/** Makes an empty file of that name, or of the next free one, and answers its place: `report.pdf`, `report (1).pdf`. */
export async function reserveDownloadPath(dir: string, name: string, fsImpl: Pick<typeof fs, 'open'> = fs) {
  const ending = extname(name);
  const stem = name.slice(0, name.length - ending.length);
  for (let number = 0; number < NUMBERS; number++) {
    const path = join(dir, number === 0 ? name : `${stem} (${number})${ending}`);
    if (dirname(path) !== join(dir)) throw codeError('attachment_download_path_refused');
    try {
      const file = await fsImpl.open(path, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0o644);
      await file.close();
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  throw codeError('attachment_download_name_exhausted');
}

export async function removeQuietly(filePath: string, onlyIfEmpty = false): Promise<void> {
  if (filePath === '') return;
  try {
    const stats = await fs.lstat(filePath);
    if (stats.isFile() && (!onlyIfEmpty || stats.size === 0)) await fs.unlink(filePath);
  } catch {
    // It is gone already.
  }
}

export interface AttachmentDownloadsOptions {
  bffBaseUrl: string;
  /** The empty text when nobody is signed in. */
  userToken(): string;
  scopeHeaders(conversationId: string): Record<string, string>;
  downloadsDir(): string;
  revealable: RevealablePathRegistry;
  sensitivePathReason(path: string): string | null;
  showItemInFolder(path: string): void;
  fetch?: Fetch;
}

const refused = (error: string): Refusal => ({ success: false, error, code: error });
const FAULTS: Readonly<Record<string, string>> = {
  ENOSPC: 'attachment_download_disk_full',
  EDQUOT: 'attachment_download_disk_full',
  ENOENT: 'attachment_download_folder_missing',
  EACCES: 'attachment_download_not_permitted',
  EPERM: 'attachment_download_not_permitted',
  EROFS: 'attachment_download_not_permitted',
};

export class AttachmentDownloads {
  readonly #options: AttachmentDownloadsOptions;
  readonly #active = new Map<string, AbortController>();

  constructor(options: AttachmentDownloadsOptions) {
    this.#options = options;
  }

  /** The whole file or nothing: one that broke off in the middle is removed. */
  async download(
    file: AttachmentDownloadAsked,
    onProgress: (progress: AttachmentDownloadProgress) => void,
    signal?: AbortSignal,
  ): Promise<{ success: true; path: string; name: string } | Refusal> {
    const { bffBaseUrl, userToken, scopeHeaders, downloadsDir, revealable, fetch = globalThis.fetch } = this.#options;
    const { downloadId, attachmentId, conversationId } = file;
    if (this.#active.has(downloadId)) return refused('attachment_download_invalid');
    const token = userToken();
    if (token === '') return refused('not_signed_in');
    const controller = new AbortController();
    this.#active.set(downloadId, controller);
    const given = AbortSignal.any([controller.signal, ...(signal ? [signal] : [])]);
    let path = '';
    let partial = '';
    try {
      const answer = await fetch(bffBaseUrl + attachmentRoutes.content.path({ attachmentId }), {
        // Compressed on the way, it would not have the length that it is said to have.
        headers: { Authorization: `Bearer ${token}`, 'Accept-Encoding': 'identity', ...scopeHeaders(conversationId) },
        redirect: 'error',
        signal: given,
      });
      if (!answer.ok) {
        const code = coreErrorCode(parsedJson(await boundedText(answer, { max: 8_192 }).catch(() => '')));
        return refused(code ?? `http_${answer.status}`);
      }
      const totalBytes = Number(answer.headers.get('content-length') ?? 0);
      const name = safeDownloadFileName(file.name);
      const folder = downloadsDir();
      // Some people have never downloaded anything. A disk that is away is not made up for, though.
      await fs.mkdir(folder).catch(() => {});
      // Only a whole file gets the name, and no empty one takes it before: this process may end at any moment.
      partial = join(folder, partialName());
      const into = await fs.open(partial, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0o644);
      let receivedBytes = 0;
      let told = Number.NEGATIVE_INFINITY;
      try {
        for await (const piece of boundedPieces(answer, { max: ATTACHMENT_BYTES_MAX, idleMs: IDLE_MS })) {
          await into.writeFile(piece);
          receivedBytes += piece.byteLength;
          if (receivedBytes !== totalBytes && performance.now() - told < PROGRESS_EVERY_MS) continue;
          told = performance.now();
          onProgress({ downloadId, receivedBytes, totalBytes });
        }
        if (totalBytes > 0 && receivedBytes !== totalBytes) throw codeError('attachment_download_incomplete');
        given.throwIfAborted();
        await into.sync();
      } finally {
        await into.close();
      }
      path = await reserveDownloadPath(folder, name);
      await renameFile(partial, path);
      revealable.note(path);
      const written = path;
      path = '';
      return { success: true, path: written, name: written.slice(dirname(written).length + 1) };
    } catch (error) {
      if (given.aborted) return refused('attachment_download_cancelled');
      const { code = '' } = error as NodeJS.ErrnoException;
      if (error instanceof BodyError) return refused('attachment_download_incomplete');
      return refused(FAULTS[code] ?? (code.startsWith('attachment_') ? code : 'attachment_download_failed'));
    } finally {
      this.#active.delete(downloadId);
      await removeQuietly(partial);
      await removeQuietly(path, true);
    }
  }

  cancel({ downloadId }: Pick<AttachmentDownloadAsked, 'downloadId'>): { success: true } | Refusal {
    const controller = this.#active.get(downloadId);
    if (!controller) return refused('attachment_download_not_active');
    controller.abort();
    return { success: true };
  }
  cancelAll(): void {
    for (const controller of this.#active.values()) controller.abort();
  }

  async reveal({ path }: { path: string }): Promise<{ success: true } | Refusal> {
    const { revealable, sensitivePathReason, showItemInFolder } = this.#options;
    if (!isAbsolute(path)) return refused('attachment_reveal_path_invalid');
    const real = realPathOf(path);
    if (real === null) return refused('attachment_reveal_missing');
    if (!revealable.has(real)) return refused('attachment_reveal_not_known');
    const stats = await fs.stat(real).catch(() => null);
    if (!stats) return refused('attachment_reveal_missing');
    if (!stats.isFile() && !stats.isDirectory()) return refused('attachment_reveal_not_known');
    if (sensitivePathReason(path) !== null || sensitivePathReason(real) !== null) {
      return refused('attachment_reveal_refused');
    }
    try {
      showItemInFolder(real);
      return { success: true };
    } catch {
      return refused('attachment_reveal_failed');
    }
  }
}
