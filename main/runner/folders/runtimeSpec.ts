/** What Core lets run in a folder: it issues one spec and one grant for it, which the Runner enforces. */
import {
  buildRuntimeSpecIssueRequest,
  parseRuntimeSpecIssueResponse,
} from '../../../core-adapter/projects/localWorkspaceBinding.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { object, text } from '../../../shared/reading/values.ts';
import type { FolderRuntimeSpec } from '../../../window-contract/requests/runner/runner.ts';
import { codeOfFailure } from '../connection/hostError.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import type { ControlRequest } from '../relay/controlRequest.ts';
import { type LocalRunnerBindingRecord, NOT_REGISTERED } from './bindingRecord.ts';
import { canDoItHere, type FolderRegistration, type FolderTimings } from './folderRegistration.ts';

export interface RuntimeSpecOptions {
  control: ControlRequest;
  /** Only the account that bound the folder is issued something for it. */
  isOwnFolder(rootId: string): boolean;
  registration: Pick<FolderRegistration, 'toolchainProfileId'>;
  timings: Pick<FolderTimings, 'healthTimeoutMs' | 'coreRequestTimeoutMs'>;
  /** Such a Runner presents its own policy, so that Core issues one spec only. */
  hasPolicies(): boolean;
}
/** The record's new `runtimeSpec`. It never fails. `runnerSpec` is the Runner's own one, null included, when it was told. */
export type IssueRuntimeSpec = (
  rpc: LocalRunnerRpcClient,
  record: LocalRunnerBindingRecord,
  runnerSpec?: unknown,
) => Promise<FolderRuntimeSpec>;

const idIn = (holder: unknown, key: string) => text()(own(object(holder) ?? {}, key)) ?? null;

export function createRuntimeSpecIssuer(options: RuntimeSpecOptions): IssueRuntimeSpec {
  const { control, isOwnFolder, registration, timings, hasPolicies } = options;
  const { healthTimeoutMs, coreRequestTimeoutMs } = timings;

  return async (rpc, record, runnerSpec) => {
    const { rootId, preset, workspaceBindingId, generation } = record;
    if (!workspaceBindingId || !record.attached) return { ...NOT_REGISTERED, preset };
    const nothing = { runtimeSpecId: null, permissionGrantId: null };
    const failed = (code: string, ids = nothing as Pick<FolderRuntimeSpec, 'runtimeSpecId' | 'permissionGrantId'>) => ({
      state: 'failed' as const,
      ...ids,
      preset,
      code,
    });
    if (!isOwnFolder(rootId)) return failed('not_signed_in');
    try {
      const params = { rootId, ...(!hasPolicies() && { preset }) };
      const answer =
        object(await rpc.request('runtimeSpec.request', params, { timeoutMs: coreRequestTimeoutMs })) ?? {};
      const runtimeSpecId = idIn(own(answer, 'runtimeSpec'), 'runtimeSpecId');
      const permissionGrantId = idIn(own(answer, 'permissionGrant'), 'permissionGrantId');
      return { state: 'issued', runtimeSpecId, permissionGrantId, preset, code: null };
    } catch (error) {
      if (!canDoItHere(error)) return failed(codeOfFailure(error, 'runtime_spec_failed'));
    }

    const ownSpec: JsonRecord = object(runnerSpec === undefined ? await specOfRoot(rpc, rootId) : runnerSpec) ?? {};
    let body: unknown;
    try {
      body = buildRuntimeSpecIssueRequest({
        workspaceBindingId,
        bindingGeneration: generation,
        preset,
        toolchainProfileId:
          text()(own(ownSpec, 'toolchainProfileId')) ??
          record.toolchainProfileId ??
          (await registration.toolchainProfileId(rpc)),
        networkPolicyId: own(ownSpec, 'networkPolicyId'),
        limitsProfileId: own(ownSpec, 'limitsProfileId'),
        sandboxPolicyRevision: own(ownSpec, 'sandboxPolicyRevision'),
      });
    } catch (error) {
      return failed(codeOfFailure(error, 'runtime_spec_request_invalid'));
    }
    if (!isOwnFolder(rootId)) return failed('not_signed_in');
    try {
      const issued = parseRuntimeSpecIssueResponse(
        await control('POST', LOCAL_RUNNER_CONTROL_ROUTES.runtimeSpecs.path(), body),
      );
      const ids = { runtimeSpecId: issued.runtimeSpecId, permissionGrantId: issued.permissionGrantId };
      try {
        await rpc.request('runtimeSpec.put', { spec: issued.runtimeSpec }, { timeoutMs: healthTimeoutMs });
      } catch (error) {
        return failed(codeOfFailure(error, 'runner_runtime_spec_rejected'), ids);
      }
      return { state: 'issued', ...ids, preset, code: null };
    } catch (error) {
      return failed(codeOfFailure(error, 'runtime_spec_failed'));
    }
  };

  /** None from an older Runner, or before it knows its tools. */
  async function specOfRoot(rpc: LocalRunnerRpcClient, rootId: string): Promise<unknown> {
    try {
      const answer = await rpc.request('runtimeSpec.forRoot', { rootId }, { timeoutMs: healthTimeoutMs });
      return own(object(answer) ?? {}, 'runtimeSpec');
    } catch {
      return null;
    }
  }
}
