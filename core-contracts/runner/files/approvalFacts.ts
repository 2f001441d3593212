/**
 * What an approval says of the files behind it: a move to the Trash, or the paths that the sandbox kept shut.
 * The words that tell of either are assumed.
 */
import { type JsonRecord, own, readable } from '../../../shared/reading/read.ts';
import { like, object, text } from '../../../shared/reading/values.ts';

const TRASH = /\b(?:to|into) the trash\b|废纸篓/i;
const OPEN_PATHS = /\bopen paths?: (.+)$/i;
const MARKED_PATH = /^(.+) \((read|write)\)$/;
const MAX_PATHS = 16;

const paths = readable(like(/^[^\u0000-\u001f\u007f]{1,1024}$/), { keep: MAX_PATHS });

export interface OpenPaths {
  read: string[];
  write: string[];
  source: 'structured' | 'detail';
  /** The Runner's words name more than could be read. */
  incomplete: boolean;
}
export interface ApprovalRecoverabilityFacts {
  /** Asked every time, and never remembered. */
  outsideRootAction?: 'trash';
  openPaths?: OpenPaths;
}

export function approvalRecoverabilityFacts(
  kind: string,
  subject: JsonRecord,
  detail?: unknown,
): ApprovalRecoverabilityFacts {
  const words = text()(own(subject, 'detail')) ?? text()(detail) ?? '';
  if (kind === 'write_outside_root') {
    const isTrash = own(subject, 'action') === 'trash' || own(subject, 'delete') === true || TRASH.test(words);
    return isTrash ? { outsideRootAction: 'trash' } : {};
  }
  if (kind !== 'sandbox_denied') return {};
  const openPaths = structuredPaths(subject) ?? worded(words);
  return openPaths ? { openPaths } : {};
}

function structuredPaths(subject: JsonRecord): OpenPaths | null {
  const given = object(own(subject, 'openPaths')) ?? {};
  const read = paths(own(given, 'read'));
  const write = paths(own(given, 'write'));
  return read || write ? { read: read ?? [], write: write ?? [], source: 'structured', incomplete: false } : null;
}

function worded(words: string): OpenPaths | null {
  const found: OpenPaths = { read: [], write: [], source: 'detail', incomplete: false };
  for (const piece of (OPEN_PATHS.exec(words)?.[1] ?? '').split(/, */)) {
    const [, path, use] = MARKED_PATH.exec(piece) ?? [];
    if (path && (use === 'read' || use === 'write')) found[use].push(path);
    else if (piece !== '') found.incomplete = true;
  }
  if (found.read.length + found.write.length === 0) return null;
  return { ...found, read: found.read.slice(0, MAX_PATHS), write: found.write.slice(0, MAX_PATHS) };
}
