/** Makes a bound folder known to Core, by the Runner where it can and from here where it can't. */
import { createHash } from 'node:crypto';
import {
  type BindingProject,
  buildLocalWorkspaceBindingRegistration,
  buildLocalWorkspaceManifest,
  classifyLocalWorkspaceBindingFailure,
  isToolchainProfileId,
  parseWorkspaceBindingListResponse,
  parseWorkspaceBindingRecord,
  type WorkspaceBindingRecord,
  type WorkspaceBindingV1,
  type WorkspaceManifestV1,
} from '../../../core-adapter/projects/localWorkspaceBinding.ts';
import { sanitizeRunnerBinding } from '../../../core-contracts/runner/binding.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { folderPath } from '../../../core-contracts/runner/forms.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own, readable, record, self, where } from '../../../shared/reading/read.ts';
import { count, cut, object, text } from '../../../shared/reading/values.ts';
import type { CoreRegistration } from '../../../window-contract/requests/runner/runner.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { failureDetails } from '../connection/operation.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import type { ControlRequest } from '../relay/controlRequest.ts';
import type { LocalRunnerBindingRecord } from './bindingRecord.ts';

/** With these a Runner says that it can't do it itself: an older one, or one whose agent is switched off. */
export const RUNNER_CONTROL_FALLBACK_CODES: readonly string[] = [
  'runner_method_unsupported',
  'rpc_method_not_found',
  'device_agent_disabled',
  'host_not_attached',
]; // assumed
export const canDoItHere = (error: unknown): boolean =>
  RUNNER_CONTROL_FALLBACK_CODES.includes(codeOfFailure(error, ''));

export interface RegistrationOutcome extends CoreRegistration {
  binding?: WorkspaceBindingV1;
  /** Said only by a Runner that registered by itself. */
  attached?: boolean;
  manifest?: LocalRunnerBindingRecord['manifest'];
}

export interface FolderTimings {
  healthTimeoutMs: number;
  coreRequestTimeoutMs: number;
  bindingCreateTimeoutMs: number;
}
export interface FolderRegistrationOptions {
  control: ControlRequest;
  /** Whether this device is known to Core, and somebody is signed in. */
  isDeskReady(): boolean;
  /** Another account may have signed in while the Runner looked through the folder: Core must not give it to that one. */
  isOwnFolder(rootId: string): boolean;
  timings: FolderTimings;
  log: Pick<Log, 'warn'>;
}
export type FolderRegistration = ReturnType<typeof createFolderRegistration>;

const sha256Hex = (material: string) => createHash('sha256').update(material).digest('hex');
const manifestFile = where(
  record({
    type: text(),
    path: folderPath,
    size: count,
    sha256: self(file => text()(own(file, 'sha256')) ?? null),
  }),
  ({ type }) => type === 'file',
);
const manifestFiles = readable(manifestFile);

const failed = (code: string): RegistrationOutcome => ({ state: 'failed', code, currentGeneration: null });

/** What the folder's record says of a failure at Core. */
export function registrationFailure(error: unknown): CoreRegistration {
  const details = failureDetails(error) ?? {};
  const given = isRecord(error) ? error : {};
  const code = codeOfFailure(error, '');
  const status = count(details['status']) ?? count(own(given, 'status'));
  const kind = classifyLocalWorkspaceBindingFailure({ code, status });
  return {
    state: kind === 'unsupported' ? 'unsupported' : 'failed',
    code: code || `core_${kind}`,
    currentGeneration: count(details['currentGeneration']) ?? null,
  };
}

