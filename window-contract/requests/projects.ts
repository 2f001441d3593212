/** Projects at Core, and folders of this computer that were imported into them. */
import {
  type ProjectRulesOperation,
  type ProjectRulesRequest,
  projectRulesRequest,
} from '../../core-adapter/projects/projectRulesContract.ts';
import { hexId } from '../../core-contracts/ids.ts';
import { workspaceProjectId } from '../../core-contracts/projects/projectWorkspace.ts';
import { artifactFactRoutes } from '../../core-contracts/projects/routes.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { defaulted, isRecord, orNull, record, to, where } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { idOrNull, pathOrNull, routed, tried } from './arguments.ts';
import { event } from './group.ts';
import { guardedRequest, type IpcAnswer, type Refusal, refusedWith, request } from './request.ts';

export interface ProjectSummary {
  id: string;
  label: string;
  /** Not a number where Core does not say. */
  createdAt: number;
  updatedAt: number;
  /** The window never learns where a folder lies. */
  rootPath: null;
  lifecycle?: 'active' | 'archived';
  /** Only of a project that came from a folder. */
  localFolder?: {
    rootLabel: string | null;
    onThisDevice: boolean;
    writeBackEnabled: boolean;
    lastImportAt: number | null;
    /** Somebody edited files here since then. */
    localChangesPending?: true;
    /** The last changes of the project could not be saved in the folder. */
    isBehind?: true;
    /** The folder is not in its place: its disk may be gone, or another folder stands there. */
    isAway?: true;
    /** Changed here and in the project: until the next sync each has its own version. */
    keptFiles?: readonly string[];
    /** In the project alone: Windows can't hold their names. */
    unheldFiles?: readonly string[];
    source?: 'import' | 'runner';
    storageLocation?: 'device' | 'cloud';
    deviceNodeId?: string;
  };
}

export interface DeviceFolderBinding {
  bindingId: string;
  rootId: string;
  generation: number;
  nodeId?: string;
}

export interface ProjectFileEntry {
  name: string;
  relativePath: string;
  type: 'file';
  size?: number;
  modified?: number;
  /** Core knows of the file and does not have it. */
  omitted?: true;
  mediaType?: string;
}

export interface ProjectFileListing {
  project: ProjectSummary;
  relativePath: string;
  entries: ProjectFileEntry[];
  /** `device`: the computer of the folder lists them. */
  filesAuthority: 'core' | 'device';
  deviceBinding?: DeviceFolderBinding;
}

export interface LocalFolderImportConflict {
  relativePath: string;
  kind: string;
}

/** What came of an import. */
export interface LocalFolderImportSummary {
  projectId: string;
  title: string;
  rootLabel: string;
  createdProject: boolean;
  replayed: boolean;
  importId: string;
  /** Counts the imports of the project, from 1. */
  sequence: number;
  checkpointId: string;
  checkpointCreated: boolean;
  importedAt: string;
  counts: Record<'created' | 'updated' | 'deleted' | 'unchanged' | 'omitted' | 'preserved' | 'conflicts', number>;
  conflicts: LocalFolderImportConflict[];
  conflictsTruncated: boolean;
  /** Left out, since their names can't be read. */
  unnamed: readonly string[];
  manifest: { fileCount: number; totalBytes: number; ignoredCount: number; truncated: boolean };
  project: { projectId: string; title: string; createdAt: string; updatedAt: string };
}

type ImportFact =
  | { phase: 'scanning'; scanned: number }
  | { phase: 'reading'; processed: number; total: number }
  | { phase: 'uploading'; total: number }
  | { phase: 'succeeded'; result: LocalFolderImportSummary }
  | { phase: 'failed'; failureCode: string; message: string };
export type LocalFolderImportProgress = ImportFact & {
  /** One for each run. */
  requestId: string;
  kind: 'import' | 'resync';
  rootLabel: string;
  projectId: string | null;
};

type Imported = { success: true; project: ProjectSummary; import: LocalFolderImportSummary };
interface Cancelled {
  success: false;
  cancelled: true;
}

/** Of a folder below the project's own. */
const below = where(text(undefined, 0), path => !path.startsWith('/') && !path.split('/').includes('..'));
const version = record({ artifactId: text(), artifactVersionId: text() });
type ArtifactVersion = { artifactId: string; artifactVersionId: string };
const placementPath = to(version, of => artifactFactRoutes.projectPlacement.pathOrNull(of) ?? undefined);

/** Dots alone would lead out of the path. */
const ARTIFACT_REFERENCE = /^(?!\.+$)[A-Za-z0-9_.:-]{1,512}$/;
const CONVERSION_ID = hexId('preview_conversion');
/** Not every object becomes a text. */
const wordOf = (value: unknown) => (typeof value === 'object' ? '' : String(value ?? ''));
/** The path, or what is said of the first id that is wrong. */
function conversionPath(asked: unknown): string | Refusal {
  const given = isRecord(asked) ? asked : {};
  const { conversionId } = given;
  const ids = { artifactId: wordOf(given['artifactId']), artifactVersionId: wordOf(given['artifactVersionId']) };
  for (const [name, value] of Object.entries(ids)) {
    if (!ARTIFACT_REFERENCE.test(value)) return { success: false, error: `${name}_invalid` };
  }
  if (conversionId === undefined) return artifactFactRoutes.conversion.path(ids);
  if (!CONVERSION_ID.test(wordOf(conversionId))) return { success: false, error: 'conversionId_invalid' };
  return artifactFactRoutes.conversionOf.path({ ...ids, conversionId: wordOf(conversionId) });
}
const readRules = (operation: unknown): ProjectRulesRequest | Refusal =>
  tried(
    () => projectRulesRequest(operation),
    error => ({ success: false, error: messageOf(error) }),
  );

export const projectRequests = {
  'project:list': request<[], ProjectSummary[] | Refusal>()(),
  'project:files': request<
    [projectId: string, relativePath?: string],
    ({ success: true } & ProjectFileListing) | Refusal
  >()(orNull(workspaceProjectId), orNull(defaulted(below, () => ''))),
  /** `hydrateTruncation`: which lists of a whole project are cut. */
  'project:request': routed<IpcAnswer & { hydrateTruncation?: string }>(),
  'project:downloadPackage': request<
    [downloadUrl: string, fileName: string],
    { success: true; path: string } | Cancelled | Refusal
  >()(pathOrNull, pathOrNull),
  /** Opens the system's box for a folder: that choice is the permission to read it. */
  'project:createFromFolder': guardedRequest(request<[], Imported | Cancelled | Refusal>()()),
  'project:resyncLocalFolder': guardedRequest(request<[projectId?: string], Imported | Refusal>()(idOrNull)),
  'project:forgetLocalFolder': guardedRequest(request<[projectId: string], { success: boolean }>()(idOrNull)),
  'projectRules:request': request<[operation: ProjectRulesOperation], IpcAnswer>()(readRules),
  'assistantArtifact:projectPlacement': refusedWith(
    { success: false, status: 400, error: 'artifact_reference_invalid' },
    request<[asked: ArtifactVersion], IpcAnswer>()(placementPath),
  ),
  'assistantArtifact:conversion': request<[asked: ArtifactVersion & { conversionId?: string }], IpcAnswer>()(
    conversionPath,
  ),
};

export const projectEvents = {
  'localFolderImport:progress': event<LocalFolderImportProgress>(),
  /** Edits in an imported folder were counted, or are none any more. */
  'project:localChanges': event<{ projectId: string; pending: boolean }>(),
};
