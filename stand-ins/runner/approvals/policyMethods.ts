/** What each folder allows. A change that widens it needs the person's own yes. */
import {
  type PermissionPolicyV2,
  permissionPolicyChangeMaterial,
  policyFromLegacyPreset,
  ruleText,
  runnerNormalizedPolicy,
  sanitizePermissionPolicy,
} from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import {
  isLocalPermissionPreset,
  LOCAL_PERMISSION_APPROVALS,
  LOCAL_PERMISSION_NETWORKS,
  LOCAL_PERMISSION_SCOPES,
} from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { DEFAULT_LOCAL_DATA_POLICY, LOCAL_DATA_POLICIES } from '../../../core-contracts/runner/settings.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { foldersOf, sha256 } from '../folders/folders.ts';
import { type Connection, Refusal, type Subject } from '../runner.ts';
import { checkConfirmation } from './confirmations.ts';

/** The values of each axis stand in their order of reach. */
function widens(from: PermissionPolicyV2, to: PermissionPolicyV2): boolean {
  const allowed = new Set(from.rules.map(ruleText));
  return (
    LOCAL_PERMISSION_SCOPES.indexOf(to.scope) > LOCAL_PERMISSION_SCOPES.indexOf(from.scope) ||
    LOCAL_PERMISSION_APPROVALS.indexOf(to.approval) > LOCAL_PERMISSION_APPROVALS.indexOf(from.approval) ||
    LOCAL_PERMISSION_NETWORKS.indexOf(to.network) > LOCAL_PERMISSION_NETWORKS.indexOf(from.network) ||
    to.allowlist.some(host => !from.allowlist.includes(host)) ||
    to.rules.some(rule => rule.effect === 'allow' && !allowed.has(ruleText(rule))) ||
    (to.runUnsandboxed !== undefined && from.runUnsandboxed === undefined) ||
    LOCAL_DATA_POLICIES.indexOf(dataOf(to)) < LOCAL_DATA_POLICIES.indexOf(dataOf(from))
  );
}

/** The first of them lets most leave the computer. */
const dataOf = ({ dataPolicy = DEFAULT_LOCAL_DATA_POLICY }: PermissionPolicyV2) => dataPolicy;

export const policyMethods: Subject = runner => {
  const folders = foldersOf(runner);

  function apply(connection: Connection, params: JsonRecord, asked: PermissionPolicyV2, bound: unknown) {
    const { rootId, confirmation } = params;
    const folder = folders.find(rootId);
    // One that says nothing of the data leaves that as it is.
    const policy = { ...(folder.policy.dataPolicy && { dataPolicy: folder.policy.dataPolicy }), ...asked };
    if (widens(folder.policy, policy)) {
      const facts = { rootId: folder.rootId, baseRevision: folder.revision, policy: bound, outputPaths: null };
      const binding = sha256(permissionPolicyChangeMaterial(facts));
      checkConfirmation(connection, { purpose: 'policy_change', subjectId: folder.rootId, binding }, confirmation);
    }
    const changed = folders.change(rootId, { policy, revision: folder.revision + 1 });
    return { policy: changed.policy, revision: changed.revision };
  }

  return {
    'policy.get'({ rootId }) {
      const { policy, revision } = folders.find(rootId);
      return { policy, revision };
    },
    'policy.set'(params, { connection }) {
      const policy = sanitizePermissionPolicy(params['policy']);
      if (!policy) throw new Refusal('policy_invalid');
      return apply(connection, params, policy, runnerNormalizedPolicy(policy));
    },
    'policy.setPreset'(params, { connection }) {
      const { preset } = params;
      if (!isLocalPermissionPreset(preset)) throw new Refusal('policy_invalid');
      const bound = { preset, networkPolicyId: null };
      return apply(connection, params, policyFromLegacyPreset(preset), bound);
    },
    'policy.inventory'() {
      const roots = folders
        .all()
        .filter(({ state }) => state !== 'revoked')
        .map(({ rootId, revision, policy: { presetId, scope, approval, network, runUnsandboxed } }) => ({
          rootId,
          revision,
          presetId,
          scope,
          approval,
          network,
          runUnsandboxed,
          explicit: revision > 0,
          retired: approval === 'never_ask' ? [{ kind: 'approval_never_ask', enforcedAs: 'auto' }] : [],
        }));
      return {
        roots,
        needsReconfirmation: roots.filter(({ retired }) => retired.length > 0).map(({ rootId }) => rootId),
      };
    },
  };
};
