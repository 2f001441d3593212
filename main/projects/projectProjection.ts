/**
 * Core's projects as the window lists them, with what only this computer knows of their folders. No path of this computer is
 * ever among it.
 */
import { PRODUCT } from '../../core-contracts/account/values.ts';
import { workspaceProjectId } from '../../core-contracts/projects/projectWorkspace.ts';
import { workspaceDeviceNodeId } from '../../core-contracts/projects/values.ts';
import { isRecord, type JsonRecord, orNull, own, record } from '../../shared/reading/read.ts';
import { canonical, id, int, oneOf, text } from '../../shared/reading/values.ts';
import type {
  DeviceFolderBinding,
  ProjectFileEntry,
  ProjectFileListing,
  ProjectSummary,
} from '../../window-contract/requests/projects.ts';
import type { LocalFolderInfo } from './folder-import/folderBindings.ts';

export type LocalFolderFor = (projectId: string) => LocalFolderInfo | null;

const BINDING_KEYS = ['domain', 'runId', 'conversationId', 'artifactId', 'artifactVersionId'];

export const isLocalFolderProjectBinding = (binding: unknown): boolean =>
  isRecord(binding) &&
  Object.keys(binding).length === BINDING_KEYS.length &&
  BINDING_KEYS.every(key => own(binding, key) === (key === 'domain' ? 'assistant' : null));

export const isBrellAssistantProjectBinding = (binding: unknown): boolean =>
  isLocalFolderProjectBinding(binding) ||
  (isRecord(binding) && own(binding, 'domain') === 'assistant' && text()(own(binding, 'conversationId')) !== undefined);

const timeOf = (value: unknown) => (typeof value === 'string' ? Date.parse(value) : Number.NaN);
const orNullTime = (value: string | null) => {
  const at = timeOf(value);
  return Number.isNaN(at) ? null : at;
};
const lifecycle = oneOf(['active', 'archived']);
const storage = oneOf(['device', 'cloud']);

export function canonicalProjectSummary(project: unknown, localFolderFor: LocalFolderFor = () => null): ProjectSummary {
  const told = isRecord(project) ? project : {};
  const projectId = workspaceProjectId(told['projectId']);
  const isOurs =
    told['type'] === 'project_workspace.v1' &&
    told['product'] === PRODUCT &&
    isBrellAssistantProjectBinding(told['binding']);
  if (!isOurs || !projectId) throw new Error('Project Workspace crossed the VeskBrell Assistant boundary.');
  const state = lifecycle(told['lifecycle']);
  return {
    id: projectId,
    label: text()(told['title']) ?? '',
    createdAt: timeOf(told['createdAt']),
    updatedAt: timeOf(told['updatedAt']),
    rootPath: null,
    ...(state && { lifecycle: state }),
    ...(isLocalFolderProjectBinding(told['binding']) && {
      localFolder: folderOf(localFolderFor(projectId), told['localFolder']),
    }),
  };
}

function folderOf(info: LocalFolderInfo | null, block: unknown): NonNullable<ProjectSummary['localFolder']> {
  const wasImportedHere = info !== null && info.source !== 'runner';
  const told = isRecord(block) ? block : {};
  const storageLocation = storage(told['storageLocation']);
  const deviceNodeId = workspaceDeviceNodeId(told['deviceNodeId']);
  return {
    rootLabel: info?.rootLabel ?? null,
    onThisDevice: wasImportedHere,
    writeBackEnabled: wasImportedHere,
    lastImportAt: wasImportedHere ? orNullTime(info.lastImportAt) : null,
    ...(wasImportedHere && info.localChangesPending && { localChangesPending: true as const }),
    ...(wasImportedHere && info.isBehind && { isBehind: true as const }),
    ...(wasImportedHere && info.isAway && { isAway: true as const }),
    ...(wasImportedHere && info.keptFiles?.length && { keptFiles: info.keptFiles }),
    ...(wasImportedHere && info.unheldFiles?.length && { unheldFiles: info.unheldFiles }),
    ...(info && { source: info.source ?? 'import' }),
    ...(storageLocation && { storageLocation }),
    ...(deviceNodeId && { deviceNodeId }),
  };
}

const originOf = (hydrate: JsonRecord): JsonRecord | null => {
  const origin = own(hydrate, 'origin');
  return isRecord(origin) && own(origin, 'kind') === 'local_folder' ? origin : null;
};

