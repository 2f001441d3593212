/** Projects with their files, every state that they had, and what happened to them. */
import { createHash } from 'node:crypto';
import {
  PROJECT_WORKSPACE_PATH_SCOPE,
  type ProjectWorkspaceBindingV1,
} from '../../../core-contracts/projects/projectWorkspace.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { type Account, hex, iso } from '../server/accounts.ts';
import type { Records } from '../server/records.ts';

type OrNull<T> = { [K in keyof T]: T[K] | null };
export type Binding = OrNull<Omit<ProjectWorkspaceBindingV1, 'domain'>> & { domain: 'assistant' };
/** Where the content of a version came from. */
export type Source = OrNull<Omit<ProjectWorkspaceBindingV1, 'domain'>> & { domain: string; localImportId?: string };

export interface ProjectFile {
  fileId: string;
  relativePath: string;
  lifecycle: 'active' | 'deleted';
  currentFileVersionId: string;
  updatedAt: string;
}
export interface FileVersion {
  fileVersionId: string;
  fileId: string;
  contentDigest: string;
  byteLength: number;
  source: Source;
}
export interface Checkpoint {
  checkpointId: string;
  changesetId: string | null;
  ordinal: number;
  manifestDigest: string;
  entries: { fileId: string; fileVersionId: string; relativePath: string; contentDigest: string }[];
  createdAt: string;
}

/** Of a project that came from a folder. */
export interface FolderOrigin {
  rootPathDigest: string;
  deviceId: string;
  deviceNodeId: string;
  rootLabel: string;
  imports: number;
  /** By path, what the folder held at its last import. */
  known: Record<string, string>;
  placeholders: { relativePath: string; byteSize: number; mediaType: string }[];
}

export interface Project {
  projectId: string;
  userId: string;
  title: string;
  lifecycle: 'active' | 'archived';
  binding: Binding;
  folder: FolderOrigin | null;
  scopeId: string;
  files: ProjectFile[];
  versions: FileVersion[];
  checkpoints: Checkpoint[];
  /** Planned changes, by the command that will make them. */
  changesets: { changesetId: string; commandId: string; title: string; lifecycle: string }[];
  events: { seq: number; type: string; createdAt: string }[];
  createdAt: string;
  updatedAt: string;
}

export interface Change {
  relativePath: string;
  /** Null deletes the file. */
  content: Uint8Array | null;
  source: Source;
}

export type Projects = ReturnType<typeof openProjects>;

const EVENTS = 200;
export const sha256 = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');
export const NOTHING = { runId: null, conversationId: null, artifactId: null, artifactVersionId: null } as const;

