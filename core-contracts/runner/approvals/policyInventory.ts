/** Permissions that were given once, and that the Runner no longer honours as they were given. */
import { canonicalJson } from '../../../shared/canonicalJson.ts';
import {
  ifReads,
  isRecord,
  or,
  orNull,
  own,
  type Read,
  readable,
  record,
  self,
  variants,
  where,
} from '../../../shared/reading/read.ts';
import { count, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import {
  LOCAL_PERMISSION_POLICY_LIMITS,
  LOCAL_PERMISSION_RULE_KINDS,
  namedPolicy,
  type PermissionPolicyV2,
} from './permissionPolicy.ts';
import {
  LOCAL_PERMISSION_APPROVALS,
  LOCAL_PERMISSION_NETWORKS,
  LOCAL_PERMISSION_PRESET_IDS,
  LOCAL_PERMISSION_SCOPES,
} from './permissionPresets.ts';

export const LOCAL_PERMISSION_RULE_BREADTH_REASONS = [
  'whole_home',
  'whole_disk',
  'whole_folder',
  'any_host',
  'public_suffix',
  'any_command',
] as const; // assumed
const reason = or(oneOf(LOCAL_PERMISSION_RULE_BREADTH_REASONS), 'unknown' as const);

const retired = variants('kind', {
  approval_never_ask: record({ kind: is('approval_never_ask'), enforcedAs: self(() => 'auto' as const) }),
  standing_unsandboxed: record({
    kind: is('standing_unsandboxed'),
    enforcedAs: self(() => 'ask_per_operation' as const),
  }),
  rule_too_broad: record({
    kind: is('rule_too_broad'),
    rule: record({
      effect: is('allow'),
      match: record({
        kind: oneOf(LOCAL_PERMISSION_RULE_KINDS),
        pattern: text(LOCAL_PERMISSION_POLICY_LIMITS.pattern),
      }),
    }),
    reason,
  }),
  allowlist_too_broad: record({
    kind: is('allowlist_too_broad'),
    host: text(LOCAL_PERMISSION_POLICY_LIMITS.hostBytes),
    reason,
  }),
});
export type RetiredItem = Read<typeof retired>;
export const LOCAL_POLICY_RETIRED_ITEM_KINDS: readonly RetiredItem['kind'][] = [
  'approval_never_ask',
  'standing_unsandboxed',
  'rule_too_broad',
  'allowlist_too_broad',
];
export const sanitizeRetiredItem = orNull(retired);

const retiredItems = readable(retired, { look: 128 });
const root = record({
  rootId: like(/^[A-Za-z0-9_-]{1,200}$/),
  revision: orNull(count),
  presetId: orNull(oneOf(LOCAL_PERMISSION_PRESET_IDS)),
  scope: orNull(oneOf(LOCAL_PERMISSION_SCOPES)),
  approval: orNull(oneOf(LOCAL_PERMISSION_APPROVALS)),
  network: orNull(oneOf(LOCAL_PERMISSION_NETWORKS)),
  explicit: self(entry => own(entry, 'explicit') !== false),
  retired: self(entry => retiredItems(own(entry, 'retired')) ?? []),
  runUnsandboxed: ifReads(is('per_task')),
});
const roots = readable(root, { look: 256 });

export interface PolicyInventory {
  roots: Read<typeof root>[];
  /** The folders whose permissions the person has to look at again. */
  needsReconfirmation: string[];
}

export function sanitizePolicyInventory(value: unknown): PolicyInventory | null {
  const read = isRecord(value) ? roots(own(value, 'roots')) : undefined;
  if (!read || !isRecord(value)) return null;
  const known = new Set(read.map(({ rootId }) => rootId));
  const asked = readable(
    where(text(), id => known.has(id)),
    { by: id => id },
  )(own(value, 'needsReconfirmation'));
  return { roots: read, needsReconfirmation: asked ?? [] };
}

/** The narrower policy without the item; null when the policy no longer holds it. */
export function policyWithoutRetiredItem(policy: PermissionPolicyV2, item: RetiredItem): PermissionPolicyV2 | null {
  switch (item.kind) {
    case 'approval_never_ask':
      return policy.approval === 'never_ask' ? namedPolicy({ ...policy, approval: 'auto' }) : null;
    case 'standing_unsandboxed': {
      if (policy.scope !== 'unsandboxed') return null;
      const network = policy.network === 'on' ? 'off' : policy.network;
      return namedPolicy({ ...policy, scope: 'workspace_write', network });
    }
    case 'rule_too_broad': {
      const broad = canonicalJson(item.rule);
      const rules = policy.rules.filter(rule => canonicalJson(rule) !== broad);
      return rules.length < policy.rules.length ? namedPolicy({ ...policy, rules }) : null;
    }
    case 'allowlist_too_broad': {
      const allowlist = policy.allowlist.filter(host => host !== item.host);
      if (policy.network !== 'allowlist' || allowlist.length === policy.allowlist.length) return null;
      return namedPolicy({ ...policy, allowlist, network: allowlist.length > 0 ? 'allowlist' : 'off' });
    }
  }
}
