/** Records of a project as Core tells them, for tests to change. */
import {
  PROJECT_WORKSPACE_PATH_SCOPE,
  type ProjectWorkspaceHydrateV1,
} from '../../../core-contracts/projects/projectWorkspace.ts';

export const hex = (prefix: string, digit = '1') => `${prefix}_${digit.repeat(32)}`;
export const DIGEST = 'd'.repeat(64);
export const TIME = '2026-01-02T03:04:05Z';
export const projectId = hex('workspace_project');
export const context = { contextId: hex('context'), product: 'veskbrell', productForm: 'veskbrell_desktop_macos' };
export const ARTIFACT = { runId: 'run-1', conversationId: 'chat-1', artifactId: 'art-1', artifactVersionId: 'ver-1' };
const none = { runId: null, conversationId: null, artifactId: null, artifactVersionId: null };
export const LOCAL_FOLDER = { domain: 'assistant', ...none };

export const project = (changes: object = {}) => ({
  type: 'project_workspace.v1',
  projectId,
  ...context,
  ownerUserId: 'user-1',
  title: 'Garden',
  lifecycle: 'active',
  binding: { domain: 'assistant', ...ARTIFACT } as object,
  pathScope: { scopeId: hex('path_scope'), ...PROJECT_WORKSPACE_PATH_SCOPE },
  mutationGeneration: 1,
  headCheckpointId: hex('workspace_checkpoint'),
  latestEventSeq: 2,
  createdAt: TIME,
  updatedAt: TIME,
  ...changes,
});

export const runtime = (changes: object = {}) => {
  const runtimeBindingId = hex('workspace_runtime');
  const path = `/v1/project-workspaces/${projectId}/runtime-bindings/${runtimeBindingId}`;
  return {
    projectId,
    runtimeBindingId,
    domain: 'assistant',
    runId: 'run-1',
    generation: 1,
    fence: 2,
    revision: 3,
    actions: {
      canOpen: true,
      canEmbed: true,
      canDownload: true,
      proxyGrantUrl: `${path}/proxy-grants`,
      packageDownloadRequestUrl: `${path}/package-downloads`,
    },
    ...changes,
  };
};

export const version = (changes: object = {}) => ({
  projectId,
  fileVersionId: hex('workspace_file_version'),
  source: { domain: 'assistant', ...ARTIFACT },
  ...changes,
});

type Lists = { [Name in Exclude<keyof ProjectWorkspaceHydrateV1, 'project'>]?: unknown[] };
export const hydrate = (changes: Lists & { project?: object; origin?: object } = {}) => ({
  ok: true,
  hydrate: {
    project: project(),
    files: [],
    fileVersions: [],
    changesets: [],
    operations: [],
    reviews: [],
    checkpoints: [],
    previewSessions: [],
    runtimeBindings: [],
    events: [],
    ...changes,
  },
});
