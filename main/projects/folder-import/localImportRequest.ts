/** What is sent to import a folder, and Core's answer to it. The path of the folder never leaves this computer. */
import { createHmac } from 'node:crypto';
import { basename } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { PRODUCT } from '../../../core-contracts/account/values.ts';
import { PROJECT_WORKSPACE_LOCAL_IMPORT_V1_LIMITS as LIMITS } from '../../../core-contracts/projects/pathPolicy.ts';
import { workspaceCheckpointId, workspaceProjectId } from '../../../core-contracts/projects/projectWorkspace.ts';
import { workspaceDeviceNodeId, workspaceLocalImportId } from '../../../core-contracts/projects/values.ts';
import { exact, list, or, type Read, record } from '../../../shared/reading/read.ts';
import { bool, digest, displayText, int, is, number, text } from '../../../shared/reading/values.ts';
import type { LocalFolderImportSummary } from '../../../window-contract/requests/projects.ts';
import { LocalFolderImportError } from '../../shared/stores/localFolderImportError.ts';
import type { LocalFolderSnapshot, SnapshotEntry } from './folderSnapshot.ts';

/** Changed, it would make every folder a new project. */
const DIGEST_LABEL = 'brell-local-folder-root-1:';
const KEY_BYTES = 32;

/** By it Core knows a folder again, and learns nothing of where it is. */
export function localFolderRootPathDigest(key: Uint8Array, realRoot: string): string {
  if (!(key instanceof Uint8Array) || key.byteLength < KEY_BYTES) {
    throw new LocalFolderImportError('local_folder_key_unavailable', 'The local folder key is unavailable.');
  }
  return createHmac('sha256', key)
    .update(DIGEST_LABEL + realRoot.normalize('NFC'))
    .digest('hex');
}

/** How the folder is called: its name alone, never its path. */
export function labelsOf(rootPath: string): { title: string; rootLabel: string } {
  const name = basename(rootPath).normalize('NFC');
  const fitted = (max: number) => displayText(max)(name) ?? 'folder';
  return { title: fitted(LIMITS.titleChars), rootLabel: fitted(LIMITS.rootLabelChars) };
}

export interface LocalFolderImportRequest {
  title: string;
  rootLabel: string;
  rootPathDigest: string;
  deviceId: string;
  manifest: { fileCount: number; totalBytes: number; ignoredCount: number; truncated: boolean };
  files: SnapshotEntry[];
}

export function buildLocalFolderImportRequest(of: {
  title: string;
  rootLabel: string;
  rootPathDigest: string;
  deviceId: string;
  snapshot: Pick<LocalFolderSnapshot, 'files' | 'manifest'>;
}): LocalFolderImportRequest {
  const { title, rootLabel, rootPathDigest, deviceId, snapshot } = of;
  if (!digest(rootPathDigest) || !digest(deviceId)) {
    throw new LocalFolderImportError('local_import_request_invalid', 'The local folder identity is invalid.');
  }
  const { files } = snapshot;
  const totalBytes = files.reduce((sum, { byteSize }) => sum + byteSize, 0);
  const { ignoredCount, truncated } = snapshot.manifest;
  const manifest = { fileCount: files.length, totalBytes, ignoredCount, truncated };
  return { title, rootLabel, rootPathDigest, deviceId, manifest, files };
}

/** Pieces of this size, then the application has a turn: a large folder would hold up everything for half a second. */
const PIECE_CHARS = 1_000_000;

/** The body as it is signed and sent. */
export async function importBody({ files, ...facts }: LocalFolderImportRequest): Promise<string> {
  const written: string[] = [];
  let piece = 0;
  for (const file of files) {
    const text = JSON.stringify(file);
    written.push(text);
    piece += text.length;
    if (piece < PIECE_CHARS) continue;
    piece = 0;
    await setImmediate();
  }
  return `${JSON.stringify(facts).slice(0, -1)},"files":[${written.join()}]}`;
}

const amount = number(0);
const none = is(null);
const anyText = text(undefined, 0);
const counts = record({
  created: amount,
  updated: amount,
  deleted: amount,
  unchanged: amount,
  omitted: amount,
  preserved: amount,
  conflicts: amount,
});
const answer = record({
  ok: is(true),
  replayed: bool,
  project: record({
    projectId: workspaceProjectId,
    product: is(PRODUCT),
    title: anyText,
    createdAt: or(anyText, ''),
    updatedAt: or(anyText, ''),
    binding: exact({
      domain: is('assistant'),
      runId: none,
      conversationId: none,
      artifactId: none,
      artifactVersionId: none,
    }),
  }),
  origin: record({ kind: is('local_folder'), rootLabel: anyText, deviceNodeId: workspaceDeviceNodeId }),
  import: record({
    type: is('project_workspace.local_folder_import.v1'),
    importId: workspaceLocalImportId,
    projectId: workspaceProjectId,
    deviceNodeId: workspaceDeviceNodeId,
    sequence: int(1),
    createdProject: bool,
    checkpointId: workspaceCheckpointId,
    checkpointCreated: bool,
    createdAt: anyText,
    counts,
    manifest: record({ fileCount: amount, totalBytes: amount, ignoredCount: amount, truncated: bool }),
    conflicts: list(record({ relativePath: anyText, kind: anyText })),
    conflictsTruncated: or(is(true), false),
  }),
});

/** `projectId`: of the project that was synced again; null for a first import. */
export function parseLocalFolderImportResponse(
  value: unknown,
  { deviceNodeId, projectId }: { deviceNodeId: string; projectId: string | null },
): Omit<LocalFolderImportSummary, 'unnamed'> {
  const got = answer(value);
  const isOurs = (told: Read<typeof answer>) =>
    told.origin.deviceNodeId === deviceNodeId &&
    told.import.deviceNodeId === deviceNodeId &&
    told.import.projectId === told.project.projectId &&
    (projectId === null || projectId === told.project.projectId);
  if (!got || !isOurs(got)) {
    const message = 'VeskBrell returned an invalid local folder import.';
    throw new LocalFolderImportError('local_import_response_invalid', message);
  }
  const { project, origin, replayed } = got;
  const { importId, sequence, createdProject, checkpointId, checkpointCreated, createdAt } = got.import;
  const { conflicts, conflictsTruncated, manifest } = got.import;
  return {
    projectId: project.projectId,
    title: project.title,
    rootLabel: origin.rootLabel,
    createdProject,
    replayed,
    importId,
    sequence,
    checkpointId,
    checkpointCreated,
    importedAt: createdAt,
    counts: got.import.counts,
    conflicts,
    conflictsTruncated,
    manifest,
    project: {
      projectId: project.projectId,
      title: project.title,
      createdAt: project.createdAt,
      updatedAt: project.updatedAt,
    },
  };
}