/** Only the computer of the folder has its files. */
export function isDeviceFolderHydrate(hydrate: unknown): boolean {
  const origin = isRecord(hydrate) ? originOf(hydrate) : null;
  return origin !== null && ['storageLocation', 'filesAuthority'].some(key => own(origin, key) === 'device');
}

const binding = record({ bindingId: id('workspace_binding'), rootId: id('local_root') });

export function deviceFolderBinding(hydrate: unknown): DeviceFolderBinding | null {
  const origin = isRecord(hydrate) && isDeviceFolderHydrate(hydrate) ? originOf(hydrate) : null;
  const bound = binding(origin);
  const told = own(origin ?? {}, 'generation');
  const generation = int(1)(typeof told === 'string' && told.trim() !== '' ? Number(told) : told);
  const nodeId = workspaceDeviceNodeId(own(origin ?? {}, 'deviceNodeId'));
  return bound && generation ? { ...bound, generation, ...(nodeId && { nodeId }) } : null;
}

const isInside = (path: unknown): path is string =>
  typeof path === 'string' && path.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..');

export interface Placeholder {
  relativePath: string;
  byteSize: number;
  mediaType: string;
}

/** Files of the folder that the latest snapshot only named. */
export function localFolderPlaceholders(hydrate: unknown): Placeholder[] {
  const listed = own((isRecord(hydrate) && originOf(hydrate)) || {}, 'placeholders');
  return (Array.isArray(listed) ? listed : []).flatMap((one: unknown) => {
    const relativePath = isRecord(one) ? own(one, 'relativePath') : null;
    if (!isRecord(one) || !isInside(relativePath)) return [];
    const byteSize = int()(own(one, 'byteSize')) ?? 0;
    return [{ relativePath, byteSize, mediaType: text()(own(one, 'mediaType')) ?? 'application/octet-stream' }];
  });
}

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);
const fileShape = record({ relativePath: text(), currentFileVersionId: orNull(canonical()) });

/** The files under a folder of the project, at every depth; '' is the project itself. */
export function canonicalProjectFileEntries(
  hydrate: unknown,
  projectId: string,
  relativePath: string,
): ProjectFileListing {
  const told = isRecord(hydrate) ? hydrate : {};
  const { project, files, fileVersions } = told;
  const held = isRecord(project) ? project : {};
  const isOne =
    held['projectId'] === projectId &&
    held['product'] === PRODUCT &&
    isBrellAssistantProjectBinding(held['binding']) &&
    Array.isArray(files) &&
    Array.isArray(fileVersions) &&
    isRecord(own(told, 'origin')) === isLocalFolderProjectBinding(held['binding']);
  if (!isOne) throw new Error('Project Workspace hydrate is invalid.');
  const summary = canonicalProjectSummary(project);
  const prefix = relativePath.replace(/\/$/, '');
  const listing = { project: summary, relativePath: prefix };
  if (isDeviceFolderHydrate(hydrate)) {
    const deviceBinding = deviceFolderBinding(hydrate);
    return { ...listing, entries: [], filesAuthority: 'device', ...(deviceBinding && { deviceBinding }) };
  }
  const isWithin = (path: string) => prefix === '' || path === prefix || path.startsWith(`${prefix}/`);
  const sizes = new Map(
    fileVersions.filter(isRecord).map(version => [own(version, 'fileVersionId'), int()(own(version, 'byteLength'))]),
  );
  const entries = new Map<string, ProjectFileEntry>();
  for (const file of files) {
    const read = isRecord(file) && own(file, 'lifecycle') === 'active' ? fileShape(file) : undefined;
    if (!read || !isWithin(read.relativePath)) continue;
    const size = sizes.get(read.currentFileVersionId);
    entries.set(read.relativePath, {
      name: nameOf(read.relativePath),
      relativePath: read.relativePath,
      type: 'file',
      ...(size !== undefined && { size }),
      modified: timeOf(own(file as JsonRecord, 'updatedAt')),
    });
  }
  for (const { relativePath: path, byteSize: size, mediaType } of localFolderPlaceholders(hydrate)) {
    if (!isWithin(path) || entries.has(path)) continue;
    entries.set(path, { name: nameOf(path), relativePath: path, type: 'file', size, omitted: true, mediaType });
  }
  const sorted = [...entries.values()].sort((a, b) => (a.relativePath < b.relativePath ? -1 : 1));
  return { ...listing, entries: sorted, filesAuthority: 'core' };
}
