/** Which files a state of a project has, what Core last knew of them in the folder, and their content. */
import { createHash } from 'node:crypto';
import { deviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { projectWorkspaceLocalImportPathViolation } from '../../../core-contracts/projects/pathPolicy.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { count, digest, id } from '../../../shared/reading/values.ts';
import type { WriteBack } from '../folder-import/localFolderProjects.ts';
import { DesktopProjectSaveError } from './saveFailures.ts';

export const DESKTOP_PROJECT_SAVE_LIMITS = Object.freeze({
  files: 2_000,
  fileBytes: 20 * 1024 * 1024,
  totalBytes: 64 * 1024 * 1024,
  receiptFiles: 2_000,
});
const LIMITS = DESKTOP_PROJECT_SAVE_LIMITS;
/** The name of a file that waits for its place. */
export const DESKTOP_PROJECT_SAVE_TEMP = /^\..+\.vesk-save-[a-f0-9]{12}\.tmp$/s;

export type ProjectFileSaveEntry = {
  path: string;
  /** The only content that may be replaced or deleted. */
  previousDigest: string | null;
} & (
  | { action: 'delete' }
  | { action: 'write'; fileId: string; fileVersionId: string; contentDigest: string; byteLength: number | null }
);
export type WrittenEntry = Extract<ProjectFileSaveEntry, { action: 'write' }>;

const fileId = id('workspace_file');
const fileVersionId = id('workspace_file_version');
const invalid = () => new DesktopProjectSaveError('writeFailed', 'The save manifest is invalid.');

export function validateProjectRelativePath(value: unknown): string {
  const path = typeof value === 'string' ? value : '';
  const violation = projectWorkspaceLocalImportPathViolation(path);
  if (violation) throw new DesktopProjectSaveError('pathRejected', `Path is not allowed (${violation.reason}).`);
  if (DESKTOP_PROJECT_SAVE_TEMP.test(path.slice(path.lastIndexOf('/') + 1))) {
    throw new DesktopProjectSaveError('pathRejected', 'Path is reserved.');
  }
  return path;
}

export function manifestEntry(value: unknown): ProjectFileSaveEntry {
  if (!isRecord(value)) throw invalid();
  const path = validateProjectRelativePath(own(value, 'path') ?? own(value, 'relativePath'));
  const previous = own(value, 'previousDigest') ?? null;
  const previousDigest = previous === null ? null : digest(previous);
  const action = own(value, 'action') ?? 'write';
  if (previousDigest === undefined) throw invalid();
  if (action === 'delete') return { path, action, previousDigest };
  const size = own(value, 'byteLength');
  const read = {
    fileId: fileId(own(value, 'fileId')),
    fileVersionId: fileVersionId(own(value, 'fileVersionId')),
    contentDigest: digest(own(value, 'contentDigest')),
    byteLength: size === undefined ? null : count(size),
  };
  if (action !== 'write' || Object.values(read).includes(undefined)) throw invalid();
  return { path, action, previousDigest, ...(read as Pick<WrittenEntry, keyof typeof read>) };
}

/** What each path held at a checkpoint. */
export function checkpointDigests(checkpoint: unknown): Map<string, string> {
  const entries = isRecord(checkpoint) ? own(checkpoint, 'entries') : null;
  const found = new Map<string, string>();
  for (const entry of Array.isArray(entries) ? entries : []) {
    const path = isRecord(entry) ? own(entry, 'relativePath') : null;
    const held = isRecord(entry) ? digest(own(entry, 'contentDigest')) : undefined;
    if (typeof path === 'string' && held !== undefined) found.set(path, held);
  }
  return found;
}

/** What the folder held when it and Core last agreed, for a manifest that does not say so itself. */
function lastKnown(checkpoints: readonly JsonRecord[], upTo: number, writeBack: WriteBack | null) {
  const imported = checkpoints.findLastIndex((one, at) => at < upTo && isImport(one));
  const saved = checkpoints.findIndex(one => own(one, 'checkpointId') === writeBack?.checkpointId);
  if (writeBack && (imported < 0 || saved >= imported)) return new Map(Object.entries(writeBack.digests));
  return checkpointDigests(checkpoints[imported]);
}

/** It commits without a set of changes. */
const isImport = (checkpoint: JsonRecord) => (own(checkpoint, 'changesetId') ?? null) === null;

export type CoreGet = (path: string) => Promise<unknown>;

export async function resolveProjectFileSaveManifest(
  task: JsonRecord,
  { coreGet, lastWriteBack }: { coreGet: CoreGet; lastWriteBack(projectId: string): WriteBack | null },
): Promise<{
  projectId: string;
  checkpointId: string;
  entries: ProjectFileSaveEntry[];
  /** What the folder has got or told since this state, as after a receipt that never arrived. */
  overtakenBy: 'import' | 'save' | null;
  /** The paths of which it knows better by now. */
  outdated: ReadonlySet<string>;
}> {
  const projectId = String(own(task, 'projectId') ?? '');
  const checkpointId = String(own(task, 'checkpointId') ?? '');
  const path = deviceRoutes.workspaceHydrate.pathOrNull({ projectId });
  if (path === null) throw invalid();
  const answer = await coreGet(path);
  const hydrate = isRecord(answer) ? own(answer, 'hydrate') : null;
  const listed = isRecord(hydrate) ? own(hydrate, 'checkpoints') : null;
  const checkpoints = (Array.isArray(listed) ? listed : []).filter(isRecord);
  const at = checkpoints.findIndex(one => own(one, 'checkpointId') === checkpointId);
  const rows = at < 0 ? null : own(checkpoints[at]!, 'entries');
  if (!Array.isArray(rows) || rows.length > LIMITS.files) throw invalid();
  const writeBack = lastWriteBack(projectId);
  const known = lastKnown(checkpoints, at, writeBack);
  const entries = rows.map(row => {
    const entry = manifestEntry(row);
    const isSaid = isRecord(row) && Object.hasOwn(row, 'previousDigest');
    return isSaid ? entry : { ...entry, previousDigest: known.get(entry.path) ?? null };
  });
  const paths = new Set(entries.map(one => one.path));
  const bytes = entries.map(one => (one.action === 'write' ? (one.byteLength ?? 0) : 0));
  const isTooLarge =
    bytes.some(size => size > LIMITS.fileBytes) || bytes.reduce((sum, size) => sum + size, 0) > LIMITS.totalBytes;
  if (paths.size < entries.length || isTooLarge) throw invalid();
  const imported = checkpoints.findLastIndex(isImport);
  const saved = checkpoints.findIndex(one => own(one, 'checkpointId') === writeBack?.checkpointId);
  const overtakenBy = Math.max(imported, saved) <= at ? null : imported > saved ? 'import' : 'save';
  const since = overtakenBy && checkpointDigests(checkpoints[Math.max(imported, saved)]);
  const isOutdated = (entry: ProjectFileSaveEntry) =>
    since?.get(entry.path) !== (entry.action === 'write' ? entry.contentDigest : undefined);
  const outdated = new Set(since && entries.filter(isOutdated).map(entry => entry.path));
  return { projectId, checkpointId, entries, overtakenBy, outdated };
}

export async function fetchProjectFileContent(
  projectId: string,
  entry: WrittenEntry,
  coreGet: CoreGet,
): Promise<Uint8Array> {
  const { fileId, fileVersionId, contentDigest, byteLength } = entry;
  const path = deviceRoutes.workspaceFile.path({ projectId, workspaceFileId: fileId, fileVersionId });
  const answer = await coreGet(path).catch((error: unknown) => {
    const code = error instanceof Error && 'code' in error ? String(error.code) : 'core_error';
    throw new DesktopProjectSaveError('writeFailed', `File content could not be read (${code}).`);
  });
  const content = isRecord(answer) ? own(answer, 'content') : null;
  const data = isRecord(content) ? own(content, 'data') : null;
  const isAsked =
    isRecord(content) &&
    own(content, 'encoding') === 'base64' &&
    own(content, 'fileVersionId') === fileVersionId &&
    own(content, 'contentDigest') === contentDigest;
  if (!isAsked || typeof data !== 'string') {
    throw new DesktopProjectSaveError('writeFailed', 'VeskBrell returned content for another file version.');
  }
  const bytes = Buffer.from(data, 'base64');
  const told = count(own(content, 'byteLength'));
  const isWhole =
    bytes.length <= LIMITS.fileBytes &&
    createHash('sha256').update(bytes).digest('hex') === contentDigest &&
    (byteLength === null || byteLength === bytes.length) &&
    (told === undefined || told === bytes.length);
  if (!isWhole) throw new DesktopProjectSaveError('writeFailed', 'File content failed integrity verification.');
  return bytes;
}
