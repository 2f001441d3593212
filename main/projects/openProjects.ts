/** Projects at Core and the folders that were imported into them, as one piece of the hub. */
import { messageOf } from '../../shared/messageOf.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { createRoutePort } from '../shared/core-requests/routeBridge.ts';
import { type FileHashStore, PersistentFileHashCache } from '../shared/files/fileHashCache.ts';
import { LocalFolderImportError } from '../shared/stores/localFolderImportError.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { LocalFolderInfo } from './folder-import/folderBindings.ts';
import {
  createLocalFolderProjects,
  type LocalFolderProjectsOptions,
  localFolderImportProject,
} from './folder-import/localFolderProjects.ts';
import { createProjectRequests, type ProjectRequestsOptions } from './projectRequests.ts';
import { createProjectRulesBridge } from './projectRulesBridge.ts';

export interface ProjectsHub
  extends Pick<
      LocalFolderProjectsOptions,
      'store' | 'ownerKey' | 'deviceId' | 'deviceNodeId' | 'rootKey' | 'importRequest'
    >,
    Pick<ProjectRequestsOptions, 'userToken'> {
  /** Asked for when the first folder is scanned. */
  fileHashes(): FileHashStore;
  /** What the Local Runner calls the folder that it has of a project; null for none. */
  runnerFolderLabel(projectId: string): string | null;
  sendToRenderer(channel: string, payload: unknown): void;
}

export interface ProjectsSystem
  extends Pick<ProjectRequestsOptions, 'fetchJson' | 'pickSavePath'>,
    Pick<LocalFolderProjectsOptions, 'pickFolder' | 'home' | 'log' | 'watcher' | 'clock'> {
  bases?: typeof CORE_REQUEST_BASES;
}

const RULES_MS = 15_000;

export function openProjects(system: ProjectsSystem, hub: ProjectsHub) {
  const { fetchJson, pickSavePath, bases = CORE_REQUEST_BASES, ...ofSystem } = system;
  const { fileHashes, runnerFolderLabel, sendToRenderer, userToken, ...ofHub } = hub;
  let cache: PersistentFileHashCache | null = null;
  const hashes = () => {
    cache ??= new PersistentFileHashCache(fileHashes(), 'scopes');
    return cache;
  };
  const folders = createLocalFolderProjects({
    ...ofSystem,
    ...ofHub,
    hashCache: { scope: name => hashes().scope(name), replace: (name, entries) => hashes().replace(name, entries) },
    emit: event => sendToRenderer('localFolderImport:progress', event),
    onLocalChanges: (projectId, pending) => sendToRenderer('project:localChanges', { projectId, pending }),
  });

  function localFolderInfoFor(projectId: string): LocalFolderInfo | null {
    const imported = folders.infoFor(projectId);
    if (imported) return imported;
    const rootLabel = runnerFolderLabel(projectId);
    return rootLabel === null ? null : { rootLabel, lastImportAt: null, source: 'runner' };
  }

  const gatewayBaseUrl = bases.gateway;
  const requests = createProjectRequests({
    fetchJson,
    gatewayBaseUrl,
    userToken,
    localFolderInfoFor,
    pickSavePath,
    ownerKey: hub.ownerKey,
  });
  const rules = createProjectRulesBridge(
    createRoutePort({ fetchJson, userToken, baseUrl: gatewayBaseUrl, timeoutMs: RULES_MS }),
  );

  /** Whoever is signed in when the answer comes must be the one who asked. */
  async function forWhoeverAsked<T>(work: () => Promise<T>): Promise<T> {
    const owner = hub.ownerKey();
    const answer = await work();
    if (hub.ownerKey() !== owner) throw new Error('Sign in to VeskBrell first.');
    return answer;
  }

  async function imported(work: () => ReturnType<typeof folders.importFromPicker>) {
    try {
      const summary = await work();
      if (summary === null) return { success: false as const, cancelled: true as const };
      return { success: true as const, project: localFolderImportProject(summary), import: summary };
    } catch (error) {
      const { code, status, message } =
        error instanceof LocalFolderImportError
          ? error
          : { code: 'local_import_failed', status: null, message: messageOf(error) };
      return { success: false as const, code, error: message, ...(status !== null && { status }) };
    }
  }

  return {
    /** For the tasks that save into them, terminals and commands: all on this computer. */
    folders,
    sessionEnded: () => folders.stopWatching(),
    identityChanged: () => folders.refreshWatchers(),
    stop: () => folders.stopWatching(),
    handlers: {
      'project:list': () => forWhoeverAsked(requests.handleListCanonicalProjectWorkspaces),
      'project:files': (_event, projectId, relativePath) =>
        forWhoeverAsked(() => requests.handleListCanonicalProjectWorkspaceFiles(projectId, relativePath)),
      'project:request': (_event, path, options) =>
        forWhoeverAsked(() => requests.handleProjectWorkspaceRequest(path, options)),
      'project:downloadPackage': (_event, url, name) => requests.handleProjectWorkspacePackageDownload(url, name),
      'project:createFromFolder': () => imported(folders.importFromPicker),
      'project:resyncLocalFolder': async (_event, projectId) => {
        const answer = await imported(() => folders.resync(projectId ?? ''));
        return 'cancelled' in answer ? { success: false as const } : answer;
      },
      'project:forgetLocalFolder': async (_event, projectId) => ({ success: folders.revokeProject(String(projectId)) }),
      'projectRules:request': (_event, asked) => forWhoeverAsked(() => rules(asked)),
      'assistantArtifact:projectPlacement': (_event, asked) => forWhoeverAsked(() => requests.readArtifactFact(asked)),
      'assistantArtifact:conversion': (_event, asked) =>
        typeof asked === 'string' ? forWhoeverAsked(() => requests.readArtifactFact(asked)) : asked,
    } satisfies RequestHandlers<unknown>,
  };
}
