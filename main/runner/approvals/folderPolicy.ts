/** What a folder allows. The Runner keeps and enforces it, and takes nothing wider without the person's own yes. */
import { createHash } from 'node:crypto';
import {
  legacyPresetForPolicy,
  type PermissionPolicyV2,
  permissionPolicyChangeMaterial,
  policyFromLegacyPreset,
  ruleText,
  runnerNormalizedPolicy,
  sanitizePermissionPolicy,
} from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import { isLocalPermissionPreset } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import {
  type PolicyInventory,
  sanitizePolicyInventory,
} from '../../../core-contracts/runner/approvals/policyInventory.ts';
import { canAllowPackageRegistries } from '../../../core-contracts/runner/approvals/taskScope.ts';
import { isLocalRootId } from '../../../core-contracts/runner/forms.ts';
import { sameJson } from '../../../shared/json.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { count, object, text } from '../../../shared/reading/values.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import type { FolderPolicyAnswer, PolicyChangeAnswer } from '../../../window-contract/requests/runner/runner.ts';
import { noteFound } from '../../shared/platform/lostAnswers.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { isUnanswered, LocalRunnerRpcError } from '../connection/rpcClient.ts';
import { type RunnerConnection, type RunnerLink, requireConnection, soonConnected } from '../connection/runnerLink.ts';
import type { LocalRunnerBindingRecord } from '../folders/bindingRecord.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import type { IssueRuntimeSpec } from '../folders/runtimeSpec.ts';
import { type Confirmer, personConfirmation } from './confirmThen.ts';

export interface FolderPolicyOptions {
  link: Pick<RunnerLink, 'current' | 'onConnected'>;
  records: FolderRecords;
  issueRuntimeSpec: IssueRuntimeSpec;
  confirmer: Confirmer;
  deviceName(): string;
  /** Whether the Runner can shut its commands in completely. */
  allowsStrongIsolation(): boolean;
  timings: { healthTimeoutMs: number };
  log: Pick<Log, 'info'>;
}
export type FolderPolicies = ReturnType<typeof createFolderPolicies>;

const CODES = {
  cancelled: 'policy_native_dialog_cancelled',
  automated: 'policy_full_access_automation_context',
  unavailable: 'policy_native_confirmation_unavailable',
};
const isUnsupported = (error: unknown) =>
  ['runner_method_unsupported', 'rpc_method_not_found'].includes(codeOfFailure(error, ''));

/** One that says nothing of the data leaves that as it is. */
function isSamePolicy(now: PermissionPolicyV2, { dataPolicy = now.dataPolicy, ...wanted }: PermissionPolicyV2) {
  return sameJson(
    runnerNormalizedPolicy(now),
    runnerNormalizedPolicy({ ...wanted, ...(dataPolicy && { dataPolicy }) }),
  );
}

/** Why the Runner did not take a change without the person. */
function missingConfirmation(error: unknown): boolean {
  if (!(error instanceof LocalRunnerRpcError) || error.code !== 'approval_native_confirmation_required') return false;
  const data = object(error.data) ?? {};
  const reason = text()(own(data, 'reason')) ?? text()(own(object(own(data, 'details')) ?? {}, 'reason'));
  return reason === undefined || reason === 'missing';
}

