/** What the pages do with a project at Core. It never follows an address from Core, it only compares it. */
import {
  ProjectWorkspaceChangeRequestV1,
  ProjectWorkspaceCommitRequestV1,
  ProjectWorkspaceFileRequestV1,
  type ProjectWorkspaceIncarnation,
  ProjectWorkspaceProxyGrantRequestV1,
  ProjectWorkspaceReviewRequestV1,
  ProjectWorkspaceReviewV1,
  ProjectWorkspaceRuntimeCreateRequestV1,
  ProjectWorkspaceRuntimeLogPageV1,
  ProjectWorkspaceRuntimeRestartRequestV1,
  ProjectWorkspaceRuntimeStopRequestV1,
  ProjectWorkspaceUserPackageDescriptorV1,
  ProjectWorkspaceUserPackageRequestV1,
} from '../../core-contracts/projects/projectRequests.ts';
import {
  ProjectWorkspaceChangesetV1,
  ProjectWorkspaceCheckpointV1,
  ProjectWorkspaceFileContentV1,
  ProjectWorkspaceFileV1,
} from '../../core-contracts/projects/projectWorkspace.ts';
import { parse } from '../../shared/reading/pinned.ts';
import type { Read, Reader } from '../../shared/reading/read.ts';
import type { ClientTransport } from './commandBusEditingClient.ts';
import {
  type ProjectWorkspaceRuntime,
  parseProjectWorkspaceFileVersion,
  parseProjectWorkspaceProxyGrant,
  parseProjectWorkspaceRuntime,
  projectEnvelope,
} from './projectWorkspace.ts';
import { must } from './strictRecords.ts';

/** Core's own; the window's requests carry the same paths. */
const PROJECT_WORKSPACES_BASE = '/v1/project-workspaces';

const encoded = encodeURIComponent;
const runtimePath = (base: string, of: { projectId: string; runtimeBindingId: string }, step: string) =>
  `${base}/${encoded(of.projectId)}/runtime-bindings/${encoded(of.runtimeBindingId)}/${step}`;
const incarnationOf = ({ generation, fence, revision }: ProjectWorkspaceRuntime): ProjectWorkspaceIncarnation => ({
  generation,
  fence,
  revision,
});

export interface ProjectWorkspaceClientOptions {
  transport: ClientTransport;
  basePath?: string;
}
export type ProjectWorkspaceClient = ReturnType<typeof createProjectWorkspaceClient>;