export function openProjects({ records, clock }: { records: Records; clock: Clock }) {
  const projects = records.listed<Project>('projects');
  /** By digest, in base64. */
  const contents = records.single<string>('project-contents');
  const now = () => iso(clock.now());
  const heard = new Set<(project: Project) => void>();

  function happened(project: Project, type: string): Project {
    const seq = (project.events.at(-1)?.seq ?? 0) + 1;
    const events = [...project.events, { seq, type, createdAt: now() }].slice(-EVENTS);
    const next = { ...project, events, updatedAt: now() };
    projects.put(project.projectId, next);
    return next;
  }

  const active = ({ files }: Project) => files.filter(one => one.lifecycle === 'active');
  const versionOf = ({ versions }: Project, id: string) => versions.find(one => one.fileVersionId === id)!;

  /** Makes the changes, all at once, and a checkpoint of what the project is then. */
  function commit(project: Project, changes: readonly Change[], changesetId: string | null = null): Project {
    const files = project.files.map(file => ({ ...file }));
    const versions = [...project.versions];
    for (const { relativePath, content, source } of changes) {
      const found = files.find(file => file.relativePath === relativePath);
      if (content === null) {
        if (found) Object.assign(found, { lifecycle: 'deleted', updatedAt: now() });
        continue;
      }
      const contentDigest = sha256(content);
      const isSame =
        found && versionOf({ ...project, versions }, found.currentFileVersionId).contentDigest === contentDigest;
      if (isSame && found.lifecycle === 'active') continue;
      contents.put(contentDigest, Buffer.from(content).toString('base64'));
      const fileId = found?.fileId ?? hex('workspace_file');
      const fileVersionId = hex('workspace_file_version');
      versions.push({ fileVersionId, fileId, contentDigest, byteLength: content.byteLength, source });
      const state = { lifecycle: 'active' as const, currentFileVersionId: fileVersionId, updatedAt: now() };
      if (found) Object.assign(found, state);
      else files.push({ fileId, relativePath, ...state });
    }
    const next = { ...project, files, versions };
    const entries = active(next).map(({ fileId, relativePath, currentFileVersionId: fileVersionId }) => ({
      fileId,
      fileVersionId,
      relativePath,
      contentDigest: versionOf(next, fileVersionId).contentDigest,
    }));
    const checkpoint: Checkpoint = {
      checkpointId: hex('workspace_checkpoint'),
      changesetId,
      ordinal: project.checkpoints.length + 1,
      manifestDigest: sha256(JSON.stringify(entries)),
      entries,
      createdAt: now(),
    };
    const committed = happened({ ...next, checkpoints: [...project.checkpoints, checkpoint] }, 'checkpoint.committed');
    // A patched version names the folder that the one before it came from.
    const isPlanned = changesetId !== null;
    const isChangedHere =
      committed.folder && (isPlanned || changes.some(({ source }) => source.domain !== 'local_folder'));
    if (isChangedHere) for (const hear of heard) hear(committed);
    return committed;
  }

  return {
    commit,
    /** A project that came from a folder was changed by something else than that folder. */
    onChangedHere: (hear: (project: Project) => void) => void heard.add(hear),
    happened,
    active,
    versionOf,
    put: (project: Project) => projects.put(project.projectId, project),
    all: projects.all,
    of: (userId: string) => projects.all().filter(one => one.userId === userId),
    get(projectId: unknown, userId: string): Project | null {
      const found = typeof projectId === 'string' ? projects.get(projectId) : undefined;
      return found?.userId === userId ? found : null;
    },
    create(of: Pick<Project, 'userId' | 'title' | 'binding'> & { folder?: FolderOrigin }): Project {
      const project: Project = {
        projectId: hex('workspace_project'),
        scopeId: hex('path_scope'),
        lifecycle: 'active',
        folder: null,
        ...of,
        files: [],
        versions: [],
        checkpoints: [],
        changesets: [],
        events: [],
        createdAt: now(),
        updatedAt: now(),
      };
      return happened(project, 'project.created');
    },
    content: (contentDigest: string): Buffer => Buffer.from(contents.get(contentDigest) ?? '', 'base64'),
    textOf(project: Project, relativePath: string): string | null {
      const file = active(project).find(one => one.relativePath === relativePath);
      const held = file && contents.get(versionOf(project, file.currentFileVersionId).contentDigest);
      return held === undefined ? null : Buffer.from(held, 'base64').toString('utf8');
    },
  };
}

/** The project as answers tell it. */
export function projectRecord(project: Project, account: Account, productForm: string): JsonRecord {
  const { projectId, title, lifecycle, binding, scopeId, checkpoints, events, createdAt, updatedAt, folder } = project;
  return {
    type: 'project_workspace.v1',
    projectId,
    contextId: account.contextId,
    product: 'veskbrell',
    productForm,
    ownerUserId: account.userId,
    title,
    lifecycle,
    binding,
    pathScope: { scopeId, ...PROJECT_WORKSPACE_PATH_SCOPE },
    mutationGeneration: checkpoints.length,
    headCheckpointId: checkpoints.at(-1)?.checkpointId ?? null,
    latestEventSeq: events.at(-1)?.seq ?? 0,
    createdAt,
    updatedAt,
    ...(folder && { localFolder: { storageLocation: 'cloud', deviceNodeId: folder.deviceNodeId } }),
  };
}