export function createFolderPolicies(options: FolderPolicyOptions) {
  const { link, records, issueRuntimeSpec, confirmer, deviceName, allowsStrongIsolation, log } = options;
  const timeoutMs = options.timings.healthTimeoutMs;
  /** Whether the Runner knows policies; null until it was asked. */
  let hasPolicies: boolean | null = null;
  let inventory: PolicyInventory | null = null;
  /** Whether it says which older permissions it no longer honours. */
  let hasBounds = false;
  link.onConnected(() => {
    hasPolicies = null;
  });

  function folderOf(rootId: unknown, code = 'binding_root_invalid'): LocalRunnerBindingRecord {
    if (!isLocalRootId(rootId)) throw hostError(code);
    // What one account allows in its folder is not for another to change.
    const folder = records.ownRecord(rootId);
    if (!folder) throw hostError('binding_not_found');
    return folder;
  }

  async function readPolicy(folder: LocalRunnerBindingRecord): Promise<FolderPolicyAnswer> {
    const { rootId } = folder;
    const derived = () => ({
      policy: folder.policy ?? policyFromLegacyPreset(folder.preset),
      source: 'derived' as const,
    });
    if (hasPolicies === false) return derived();
    const { rpc } = requireConnection(link);
    let answer: unknown;
    try {
      answer = await rpc.request('policy.get', { rootId }, { timeoutMs });
    } catch (error) {
      if (codeOfFailure(error, '') !== 'runner_method_unsupported') throw error;
      hasPolicies = false;
      return derived();
    }
    hasPolicies = true;
    const policy = sanitizePermissionPolicy((isRecord(answer) && own(answer, 'policy')) || answer);
    if (!policy) throw hostError('runner_policy_invalid');
    if (!sameJson(records.hostRecord(rootId)?.policy, policy)) keepPolicy(rootId, policy);
    return { policy, source: 'runner' };
  }

  function keepPolicy(rootId: string, policy: PermissionPolicyV2) {
    // A policy that says nothing of the data leaves that as it is.
    const { dataPolicy } = policy;
    records.change(rootId, {
      policy,
      preset: legacyPresetForPolicy(policy).preset,
      ...(dataPolicy && { dataPolicy }),
    });
    records.emitBindings();
  }

  /** Where nobody answers, what the folder allows since tells whether the change counted; the window hears that in any case. */
  async function change({ rpc }: RunnerConnection, method: string, params: JsonRecord, wanted: PermissionPolicyV2) {
    const rootId = String(params['rootId']);
    const readAgain = async () => (await soonConnected(link)) && readPolicy(folderOf(rootId));
    try {
      return await rpc.request(method, params, { onLate: () => void readAgain().catch(() => {}) });
    } catch (error) {
      if (!isUnanswered(error)) throw error;
      const now = await readAgain().catch(() => null);
      if (now?.source !== 'runner') throw error;
      noteFound();
      if (!isSamePolicy(now.policy, wanted)) throw error;
      return { policy: now.policy };
    }
  }

  async function revisionOf({ rpc }: RunnerConnection, rootId: string): Promise<number> {
    const answer = await rpc.request('policy.get', { rootId }, { timeoutMs }).catch(() => null);
    return count(own(object(answer) ?? {}, 'revision')) ?? 0;
  }

  /** Sends the change. When it widens the folder, the person is asked, and it is sent once more with the proof. */
  async function withPolicyChangeConfirmation(
    connection: RunnerConnection,
    folder: LocalRunnerBindingRecord,
    asked: { method: string; params: JsonRecord; bound: unknown; shown: PermissionPolicyV2 },
  ): Promise<unknown> {
    const { method, params, bound, shown } = asked;
    const { rootId, label, displayPath } = folder;
    try {
      return await change(connection, method, params, shown);
    } catch (error) {
      if (!missingConfirmation(error)) throw error;
    }
    const baseRevision = await revisionOf(connection, rootId);
    const oldRules = new Set((folder.policy?.rules ?? []).map(ruleText));
    const newRules = shown.rules
      .filter(rule => rule.effect === 'allow' && !oldRules.has(ruleText(rule)))
      .map(({ match }) => `${match.kind} ${match.pattern}`);
    const material = permissionPolicyChangeMaterial({ rootId, baseRevision, policy: bound, outputPaths: null });
    const { scope, approval, network, allowlist, dataPolicy } = shown;
    const known = records.summary(folder).dataPolicy;
    const confirmation = await personConfirmation({
      confirmer,
      connection,
      codes: CODES,
      prompt: {
        kind: 'policy_change',
        subject: label,
        folder: displayPath || label,
        deviceName: deviceName(),
        network: null,
        evidence: [],
        policy: {
          scope,
          approval,
          network,
          allowlist: [...allowlist],
          newRules,
          ...(dataPolicy && dataPolicy !== known && { dataPolicy }),
        },
      },
      subject: {
        purpose: 'policy_change',
        subjectId: rootId,
        binding: createHash('sha256').update(material).digest('hex'),
      },
      stillAsked: () => folderOf(rootId),
      refused: code => log.info(`Policy change for ${rootId} not applied (${code}).`),
    });
    log.info(`Policy change for ${rootId} confirmed in the system dialog (revision ${baseRevision}).`);
    return change(connection, method, { ...params, confirmation }, shown);
  }

  /** The folder's spec at Core follows what it allows now. */
  async function withNewSpec({ rpc }: RunnerConnection, rootId: string, runnerSpec?: unknown) {
    const folder = records.hostRecord(rootId);
    const changed = folder && records.change(rootId, { runtimeSpec: await issueRuntimeSpec(rpc, folder, runnerSpec) });
    records.emitBindings();
    if (!changed) throw hostError('binding_not_found');
    return records.summary(changed);
  }

  /** With each connection, and after a change, which may ask for what the Runner no longer honours. Never fails. */
  async function refreshPolicyInventory({ rpc }: Pick<RunnerConnection, 'rpc'>): Promise<void> {
    try {
      inventory = sanitizePolicyInventory(await rpc.request('policy.inventory', {}, { timeoutMs }));
      hasBounds = true;
      const folders = inventory?.needsReconfirmation.length ?? 0;
      if (folders > 0) {
        log.info(
          `Local Runner no longer honours stored authority in ${folders} folder(s); asking the user to re-confirm.`,
        );
      }
    } catch (error) {
      inventory = null;
      if (isUnsupported(error)) hasBounds = false;
    }
  }

  async function changePolicy(rootId: unknown, asked: unknown): Promise<PolicyChangeAnswer> {
    const policy = sanitizePermissionPolicy(asked);
    if (!policy) throw hostError('policy_request_invalid');
    const folder = folderOf(rootId);
    if (policy.scope === 'isolated' && !allowsStrongIsolation()) throw hostError('preset_backend_unavailable');
    const connection = requireConnection(link);
    const change = { rootId: folder.rootId, policy };
    const bound = runnerNormalizedPolicy(policy);
    try {
      const answer = await withPolicyChangeConfirmation(connection, folder, {
        method: 'policy.set',
        params: change,
        bound,
        shown: policy,
      });
      hasPolicies = true;
      if (hasBounds) await refreshPolicyInventory(connection);
      keepPolicy(folder.rootId, sanitizePermissionPolicy(own(object(answer) ?? {}, 'policy')) ?? policy);
      return { binding: await withNewSpec(connection, folder.rootId), applied: 'policy_v2', notice: null };
    } catch (error) {
      if (codeOfFailure(error, '') !== 'runner_method_unsupported') throw error;
      hasPolicies = false;
    }
    // An older Runner knows presets alone, and the person is told what it can't honour.
    const { preset, networkPolicyId, lossy } = legacyPresetForPolicy(policy);
    await withPolicyChangeConfirmation(connection, folder, {
      method: 'policy.setPreset',
      params: { rootId: folder.rootId, preset },
      shown: policyFromLegacyPreset(preset),
      bound: { preset, networkPolicyId },
    });
    records.change(folder.rootId, { preset, policy: null });
    return { binding: await withNewSpec(connection, folder.rootId), applied: 'preset_v1', notice: lossy };
  }

  const setPolicy = (rootId: unknown, policy: unknown) => call(() => changePolicy(rootId, policy), 'policy_failed');

  return {
    /** For `runtimeSpec.request`. */
    hasPolicies: () => hasPolicies === true,
    inventory: () => inventory,
    hasPermissionBounds: () => hasBounds,

    getPolicy: (rootId: unknown) => call(() => readPolicy(folderOf(rootId)), 'policy_read_failed'),
    setPolicy,

    /** From the short list of presets. Full access is had through its policy alone. */
    setPreset: (rootId: unknown, preset: unknown) =>
      call(async () => {
        if (!isLocalPermissionPreset(preset) || preset === 'full_access') throw hostError('preset_request_invalid');
        const folder = folderOf(rootId, 'preset_request_invalid');
        if (preset === 'strong_isolation' && !allowsStrongIsolation()) throw hostError('preset_backend_unavailable');
        const connection = requireConnection(link);
        const answer = object(
          await withPolicyChangeConfirmation(connection, folder, {
            method: 'policy.setPreset',
            params: { rootId: folder.rootId, preset },
            bound: { preset, networkPolicyId: null },
            shown: policyFromLegacyPreset(preset),
          }),
        );
        records.change(folder.rootId, { preset, policy: sanitizePermissionPolicy(own(answer ?? {}, 'policy')) });
        return withNewSpec(connection, folder.rootId, own(answer ?? {}, 'runtimeSpec'));
      }, 'preset_failed'),

    /** One answer for all questions of the folder about package registries. */
    async setFolderPackageRegistries(rootId: unknown, allow: boolean): Promise<OperationResult<PolicyChangeAnswer>> {
      const read = await call(() => readPolicy(folderOf(rootId)), 'policy_read_failed');
      if (!read.ok) return read;
      const { policy } = read.value;
      if ((policy.network === 'package_registries') === allow) {
        return call(
          () => ({ binding: records.summary(folderOf(rootId)), applied: 'policy_v2' as const, notice: null }),
          'policy_failed',
        );
      }
      if (allow && !canAllowPackageRegistries(policy)) return { ok: false, code: 'policy_registries_not_applicable' };
      return setPolicy(rootId, { ...policy, network: allow ? 'package_registries' : 'off', allowlist: [] });
    },

    refreshPolicyInventory,
  };
}