export function createProjectWorkspaceClient({
  transport,
  basePath = PROJECT_WORKSPACES_BASE,
}: ProjectWorkspaceClientOptions) {
  const under = (projectId: string, path: string) => `${basePath}/${encoded(projectId)}${path}`;
  const changeset = (projectId: string, changesetId: string, step: string) =>
    under(projectId, `/changesets/${encoded(changesetId)}/${step}`);
  async function post<T>(path: string, shape: Reader<T>, input: unknown, ...keys: string[]) {
    const body = JSON.stringify(parse(shape, input));
    const answer = await transport(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
    return projectEnvelope(answer, ...keys);
  }
  /** Core offers the action at the expected place, or not at all. */
  function actionPath(runtime: ProjectWorkspaceRuntime, address: string, step: string): string {
    const isExpected = address === runtimePath(PROJECT_WORKSPACES_BASE, runtime, step);
    must(isExpected, 'Project Workspace runtime action is invalid.');
    return runtimePath(basePath, runtime, step);
  }

  return Object.freeze({
    async addFile(projectId: string, input: Read<typeof ProjectWorkspaceFileRequestV1>) {
      const path = under(projectId, '/files');
      const answer = await post(path, ProjectWorkspaceFileRequestV1, input, 'file', 'version', 'checkpoint');
      return {
        file: parse(ProjectWorkspaceFileV1, answer['file']),
        version: parseProjectWorkspaceFileVersion(answer['version']),
        checkpoint: parse(ProjectWorkspaceCheckpointV1, answer['checkpoint']),
      };
    },

    async fileContent(projectId: string, fileId: string, fileVersionId = '') {
      const query = fileVersionId === '' ? '' : `?fileVersionId=${encoded(fileVersionId)}`;
      const answer = await transport(under(projectId, `/files/${encoded(fileId)}/content${query}`));
      return parse(ProjectWorkspaceFileContentV1, projectEnvelope(answer, 'content')['content']);
    },

    async stageChange(projectId: string, changesetId: string, input: Read<typeof ProjectWorkspaceChangeRequestV1>) {
      const path = changeset(projectId, changesetId, 'changes');
      const { version } = await post(path, ProjectWorkspaceChangeRequestV1, input, 'version');
      return parseProjectWorkspaceFileVersion(version);
    },

    async review(projectId: string, changesetId: string, input: Read<typeof ProjectWorkspaceReviewRequestV1>) {
      const path = changeset(projectId, changesetId, 'review');
      const answer = await post(path, ProjectWorkspaceReviewRequestV1, input, 'changeset', 'review');
      return {
        changeset: parse(ProjectWorkspaceChangesetV1, answer['changeset']),
        review: parse(ProjectWorkspaceReviewV1, answer['review']),
      };
    },

    async commit(projectId: string, changesetId: string, input: Read<typeof ProjectWorkspaceCommitRequestV1>) {
      const path = changeset(projectId, changesetId, 'commit');
      const answer = await post(path, ProjectWorkspaceCommitRequestV1, input, 'changeset', 'checkpoint');
      return {
        changeset: parse(ProjectWorkspaceChangesetV1, answer['changeset']),
        checkpoint: parse(ProjectWorkspaceCheckpointV1, answer['checkpoint']),
      };
    },

    async bindRuntime(
      projectId: string,
      previewSessionId: string,
      input: Read<typeof ProjectWorkspaceRuntimeCreateRequestV1> = {},
    ) {
      const path = under(projectId, `/preview-sessions/${encoded(previewSessionId)}/runtime-bindings`);
      const { runtime } = await post(path, ProjectWorkspaceRuntimeCreateRequestV1, input, 'runtime');
      return parseProjectWorkspaceRuntime(runtime);
    },

    async runtimeLogs(projectId: string, runtimeBindingId: string, cursor = 0, limit = 200) {
      const path = runtimePath(basePath, { projectId, runtimeBindingId }, `logs?cursor=${cursor}&limit=${limit}`);
      return parse(ProjectWorkspaceRuntimeLogPageV1, projectEnvelope(await transport(path), 'page')['page']);
    },

    async restartRuntime(projectId: string, runtimeBindingId: string, input: ProjectWorkspaceIncarnation) {
      const path = runtimePath(basePath, { projectId, runtimeBindingId }, 'restart');
      const { runtime } = await post(path, ProjectWorkspaceRuntimeRestartRequestV1, input, 'runtime');
      return parseProjectWorkspaceRuntime(runtime);
    },

    async stopRuntime(projectId: string, runtimeBindingId: string, input: ProjectWorkspaceIncarnation) {
      const path = runtimePath(basePath, { projectId, runtimeBindingId }, 'stop');
      const { runtime } = await post(path, ProjectWorkspaceRuntimeStopRequestV1, input, 'runtime');
      return parseProjectWorkspaceRuntime(runtime);
    },

    async createProxyGrant(runtime: ProjectWorkspaceRuntime, ttlSeconds?: number) {
      const { canOpen, canEmbed, proxyGrantUrl } = runtime.actions;
      must((canOpen || canEmbed) && proxyGrantUrl, 'Project Workspace preview is unavailable.');
      const input = { ...incarnationOf(runtime), ...(ttlSeconds !== undefined && { ttlSeconds }) };
      const path = actionPath(runtime, proxyGrantUrl, 'proxy-grants');
      return parseProjectWorkspaceProxyGrant(
        (await post(path, ProjectWorkspaceProxyGrantRequestV1, input, 'grant'))['grant'],
      );
    },

    async requestPackageDownload(runtime: ProjectWorkspaceRuntime, checkpointId: string) {
      const { canDownload, packageDownloadRequestUrl: address } = runtime.actions;
      must(canDownload && address, 'Project Workspace package download is unavailable.');
      const input = { checkpointId, ...incarnationOf(runtime) };
      const path = actionPath(runtime, address, 'package-downloads');
      const answer = await post(path, ProjectWorkspaceUserPackageRequestV1, input, 'package');
      return parse(ProjectWorkspaceUserPackageDescriptorV1, answer['package']);
    },

    /** The path at which the window's own download finds the package. */
    packageDownloadUrl(descriptor: ProjectWorkspaceUserPackageDescriptorV1): string {
      const start = runtimePath(PROJECT_WORKSPACES_BASE, descriptor, 'package-download?');
      const { downloadUrl } = descriptor;
      must(downloadUrl.startsWith(start), 'Project Workspace package download URL is invalid.');
      return runtimePath(basePath, descriptor, 'package-download?') + downloadUrl.slice(start.length);
    },
  });
}
