/** Files of bound folders, through the Runner: it knows the place, keeps to the policy and notes every change. */
import { createHash } from 'node:crypto';
import {
  isFileSearchQuery,
  LOCAL_FILES_DELETE_FEATURE,
  LOCAL_FILES_FEATURE,
  LOCAL_FILES_LIMITS,
  sanitizeFileContent,
  sanitizeFileDeleteReceipt,
  sanitizeFileListing,
  sanitizeFileSearchResult,
  sanitizeFileWriteReceipt,
} from '../../../core-contracts/runner/files/projectFiles.ts';
import { isLocalRootId, isSafeDirectoryPath, isSafeRelativePath } from '../../../core-contracts/runner/forms.ts';
import {
  LOCAL_RUNNER_EVENT_CHANNELS,
  type LocalRunnerChangesHint,
} from '../../../core-contracts/runner/runs/eventChannels.ts';
import { cut } from '../../../shared/reading/values.ts';
import type {
  DeleteFileOptions,
  ReadFileOptions,
  SearchFileOptions,
  WriteFileOptions,
} from '../../../window-contract/requests/runner/fileOptions.ts';
import { noteFound } from '../../shared/platform/lostAnswers.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { isUnanswered } from '../connection/rpcClient.ts';
import { hasFeature, type RunnerLink, requireConnection, soonConnected } from '../connection/runnerLink.ts';
import type { FolderRecords } from './folderRecords.ts';

export interface ProjectFilesOptions {
  link: Pick<RunnerLink, 'current' | 'onConnected'>;
  records: Pick<FolderRecords, 'requireFolder' | 'bindingForProject'>;
  /** Why nothing can be reached now; null while the Runner runs. */
  unavailable(): 'runner_not_installed' | 'runner_unavailable' | null;
  timings: { coreRequestTimeoutMs: number };
  emit(channel: string, payload: unknown): void;
}
export type ProjectFiles = ReturnType<typeof createProjectFiles>;

const { writeBytes, listEntries, summaryChars } = LOCAL_FILES_LIMITS;

