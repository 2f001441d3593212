/**
 * A project as Core keeps it: what it came from, the layout of its sandbox, and the hydrate that holds all of it. Of
 * what a project holds, the members that this application relies on are required and the others pass, except for
 * additions of a newer Core that have readers of their own.
 * `packageBytes`, the `lifecycle` of changesets and runtime bindings, and a changeset's `title` and `commandId` are
 * assumed.
 */
import { asSentWithout } from '../../shared/reading/pinned.ts';
import {
  asSent,
  exact,
  list,
  nullable,
  optional,
  type Read,
  type Reader,
  record,
  rules,
  where,
} from '../../shared/reading/read.ts';
import { bool, canonical, count, digest, id, int, is, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { ALL_PRODUCT_FORMS, PRODUCTS } from '../domains/registries/productForms.ts';

export const PROJECT_WORKSPACE_LIMITS = Object.freeze({
  depth: 16,
  files: 4_096,
  fileVersions: 8_192,
  changesets: 512,
  operations: 8_192,
  reviews: 1_024,
  checkpoints: 512,
  previewSessions: 512,
  runtimeBindings: 512,
  events: 200,
  packageBytes: 256 * 1024 * 1024,
});
const LIMITS = PROJECT_WORKSPACE_LIMITS;

export const workspaceProjectId = id('workspace_project');
export const workspaceCheckpointId = id('workspace_checkpoint');
const words = canonical(512);

/** The run and the artifact that a project belongs to. A run of the runtime has no conversation. */
export const ProjectWorkspaceBindingV1 = rules(
  exact({
    domain: oneOf(['assistant', 'runtime']),
    runId: words,
    conversationId: nullable(words),
    artifactId: words,
    artifactVersionId: words,
  }),
  ({ domain, conversationId }, report) => {
    if ((domain === 'assistant') !== (conversationId !== null)) {
      report('Domain binding is inconsistent.', 'conversationId');
    }
  },
);
export type ProjectWorkspaceBindingV1 = Read<typeof ProjectWorkspaceBindingV1>;

/** The same for every project. */
export const PROJECT_WORKSPACE_PATH_SCOPE = Object.freeze({
  root: '/',
  logicalWorkspaceRoot: '/workspace',
  logicalProjectRoot: '/workspace/project',
  writableRoots: ['/workspace/project'],
  deniedPaths: ['/workspace/project/.git', '/workspace/project/.env', '/workspace/project/node_modules'],
  commandPolicy: {
    cwd: '/workspace/project',
    referencesRoot: '/workspace/references',
    examplesRoot: '/workspace/examples',
    references: 'read_only_isolated',
    examples: 'read_only_isolated',
  },
  maximumDepth: LIMITS.depth,
  maximumFiles: LIMITS.files,
} as const);
const SCOPE = PROJECT_WORKSPACE_PATH_SCOPE;

const exactly = (texts: readonly string[]): Reader<string[]> =>
  where(list(text(), texts.length, texts.length), sent => sent.every((one, at) => one === texts[at]));

export const ProjectWorkspacePathScopeV1 = exact({
  scopeId: id('path_scope'),
  root: is(SCOPE.root),
  logicalWorkspaceRoot: is(SCOPE.logicalWorkspaceRoot),
  logicalProjectRoot: is(SCOPE.logicalProjectRoot),
  writableRoots: exactly(SCOPE.writableRoots),
  deniedPaths: exactly(SCOPE.deniedPaths),
  commandPolicy: exact({
    cwd: is(SCOPE.commandPolicy.cwd),
    referencesRoot: is(SCOPE.commandPolicy.referencesRoot),
    examplesRoot: is(SCOPE.commandPolicy.examplesRoot),
    references: is(SCOPE.commandPolicy.references),
    examples: is(SCOPE.commandPolicy.examples),
  }),
  maximumDepth: is(SCOPE.maximumDepth),
  maximumFiles: is(SCOPE.maximumFiles),
});

export const ProjectWorkspaceV1 = exact({
  type: is('project_workspace.v1'),
  projectId: workspaceProjectId,
  contextId: id('context'),
  product: oneOf(PRODUCTS),
  productForm: oneOf(ALL_PRODUCT_FORMS),
  ownerUserId: words,
  title: words,
  lifecycle: oneOf(['active', 'archived']),
  binding: ProjectWorkspaceBindingV1,
  pathScope: ProjectWorkspacePathScopeV1,
  mutationGeneration: count,
  headCheckpointId: nullable(workspaceCheckpointId),
  latestEventSeq: count,
  createdAt: time,
  updatedAt: time,
});
export type ProjectWorkspaceV1 = Read<typeof ProjectWorkspaceV1>;

/** One checkpoint, packed for the runtime that is to show the project. */
export const ProjectWorkspaceCheckpointPackageV1 = exact({
  type: is('project_workspace.checkpoint_package.v1'),
  projectId: workspaceProjectId,
  runtimeBindingId: id('workspace_runtime'),
  checkpointId: workspaceCheckpointId,
  manifestDigest: digest,
  packageDigest: digest,
  byteLength: int(1, LIMITS.packageBytes),
  stackHint: object,
  requestedApi: oneOf(['none', 'express']),
  files: list(object, LIMITS.files, 1),
});
export type ProjectWorkspaceCheckpointPackageV1 = Read<typeof ProjectWorkspaceCheckpointPackageV1>;

const projectId = workspaceProjectId;
/** Core names them with a prefix, and may add kinds of its own. */
const name = canonical(512);

export const ProjectWorkspaceFileV1 = asSent(
  record({
    projectId,
    fileId: name,
    relativePath: optional(text()),
    lifecycle: optional(text(120)),
    currentFileVersionId: optional(nullable(name)),
    updatedAt: optional(text(120)),
  }),
);
export type ProjectWorkspaceFileV1 = Read<typeof ProjectWorkspaceFileV1>;
export const ProjectWorkspaceFileVersionV1 = asSent(
  record({
    projectId,
    fileVersionId: name,
    source: ProjectWorkspaceBindingV1,
    fileId: optional(name),
    byteLength: optional(count),
    contentDigest: optional(digest),
  }),
);
export type ProjectWorkspaceFileVersionV1 = Read<typeof ProjectWorkspaceFileVersionV1>;
export const ProjectWorkspaceFileContentV1 = asSent(
  record({
    projectId,
    fileId: name,
    fileVersionId: name,
    encoding: is('base64'),
    data: text(Number.POSITIVE_INFINITY, 0),
    byteLength: count,
    contentDigest: digest,
  }),
);
export type ProjectWorkspaceFileContentV1 = Read<typeof ProjectWorkspaceFileContentV1>;
export const ProjectWorkspaceChangesetV1 = asSent(
  record({
    projectId,
    changesetId: name,
    title: optional(nullable(text())),
    /** "awaiting_confirmation" until the person has decided. */
    lifecycle: optional(text(120)),
    /** Its plan is confirmed by the Command Bus. */
    commandId: optional(nullable(name)),
  }),
);
export type ProjectWorkspaceChangesetV1 = Read<typeof ProjectWorkspaceChangesetV1>;
const ProjectWorkspaceOperationV1 = asSent(record({ projectId, changesetId: name }));
export const ProjectWorkspaceCheckpointV1 = asSent(
  record({ projectId, checkpointId: name, ordinal: optional(int(1)), createdAt: optional(text(120)) }),
);
export type ProjectWorkspaceCheckpointV1 = Read<typeof ProjectWorkspaceCheckpointV1>;
export const ProjectWorkspacePreviewSessionV1 = asSentWithout(
  record({ projectId, previewSessionId: optional(name), checkpointId: optional(nullable(name)) }),
  ['reused'],
);
export type ProjectWorkspacePreviewSessionV1 = Read<typeof ProjectWorkspacePreviewSessionV1>;
export const ProjectWorkspaceRuntimeBindingV1 = asSentWithout(
  record({
    projectId,
    runtimeBindingId: name,
    domain: oneOf(['assistant', 'runtime']),
    runId: name,
    /** These three name what runs now: whoever acts on it sends them back. */
    generation: count,
    fence: count,
    revision: count,
    actions: record({
      canOpen: bool,
      canEmbed: bool,
      canDownload: bool,
      proxyGrantUrl: optional(nullable(text())),
      packageDownloadRequestUrl: optional(nullable(text())),
    }),
    /** Such as "starting", "running", "stopped" or "failed". */
    lifecycle: optional(text(120)),
    previewSessionId: optional(nullable(name)),
    checkpointId: optional(nullable(name)),
  }),
  ['failureDetail', 'reused', 'timings'],
);
export type ProjectWorkspaceRuntimeBindingV1 = Read<typeof ProjectWorkspaceRuntimeBindingV1>;
export const ProjectWorkspaceEventV1 = asSent(record({ projectId, seq: int(1) }));
export type ProjectWorkspaceEventV1 = Read<typeof ProjectWorkspaceEventV1>;

export const ProjectWorkspaceEventPageV1 = exact({
  projectId,
  afterSeq: count,
  latestSeq: count,
  events: list(ProjectWorkspaceEventV1, LIMITS.events),
});
export type ProjectWorkspaceEventPageV1 = Read<typeof ProjectWorkspaceEventPageV1>;

export const ProjectWorkspaceHydrateV1 = exact({
  project: ProjectWorkspaceV1,
  files: list(ProjectWorkspaceFileV1, LIMITS.files),
  fileVersions: list(ProjectWorkspaceFileVersionV1, LIMITS.fileVersions),
  changesets: list(ProjectWorkspaceChangesetV1, LIMITS.changesets),
  operations: list(ProjectWorkspaceOperationV1, LIMITS.operations),
  reviews: list(object, LIMITS.reviews),
  checkpoints: list(ProjectWorkspaceCheckpointV1, LIMITS.checkpoints),
  previewSessions: list(ProjectWorkspacePreviewSessionV1, LIMITS.previewSessions),
  runtimeBindings: list(ProjectWorkspaceRuntimeBindingV1, LIMITS.runtimeBindings),
  events: list(ProjectWorkspaceEventV1, LIMITS.events),
});
export type ProjectWorkspaceHydrateV1 = Read<typeof ProjectWorkspaceHydrateV1>;
