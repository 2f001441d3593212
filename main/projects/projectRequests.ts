/** The window's way to projects at Core, in the name of whoever is signed in. */

import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { projectPackageRoute, projectRoutes } from '../../core-contracts/projects/routes.ts';
import { PROJECT_WORKSPACE_HYDRATE_TRUNCATION_HEADER } from '../../core-contracts/projects/values.ts';
import type { AnyRoute } from '../../core-contracts/routes.ts';
import { BodyError, boundedBody } from '../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { RouteAsked } from '../../window-contract/requests/arguments.ts';
import type { ProjectFileListing, ProjectSummary } from '../../window-contract/requests/projects.ts';
import type { IpcAnswer, Refusal } from '../../window-contract/requests/request.ts';
import { durableRunError } from '../shared/core-requests/chatRequests.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { bridgedAnswer } from '../shared/core-requests/relayedAnswer.ts';
import { holdFolder } from '../shared/files/heldFolder.ts';
import { claim, discardStaged, replaceFile, stage } from '../shared/files/stagedFiles.ts';
import { canonicalProjectFileEntries, canonicalProjectSummary, type LocalFolderFor } from './projectProjection.ts';

export interface ProjectRequestsOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  gatewayBaseUrl: string;
  /** The empty text while nobody is signed in. */
  userToken(): string;
  ownerKey(): string | null;
  localFolderInfoFor: LocalFolderFor;
  /** The system's box for where to save; null when the person closed it. */
  pickSavePath(fileName: string): Promise<string | null>;
  fetch?: typeof globalThis.fetch;
  clock?: Clock;
}

const READ_MS = 10_000;
const REQUEST_MS = 15_000;
const PACKAGE_HEAD_MS = 30_000;
const PACKAGE_IDLE_MS = 30_000;
const PACKAGE_BYTES = 134_217_728;
const BODY_CHARS = 4 * 1024 * 1024;
const PACKAGE_NAME = /^[A-Za-z0-9._-]{1,512}$/;
const PACKAGE_ENDING = '.veskproject.json.gz';
/** As Core writes them: nothing that an address parser drops or reads otherwise. */
const QUERY = /^[!-~]{0,4096}$/;

const admitted: readonly AnyRoute[] = Object.values(projectRoutes);

/** The path as it goes to Core; throws for any other one. */
function normalizeProjectWorkspacePath(path: string | null, method: string): string {
  const isKnown = path !== null && admitted.some(route => route.accepts(path, method));
  if (!isKnown) throw new Error('project_workspace_path_not_allowed');
  return path;
}

