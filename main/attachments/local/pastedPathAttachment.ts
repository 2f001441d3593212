/** Takes along the files that a person has copied elsewhere and pastes here: named by the clipboard, never by the page. */
import fs from 'node:fs/promises';
import { basename, isAbsolute, resolve, sep } from 'node:path';
import type { PastedItem, PastedPathsAnswer } from '../../../window-contract/requests/attachments.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { readRegular } from '../../shared/files/readRegular.ts';
import { mimeTypeFromPath } from '../fileMimeTypes.ts';
import { realPathOf, sensitiveRefusalCode } from './attachmentPathPolicy.ts';
import { attachmentDescribeErrorCode, attachmentReadHint } from './attachmentReadability.ts';
import { type ClipboardLike, PASTED_PATH_LIMITS, readClipboardPaths } from './clipboardPaths.ts';

export interface PastedPathDeps {
  clipboard: ClipboardLike;
  platform: NodeJS.Platform;
  homeDir: string;
  gesture: { consume(): boolean };
  sensitivePathReason(path: string): string | null;
}

const isBelow = (folder: string, path: string) => path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

/** Files of the person's own: in their home folder, or on a disk that they put in. */
export const pastedPathInAllowedRoot = (path: string, homeDir: string): boolean =>
  [homeDir, realPathOf(homeDir) ?? homeDir].some(home => isBelow(resolve(home), path)) ||
  /^\/Volumes\/[^/]+\/./.test(path);

async function take(
  path: string,
  maxBytes: number,
  deps: PastedPathDeps,
): Promise<PastedItem | { name: string; code: string }> {
  const name = basename(path);
  const refuse = (code: string) => ({ name, code });
  if (!isAbsolute(path) || path.includes('\0') || path.length > PASTED_PATH_LIMITS.maxPathChars) {
    return refuse('attachment_path_invalid');
  }
  const written = resolve(path);
  const real = realPathOf(written);
  if (real === null) return refuse('attachment_path_missing');
  const isOwn = [written, real].every(form => pastedPathInAllowedRoot(form, deps.homeDir));
  if (!isOwn) return refuse('attachment_path_outside');
  const reason = deps.sensitivePathReason(written);
  if (reason !== null) return refuse(sensitiveRefusalCode(reason));
  try {
    const stats = await fs.stat(real);
    if (stats.isDirectory()) return { kind: 'folder', name, path: real };
    if (!stats.isFile()) return refuse('attachment_path_not_regular');
    const hint = attachmentReadHint(real, stats, deps.platform);
    if (hint) return refuse(hint);
    const file = { kind: 'file', name, path: real, size: stats.size, mimeType: mimeTypeFromPath(real) } as const;
    const read = await readRegular(real, maxBytes);
    if (read.state === 'found') return { ...file, bytes: read.bytes };
    return read.state === 'refused' && read.code === 'too_large' ? { ...file, tooLarge: true } : refuse('unreadable');
  } catch (error) {
    return refuse(attachmentDescribeErrorCode(error) ?? 'unreadable');
  }
}

export async function resolvePastedPaths(
  { maxBytes }: { maxBytes: unknown },
  deps: PastedPathDeps,
): Promise<PastedPathsAnswer | Refusal> {
  // Before anything is awaited: the step belongs to this request.
  const hasPasted = deps.gesture.consume();
  const found = await readClipboardPaths(deps.clipboard, deps.platform);
  if (!found) return { success: false, code: 'pasted_paths_none', error: 'The clipboard names no files.' };
  if (!hasPasted) {
    return { success: false, code: 'paste_gesture_required', error: 'Paste again to add the files themselves.' };
  }
  const asked = Number(maxBytes);
  const bound = Math.min(Number.isFinite(asked) ? Math.max(0, asked) : 0, PASTED_PATH_LIMITS.maxFileBytes);
  const answer: PastedPathsAnswer = { success: true, items: [], refused: [] };
  for (const path of found.paths) {
    const taken = await take(path, bound, deps);
    if ('kind' in taken) answer.items.push(taken);
    else answer.refused.push(taken);
  }
  return answer;
}