export function createFolderRegistration(options: FolderRegistrationOptions) {
  const { control, isDeskReady, isOwnFolder, timings, log } = options;
  const { healthTimeoutMs, coreRequestTimeoutMs, bindingCreateTimeoutMs } = timings;

  const registration = {
    /** Null when this Runner can't. */
    async registerViaRunner(
      rpc: LocalRunnerRpcClient,
      rootId: string,
      attachProjectId: string | null,
      title: string,
    ): Promise<RegistrationOutcome | null> {
      const project: BindingProject = attachProjectId
        ? { mode: 'attach', projectId: attachProjectId }
        : { mode: 'create', title: cut(title, 200) };
      try {
        const timeoutMs = bindingCreateTimeoutMs;
        const answer = object(await rpc.request('binding.register', { rootId, project }, { timeoutMs })) ?? {};
        const row = sanitizeRunnerBinding(own(answer, 'binding'));
        const core = parseWorkspaceBindingRecord({
          binding: own(object(own(answer, 'binding')) ?? {}, 'workspaceBinding'),
          manifest: own(answer, 'manifest'),
        });
        const { binding, manifest } = core;
        if (!row || binding.rootId !== rootId || binding.storageLocation !== 'device') {
          return failed('workspace_binding_mismatch');
        }
        const digest = manifest?.digest;
        return {
          state: 'registered',
          code: null,
          currentGeneration: null,
          binding,
          attached: row.state === 'attached',
          manifest:
            manifest && digest ? { fileCount: manifest.fileCount, totalBytes: manifest.totalBytes, digest } : null,
        };
      } catch (error) {
        return canDoItHere(error) ? null : registrationFailure(error);
      }
    },

    async registerWithCore(
      folder: Pick<
        LocalRunnerBindingRecord,
        'rootId' | 'generation' | 'editStrategy' | 'label' | 'protectedPathsRevision'
      >,
      manifest: WorkspaceManifestV1 | null,
      toolchainProfileId: string | null,
      attachProjectId: string | null,
    ): Promise<RegistrationOutcome> {
      if (!isDeskReady()) return failed('desktop_not_ready');
      if (!isOwnFolder(folder.rootId)) return failed('not_signed_in');
      if (!manifest) return failed('runner_manifest_missing');
      let body: unknown;
      try {
        body = buildLocalWorkspaceBindingRegistration({
          ...folder,
          rootLabel: folder.label,
          manifest,
          toolchainProfileId,
          editStrategy: folder.editStrategy ?? 'direct',
          project: attachProjectId
            ? { mode: 'attach', projectId: attachProjectId }
            : { mode: 'create', title: folder.label },
        });
      } catch (error) {
        return failed(codeOfFailure(error, 'workspace_binding_invalid'));
      }
      try {
        const answer = await control('POST', LOCAL_RUNNER_CONTROL_ROUTES.bindings.path(), body);
        return {
          state: 'registered',
          code: null,
          currentGeneration: null,
          binding: checkedRecord(answer, folder).binding,
        };
      } catch (error) {
        return registrationFailure(error);
      }
    },

    /** Core may know a folder although its answer never came: then it is in Core's list. */
    async registeredBefore({ rootId, generation }: LocalRunnerBindingRecord): Promise<WorkspaceBindingV1 | null> {
      const listed = await control('GET', LOCAL_RUNNER_CONTROL_ROUTES.bindings.path())
        .then(parseWorkspaceBindingListResponse)
        .catch(() => []);
      const isIt = ({ binding }: WorkspaceBindingRecord) =>
        binding.rootId === rootId &&
        binding.generation === generation &&
        binding.storageLocation === 'device' &&
        binding.revokedAt === undefined;
      return listed.find(isIt)?.binding ?? null;
    },

    async bindingManifest(rpc: LocalRunnerRpcClient, rootId: string) {
      try {
        const answer = await rpc.request('binding.manifest', { rootId }, { timeoutMs: bindingCreateTimeoutMs });
        const files = isRecord(answer) ? manifestFiles(own(answer, 'files')) : undefined;
        if (!files || !isRecord(answer)) return null;
        const runnerTruncated = own(answer, 'truncated') === true;
        const core = buildLocalWorkspaceManifest(files, { runnerTruncated, sha256Hex });
        const { fileCount, totalBytes, digest } = core;
        return { core, summary: { fileCount, totalBytes, digest } };
      } catch {
        return null;
      }
    },

    /** Which tools the Runner found here. Core has a profile of its own for a Runner that doesn't say. */
    async toolchainProfileId(rpc: LocalRunnerRpcClient): Promise<string | null> {
      const ask = async (params: object, timeoutMs: number) => {
        const answer = object(await rpc.request('toolchain.get', params, { timeoutMs })) ?? {};
        const id = own(object(own(answer, 'toolchain')) ?? {}, 'toolchainProfileId');
        return isToolchainProfileId(id) ? id : null;
      };
      try {
        return (await ask({}, healthTimeoutMs)) ?? (await ask({ refresh: true }, coreRequestTimeoutMs));
      } catch {
        return null;
      }
    },

    /** From then on the Runner takes Core's commands for the folder. */
    async attachBinding(rpc: LocalRunnerRpcClient, { rootId, bindingId, projectId, ownerNodeId }: WorkspaceBindingV1) {
      try {
        await rpc.request('binding.attach', { rootId, workspaceBindingId: bindingId, projectId, ownerNodeId });
        return { attached: true, code: null };
      } catch (error) {
        const code = codeOfFailure(error, 'attach_failed');
        log.warn(`Local Runner did not attach the Core binding (${code}).`);
        return { attached: false, code };
      }
    },
  };
  return registration;
}

/** Core's record, when it is about this folder as it is now. */
export function checkedRecord(
  answer: unknown,
  { rootId, generation }: Pick<LocalRunnerBindingRecord, 'rootId' | 'generation'>,
): WorkspaceBindingRecord {
  const core = parseWorkspaceBindingRecord(answer);
  const { binding } = core;
  if (binding.rootId !== rootId || binding.generation !== generation || binding.storageLocation !== 'device') {
    throw hostError('workspace_binding_mismatch');
  }
  return core;
}

/** What Core's binding and its attachment change in the folder's record. */
export const coreBindingFacts = (
  { projectId, bindingId, storageLocation, ownerNodeId }: WorkspaceBindingV1,
  { attached, code }: { attached: boolean; code: string | null },
): Partial<LocalRunnerBindingRecord> => ({
  projectId,
  workspaceBindingId: bindingId,
  storageLocation,
  ownerNodeId,
  attached,
  coreRegistration: { state: 'registered', code: attached ? null : code, currentGeneration: null },
});