function packagePath(address: unknown): string {
  const target = typeof address === 'string' ? address : '';
  const [path = '', ...query] = target.split('?');
  const isOne = query.length <= 1 && projectPackageRoute.accepts(path) && QUERY.test(query[0] ?? '');
  if (!isOne || /[#\\]/.test(target)) throw new Error('project_workspace_download_path_invalid');
  return target;
}

export function createProjectRequests(options: ProjectRequestsOptions) {
  const { fetchJson, gatewayBaseUrl, userToken, localFolderInfoFor, pickSavePath, clock = systemClock } = options;

  const bearer = (accept = 'application/json') => {
    const token = userToken();
    return { Accept: accept, ...(token !== '' && { Authorization: `Bearer ${token}` }) };
  };
  const signedIn = (accept?: string) => {
    if (userToken() === '') throw new Error('project_workspace_auth_required');
    return bearer(accept);
  };

  async function fetchCanonicalProjectWorkspace(pathAndQuery: string): Promise<unknown> {
    const { ok, status, data } = await fetchJson(gatewayBaseUrl + pathAndQuery, {
      headers: bearer(),
      timeoutMs: READ_MS,
    });
    if (!ok) throw new Error(durableRunError(data, status));
    return data;
  }

  const answered = async <A extends IpcAnswer>(work: () => Promise<A>): Promise<A | IpcAnswer> => {
    try {
      return await work();
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  };

  async function readArtifactFact(path: string): Promise<IpcAnswer> {
    if (userToken() === '') return { success: false, status: 401, error: 'auth_required' };
    return answered(async () =>
      bridgedAnswer(await fetchJson(gatewayBaseUrl + path, { headers: bearer(), timeoutMs: READ_MS })),
    );
  }

  /** Saved whole or not at all, and over another file only where the person was asked about that one. */
  async function save(path: string, bytes: Uint8Array) {
    const wasThere = existsSync(path);
    const folder = await holdFolder(dirname(path));
    try {
      const staged = await stage(folder, bytes);
      try {
        if (wasThere) await replaceFile(folder, staged, basename(path));
        else if ((await claim(folder, staged, [basename(path)])) === null)
          throw new Error('project_workspace_download_name_taken');
      } catch (error) {
        await discardStaged(folder, staged);
        throw error;
      }
    } finally {
      await folder.close();
    }
  }

  async function downloadPackage(target: string): Promise<Uint8Array> {
    const headers = signedIn('application/gzip');
    const late = new AbortController();
    const stopTimer = clock.after(PACKAGE_HEAD_MS, () => late.abort(new Error('VeskBrell did not answer in time.')));
    const { fetch = globalThis.fetch } = options;
    const answer = await fetch(gatewayBaseUrl + target, { headers, redirect: 'error', signal: late.signal }).finally(
      stopTimer,
    );
    const isPackage = (answer.headers.get('content-type') ?? '').toLowerCase().startsWith('application/gzip');
    if (!answer.ok || !isPackage) {
      await answer.body?.cancel();
      throw new Error(`VeskBrell returned HTTP ${answer.status}`);
    }
    const bytes = await boundedBody(answer, { max: PACKAGE_BYTES, idleMs: PACKAGE_IDLE_MS, clock }).catch(error => {
      const isTooLarge = error instanceof BodyError && error.code === 'body_too_large';
      throw isTooLarge ? new Error('project_workspace_download_size_invalid') : error;
    });
    if (bytes.byteLength === 0) throw new Error('project_workspace_download_size_invalid');
    return bytes;
  }

  return {
    fetchCanonicalProjectWorkspace,

    async handleListCanonicalProjectWorkspaces(): Promise<ProjectSummary[]> {
      const answer = await fetchCanonicalProjectWorkspace(projectRoutes.list.path({ limit: 100 }));
      const projects = isRecord(answer) && own(answer, 'ok') === true ? own(answer, 'projects') : null;
      if (!Array.isArray(projects)) throw new Error('Project Workspace response is invalid.');
      return projects.map(project => canonicalProjectSummary(project, localFolderInfoFor));
    },

    async handleListCanonicalProjectWorkspaceFiles(
      id: string | null,
      relativePath: string | null,
    ): Promise<({ success: true } & ProjectFileListing) | Refusal> {
      try {
        if (id === null) throw new Error('Project Workspace id is invalid.');
        if (relativePath === null) throw new Error('Project Workspace path is invalid.');
        const answer = await fetchCanonicalProjectWorkspace(projectRoutes.hydrate.path({ projectId: id }));
        const hydrate = isRecord(answer) && own(answer, 'ok') === true ? own(answer, 'hydrate') : null;
        return { success: true, ...canonicalProjectFileEntries(hydrate, id, relativePath) };
      } catch (error) {
        return { success: false, error: messageOf(error) };
      }
    },

    handleProjectWorkspaceRequest: (path: string | null, { method = 'GET', body: sent }: RouteAsked) =>
      answered(async () => {
        const target = normalizeProjectWorkspacePath(path, method);
        const headers = signedIn();
        const isPost = method === 'POST';
        const body = isPost ? JSON.stringify(isRecord(sent) ? sent : {}) : undefined;
        if ((body?.length ?? 0) > BODY_CHARS) throw new Error('project_workspace_body_too_large');
        const answer = await fetchJson(gatewayBaseUrl + target, {
          method,
          headers: { ...headers, ...(isPost && { 'Content-Type': 'application/json' }) },
          ...(body !== undefined && { body }),
          timeoutMs: REQUEST_MS,
        });
        const hydrateTruncation = answer.headers?.get(PROJECT_WORKSPACE_HYDRATE_TRUNCATION_HEADER);
        return { ...bridgedAnswer(answer), ...(hydrateTruncation && { hydrateTruncation }) };
      }),

    async handleProjectWorkspacePackageDownload(downloadUrl: unknown, fileName: unknown) {
      try {
        const target = packagePath(downloadUrl);
        const name = typeof fileName === 'string' ? fileName.trim() : '';
        if (!PACKAGE_NAME.test(name) || !name.endsWith(PACKAGE_ENDING)) {
          throw new Error('project_workspace_download_name_invalid');
        }
        const owner = options.ownerKey();
        const bytes = await downloadPackage(target);
        if (options.ownerKey() !== owner) throw new Error('project_workspace_auth_required');
        const path = await pickSavePath(name);
        if (!path) return { success: false as const, cancelled: true as const };
        await save(path, bytes);
        return { success: true as const, path };
      } catch (error) {
        return { success: false as const, error: messageOf(error) };
      }
    },

    readArtifactFact,
  };
}
