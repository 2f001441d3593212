/** Takes along the files that a person has copied elsewhere and pastes here: named by the clipboard, never by the page. */
import type { Stats } from 'node:fs';
import fs from 'node:fs/promises';
import { basename, isAbsolute, relative, resolve, sep } from 'node:path';
import type { PastedItem, PastedPathsAnswer } from '../../../window-contract/requests/attachments.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { displayPath, isInside } from '../../shared/files/fileNames.ts';
import { readWithin } from '../../shared/files/readWithin.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import { mimeTypeFromPath } from '../fileMimeTypes.ts';
import { sensitiveRefusalCode } from './attachmentPathPolicy.ts';
import { attachmentDescribeErrorCode, attachmentReadHint } from './attachmentReadability.ts';
import { type ClipboardLike, PASTED_PATH_LIMITS, readClipboardPaths } from './clipboardPaths.ts';
import { resolveNamesInRoot } from './namesInFolder.ts';

export interface PastedPathDeps {
  clipboard: ClipboardLike;
  platform: NodeJS.Platform;
  homeDir: string;
  gesture: { consume(): boolean };
  sensitivePathReason(path: string): string | null;
}

/** Where the person's own files lie: their home folder, or a disk that they put in. Null for any other path. */
function ownRootOf(path: string, homeDir: string): string | null {
  const homes = [homeDir, realPathOf(homeDir) ?? homeDir].map(home => resolve(home));
  return homes.find(home => isInside(home, path)) ?? /^(\/Volumes\/[^/]+)\/./.exec(path)?.[1] ?? null;
}
export const pastedPathInAllowedRoot = (path: string, homeDir: string): boolean => ownRootOf(path, homeDir) !== null;

type Refused = PastedPathsAnswer['refused'][number];
type Found = { name: string; path: string; stats: Stats };

/** What lies there, if it may be attached. Nothing is read yet. */
async function look(path: string, deps: PastedPathDeps): Promise<Found | Refused> {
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
    if (!stats.isFile() && !stats.isDirectory()) return refuse('attachment_path_not_regular');
    const hint = attachmentReadHint(real, stats, deps.platform);
    return hint ? refuse(hint) : { name, path: real, stats };
  } catch (error) {
    return refuse(attachmentDescribeErrorCode(error) ?? 'unreadable');
  }
}

async function take(path: string, maxBytes: number, deps: PastedPathDeps): Promise<PastedItem | Refused> {
  const found = await look(path, deps);
  if ('code' in found) return found;
  const { name, path: real, stats } = found;
  const shown = displayPath(real, deps.homeDir);
  if (stats.isDirectory()) return { kind: 'folder', name, path: real, shown };
  const mimeType = mimeTypeFromPath(real);
  const file = { kind: 'file', name, path: real, shown, size: stats.size, mimeType } as const;
  // A link may have taken the place of a folder since it was looked at.
  const root = ownRootOf(real, deps.homeDir)!;
  const read = await readWithin(root, relative(root, real).split(sep), maxBytes);
  if (read?.state === 'found') return { ...file, bytes: read.bytes };
  if (read?.state === 'refused' && read.code === 'too_large') return { ...file, tooLarge: true };
  return { name, code: attachmentDescribeErrorCode(read) ?? 'unreadable' };
}

const NO_FILES: Refusal = { success: false, code: 'pasted_paths_none', error: 'The clipboard names no files.' };
const NOT_PASTED: Refusal = {
  success: false,
  code: 'paste_gesture_required',
  error: 'Paste again to add the files themselves.',
};

export async function resolvePastedPaths(
  { maxBytes }: { maxBytes: number },
  deps: PastedPathDeps,
): Promise<PastedPathsAnswer | Refusal> {
  // Before anything is awaited: the step belongs to this request.
  const hasPasted = deps.gesture.consume();
  const found = await readClipboardPaths(deps.clipboard, deps.platform);
  if (!found) return NO_FILES;
  if (!hasPasted) return NOT_PASTED;
  const bound = Math.min(maxBytes, PASTED_PATH_LIMITS.maxFileBytes);
  const answer: PastedPathsAnswer = { success: true, items: [], refused: [] };
  for (const path of found.paths) {
    const taken = await take(path, bound, deps);
    if ('kind' in taken) answer.items.push(taken);
    else answer.refused.push(taken);
  }
  return answer;
}

export interface PastedDocuments {
  /** Of the files that came with the paste itself. */
  pagePaths: readonly string[];
  /** The real folder of the conversation's project. Its runs read there anyway, so inside it no paste has to be proven. */
  projectRoot: string | null;
}

/** For documents that stay here: nothing of them is read in this process. */
export async function resolvePastedDocuments(
  { pagePaths, projectRoot }: PastedDocuments,
  deps: PastedPathDeps,
): Promise<{ success: true; paths: string[]; refused: Refused[] } | Refusal> {
  const hasPasted = deps.gesture.consume();
  const copied = await readClipboardPaths(deps.clipboard, deps.platform);
  const given = [...(copied?.paths ?? []), ...pagePaths];
  const isNamed = given.length === 0 && projectRoot !== null;
  const named = isNamed ? await resolveNamesInRoot(await deps.clipboard.readText().catch(() => ''), projectRoot) : [];
  const paths = [...new Set([...given, ...named])].slice(0, PASTED_PATH_LIMITS.maxPaths);
  if (paths.length === 0) return NO_FILES;
  if (!hasPasted && projectRoot === null) return NOT_PASTED;
  const answer = { success: true as const, paths: [] as string[], refused: [] as Refused[] };
  for (const path of paths) {
    const found = await look(path, deps);
    if ('code' in found) answer.refused.push(found);
    else if (projectRoot !== null && !isInside(projectRoot, found.path)) {
      answer.refused.push({ name: found.name, code: 'attachment_path_outside_project' });
    } else if (found.stats.isDirectory()) {
      answer.refused.push({ name: found.name, code: 'device_local_format_unsupported' });
    } else answer.paths.push(found.path);
  }
  return answer;
}