export function createProjectFiles({ link, records, unavailable, timings, emit }: ProjectFilesOptions) {
  const invalid = () => hostError('files_request_invalid');

  function checkedRoot(rootId: unknown): string {
    if (!isLocalRootId(rootId)) throw hostError('binding_root_invalid');
    return rootId;
  }
  function checkedPath(path: unknown): string {
    if (!isSafeRelativePath(path)) throw invalid();
    return path;
  }
  const answered = <T>(read: T | null): T => {
    if (read === null) throw hostError('runner_files_invalid');
    return read;
  };
  /** A Runner that turns out to lack a method lacks it until its next hello. */
  async function request(method: string, params: object, timeoutMs = timings.coreRequestTimeoutMs) {
    const connection = requireConnection(link);
    const [feature, code] =
      method === 'files.delete'
        ? [LOCAL_FILES_DELETE_FEATURE, 'runner_files_delete_unsupported']
        : [LOCAL_FILES_FEATURE, 'runner_files_unsupported'];
    if (!hasFeature(connection, LOCAL_FILES_FEATURE)) throw hostError('runner_files_unsupported');
    if (!hasFeature(connection, feature)) throw hostError(code);
    try {
      return await connection.rpc.request(method, params, { timeoutMs });
    } catch (error) {
      if (codeOfFailure(error, '') !== 'runner_method_unsupported') throw error;
      connection.unsupported.add(feature);
      throw hostError(code);
    }
  }
  const changed = (rootId: string, runId: string | null) =>
    emit(LOCAL_RUNNER_EVENT_CHANNELS.changes, { rootId, runId, source: 'run' } satisfies LocalRunnerChangesHint);

  /** For a change whose answer was lost: the revision that the file has now, null where there is none. */
  async function revisionAfter(error: unknown, rootId: string, path: string): Promise<string | null> {
    if (!isUnanswered(error)) throw error;
    await soonConnected(link);
    try {
      const params = { rootId, path, offset: 0, length: 1, encoding: 'base64' };
      const { revision } = answered(sanitizeFileContent(await request('files.read', params), path));
      noteFound();
      return revision;
    } catch (failure) {
      if (codeOfFailure(failure, '') !== 'file_not_found') throw error;
      noteFound();
      return null;
    }
  }

  const filesList = (root: unknown, directory: unknown = '') =>
    call(async () => {
      const rootId = checkedRoot(root);
      if (!isSafeDirectoryPath(directory)) throw invalid();
      records.requireFolder(rootId);
      const params = { rootId, path: directory, limit: listEntries, includeIgnored: true };
      return answered(sanitizeFileListing(await request('files.list', params), directory));
    }, 'files_list_failed');

  const filesRead = (root: unknown, asked: unknown, options: ReadFileOptions) =>
    call(async () => {
      const rootId = checkedRoot(root);
      const path = checkedPath(asked);
      records.requireFolder(rootId);
      const params = { rootId, path, ...options };
      return answered(sanitizeFileContent(await request('files.read', params), path));
    }, 'files_read_failed');

  const filesWrite = (root: unknown, asked: unknown, content: unknown, options: WriteFileOptions) =>
    call(async () => {
      const rootId = checkedRoot(root);
      const path = checkedPath(asked);
      if (typeof content !== 'string') throw invalid();
      records.requireFolder(rootId);
      const { encoding, expectedRevision } = options;
      if (Buffer.byteLength(content, encoding) > writeBytes) throw hostError('file_too_large');
      const summary = cut(options.summary.replace(/[\u0000-\u001f\u007f]/g, ' ').trim(), summaryChars);
      const params = {
        rootId,
        path,
        content,
        encoding,
        ...(expectedRevision && { expectedRevision }),
        ...(summary && { summary }),
      };
      const bytes = Buffer.from(content, encoding);
      const receipt = await request('files.write', params, 60_000).then(
        answer => answered(sanitizeFileWriteReceipt(answer, path)),
        async error => {
          const revision = await revisionAfter(error, rootId, path);
          if (revision !== createHash('sha256').update(bytes).digest('hex')) throw error;
          return { path, revision, bytes: bytes.length, changeId: null };
        },
      );
      changed(rootId, null);
      return receipt;
    }, 'files_write_failed');

  const filesDelete = (root: unknown, asked: unknown, { expectedRevision }: DeleteFileOptions) =>
    call(async () => {
      const rootId = checkedRoot(root);
      const path = checkedPath(asked);
      records.requireFolder(rootId);
      const params = { rootId, path, ...(expectedRevision && { expectedRevision }) };
      const receipt = await request('files.delete', params, 60_000).then(
        answer => answered(sanitizeFileDeleteReceipt(answer, path)),
        async error => {
          if ((await revisionAfter(error, rootId, path)) !== null) throw error;
          return { path, previousRevision: expectedRevision, changeId: null, runId: null };
        },
      );
      changed(rootId, receipt.runId);
      return receipt;
    }, 'files_delete_failed');

  const filesSearch = (root: unknown, query: unknown, { limit, pathPrefix }: SearchFileOptions) =>
    call(async () => {
      const rootId = checkedRoot(root);
      if (!isFileSearchQuery(query)) throw invalid();
      records.requireFolder(rootId);
      const params = { rootId, q: query, limit, ...(pathPrefix && { pathPrefix }) };
      return answered(sanitizeFileSearchResult(await request('files.search', params, 30_000)));
    }, 'files_search_failed');

  return {
    filesList,
    filesRead,
    filesWrite,
    filesDelete,
    filesSearch,

    /** For who saves the files of a project; null when its folder is not bound here. */
    projectFilesForProject(projectId: string) {
      const binding = records.bindingForProject(projectId);
      if (!binding) return null;
      const { rootId } = binding;
      const has = (feature: string) => {
        const connection = link.current();
        return connection !== null && hasFeature(connection, feature);
      };
      return {
        rootEvidence: `${rootId}:${binding.generation}`,
        unavailable: () => unavailable() ?? (has(LOCAL_FILES_FEATURE) ? null : ('runner_files_unsupported' as const)),
        /** What is there, not what it says. */
        async read(path: string) {
          const answer = await filesRead(rootId, path, { offset: 0, length: 1, encoding: 'base64' });
          if (!answer.ok) return answer;
          const { revision, size } = answer.value;
          return { ok: true as const, value: { revision, size } };
        },
        async write(path: string, base64: string, expectedRevision: string | null, summary: string) {
          const options = { encoding: 'base64' as const, expectedRevision, summary };
          const answer = await filesWrite(rootId, path, base64, options);
          return answer.ok ? { ok: true as const, value: { revision: answer.value.revision } } : answer;
        },
        canDelete: () => has(LOCAL_FILES_DELETE_FEATURE),
        async remove(path: string, expectedRevision: string) {
          const answer = await filesDelete(rootId, path, { expectedRevision });
          if (!answer.ok) return answer;
          return { ok: true as const, value: { previousRevision: answer.value.previousRevision } };
        },
      };
    },
  };
}
