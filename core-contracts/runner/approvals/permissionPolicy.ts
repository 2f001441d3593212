/**
 * The permission policy of a bound folder. The Runner keeps and enforces it; here it is read, edited and bound.
 * `LOCAL_PERMISSION_RULE_EFFECTS`, `LOCAL_PERMISSION_RULE_KINDS`, `LOCAL_APP_TOOL_RULE_PATTERN` and `boundText` are
 * assumed.
 */
import { canonicalJson } from '../../../shared/canonicalJson.ts';
import { isRecord, orNull, own, type Read, readable, record, to, where } from '../../../shared/reading/read.ts';
import { oneOf, text } from '../../../shared/reading/values.ts';
import { LOCAL_DATA_POLICIES, type LocalDataPolicy } from '../settings.ts';
import {
  DEFAULT_LOCAL_PERMISSION_PRESET,
  LOCAL_PERMISSION_APPROVALS,
  LOCAL_PERMISSION_NETWORKS,
  LOCAL_PERMISSION_PRESET_V1_TO_V2,
  LOCAL_PERMISSION_PRESETS_V2,
  LOCAL_PERMISSION_SCOPE_V2_TO_PRESET_V1,
  LOCAL_PERMISSION_SCOPES,
  type LocalPermissionPreset,
  matchLocalPermissionPreset,
  type PermissionAxes,
  type PermissionPresetId,
  type PermissionPresetRow,
  runUnsandboxedAxesAllowed,
} from './permissionPresets.ts';

export const LOCAL_PERMISSION_POLICY_LIMITS = { rules: 64, pattern: 200, allowlist: 64, hostBytes: 253 } as const;
export const LOCAL_PERMISSION_RULE_EFFECTS = ['allow', 'ask', 'deny'] as const;
export const LOCAL_PERMISSION_RULE_KINDS = ['path', 'domain', 'command', 'desktop_action', 'app_tool'] as const;
export type PermissionRuleKind = (typeof LOCAL_PERMISSION_RULE_KINDS)[number];
/** A tool that works on an application, or several by their beginning. */
export const LOCAL_APP_TOOL_RULE_PATTERN = /^[a-z][a-z0-9_.:-]{0,127}\*?$/;

const FORMS: Readonly<Record<PermissionRuleKind, (pattern: string) => boolean>> = {
  path: pattern => !/^(?:\/|[A-Za-z]:)/.test(pattern) && !pattern.split('/').includes('..'),
  domain: pattern => /^[A-Za-z0-9*][A-Za-z0-9.*-]{0,252}$/.test(pattern),
  desktop_action: pattern => /^[a-z][a-z0-9_.:-]{0,63}$/.test(pattern),
  app_tool: pattern => LOCAL_APP_TOOL_RULE_PATTERN.test(pattern),
  command: () => true,
};
const written = where(
  to(text(), value => value.trim()),
  value => /^[^\u0000-\u001f\u007f]+$/.test(value) && value.length <= LOCAL_PERMISSION_POLICY_LIMITS.pattern,
);
const ruleKind = oneOf(LOCAL_PERMISSION_RULE_KINDS);

export function rulePattern(kind: PermissionRuleKind, value: unknown): string | null {
  const pattern = written(value);
  return pattern !== undefined && FORMS[kind](pattern) ? pattern : null;
}

const rule = record({
  effect: oneOf(LOCAL_PERMISSION_RULE_EFFECTS),
  match: to(record({ kind: ruleKind, pattern: text() }), ({ kind, pattern }) => {
    const clean = rulePattern(kind, pattern);
    return clean === null ? undefined : { kind, pattern: clean };
  }),
});
export type PermissionRule = Read<typeof rule>;
export const sanitizePermissionRule = orNull(rule);
/** The rule as a person reads it, such as "allow path dist/**". */
export const ruleText = ({ effect, match }: PermissionRule): string => `${effect} ${match.kind} ${match.pattern}`;

const host = where(
  to(text(), value => value.trim().toLowerCase()),
  value =>
    value.length <= LOCAL_PERMISSION_POLICY_LIMITS.hostBytes &&
    /^(?:\*\.)?(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?)(?:\.[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?)*$/.test(value),
);
export const allowlistDomain = orNull(host);

export interface PermissionPolicyV2 extends PermissionAxes {
  /** Hosts beyond the usual ones: some with the network "allowlist", and none without. */
  allowlist: string[];
  rules: PermissionRule[];
  /** Always worked out from the axes. */
  presetId: PermissionPresetId;
  runUnsandboxed?: 'per_task';
  dataPolicy?: LocalDataPolicy;
}

const axes = record({
  scope: oneOf(LOCAL_PERMISSION_SCOPES),
  approval: oneOf(LOCAL_PERMISSION_APPROVALS),
  network: oneOf(LOCAL_PERMISSION_NETWORKS),
});
const hosts = readable(host, { keep: LOCAL_PERMISSION_POLICY_LIMITS.allowlist, by: name => name });
const rules = readable(rule, { look: LOCAL_PERMISSION_POLICY_LIMITS.rules });
const dataPolicy = oneOf(LOCAL_DATA_POLICIES);

/**
 * Every policy passes here, from the window and from the Runner. What would have to be guessed makes the whole policy
 * unreadable, since a guess could widen it; only single rules, hosts and the data policy are dropped alone.
 */
export function sanitizePermissionPolicy(value: unknown): PermissionPolicyV2 | null {
  const read = axes(value);
  if (!read || !isRecord(value)) return null;
  const { scope, approval, network } = read;
  if (network === 'on' && scope !== 'unsandboxed') return null;
  if (network !== 'off' && scope === 'read_only') return null;
  const allowlist = (network === 'allowlist' && hosts(own(value, 'allowlist'))) || [];
  if (network === 'allowlist' && allowlist.length === 0) return null;
  const perTask = own(value, 'runUnsandboxed');
  if (perTask !== undefined && (perTask !== 'per_task' || !runUnsandboxedAxesAllowed(read))) return null;
  const folderData = dataPolicy(own(value, 'dataPolicy'));
  return namedPolicy({
    scope,
    approval,
    network,
    allowlist,
    rules: rules(own(value, 'rules')) ?? [],
    ...(perTask && { runUnsandboxed: perTask }),
    ...(folderData && { dataPolicy: folderData }),
  });
}

/** With the name that its axes have, and with hosts only where they count. */
export function namedPolicy(policy: Omit<PermissionPolicyV2, 'presetId'>): PermissionPolicyV2 {
  const { scope, approval, network, allowlist, rules, runUnsandboxed, dataPolicy } = policy;
  return {
    scope,
    approval,
    network,
    allowlist: network === 'allowlist' ? [...allowlist] : [],
    rules,
    presetId: matchLocalPermissionPreset(policy),
    ...(runUnsandboxed && { runUnsandboxed }),
    ...(dataPolicy && { dataPolicy }),
  };
}

/** The policy of a preset. With the folder's own one its rules and hosts are kept. */
export function policyFromLocalPreset(
  presetId: PermissionPresetRow,
  keep?: Pick<PermissionPolicyV2, 'allowlist' | 'rules'>,
): PermissionPolicyV2 {
  const { scope, approval, network, ...rest } = LOCAL_PERMISSION_PRESETS_V2[presetId];
  return {
    scope,
    approval,
    network,
    allowlist: [...(keep?.allowlist ?? [])],
    rules: (keep?.rules ?? []).map(({ effect, match }) => ({ effect, match: { ...match } })),
    presetId,
    ...rest,
  };
}

/** A newly chosen allowlist is empty: the person names a host before the policy can be sent. */
export function policyWithAxes(policy: PermissionPolicyV2, changed: Partial<PermissionAxes>): PermissionPolicyV2 {
  const { runUnsandboxed, ...rest } = policy;
  const next = { ...rest, ...changed };
  return namedPolicy({ ...next, ...(runUnsandboxed && runUnsandboxedAxesAllowed(next) && { runUnsandboxed }) });
}

/** For a folder whose Runner knows no policies. */
export const policyFromLegacyPreset = (preset: LocalPermissionPreset): PermissionPolicyV2 =>
  policyFromLocalPreset(LOCAL_PERMISSION_PRESET_V1_TO_V2[preset]);

const LEGACY_NETWORKS: Readonly<Partial<Record<PermissionAxes['network'], string>>> = {
  package_registries: 'network_policy_package_registries',
  off: 'network_policy_deny',
};
const LEGACY_APPROVALS: Readonly<Partial<Record<LocalPermissionPreset, PermissionAxes['approval']>>> = {
  analysis_only: 'every_step',
  full_access: 'never_ask',
};

/** The nearest that a Runner without policies can do, and what of the policy it can't honour. */
export function legacyPresetForPolicy({ scope, approval, network, rules }: PermissionPolicyV2) {
  const preset = LOCAL_PERMISSION_SCOPE_V2_TO_PRESET_V1[scope] ?? DEFAULT_LOCAL_PERMISSION_PRESET;
  const networkPolicyId = LEGACY_NETWORKS[network] ?? null;
  const lossy: ('scope_unsandboxed' | 'network' | 'approval' | 'rules')[] = [];
  if (scope === 'unsandboxed') lossy.push('scope_unsandboxed');
  if (networkPolicyId === null) lossy.push('network');
  if (approval !== (LEGACY_APPROVALS[preset] ?? 'workspace_auto')) lossy.push('approval');
  if (rules.length > 0) lossy.push('rules');
  return { preset, networkPolicyId, lossy };
}

/** A policy that was read, in the form in which the Runner binds its change to a confirmation. */
export function runnerNormalizedPolicy(policy: PermissionPolicyV2) {
  const { scope, approval, network, allowlist, rules, runUnsandboxed, dataPolicy } = policy;
  return {
    scope,
    approval,
    network,
    ...(network === 'allowlist' && { allowlist: [...new Set(allowlist.map(name => name.toLowerCase()))].sort() }),
    rules: rules.map(({ effect, match: { kind, pattern } }) => ({ effect, match: { kind, pattern } })),
    ...(runUnsandboxed && { runUnsandboxed }),
    ...(dataPolicy && { dataPolicy }),
    presetId: matchLocalPermissionPreset(policy),
  };
}

/** What the Runner and this application both digest, so that a confirmation counts for these facts alone. */
export const boundText = (label: string, facts: unknown): string => `${label}:v1:${canonicalJson(facts)}`;

export const permissionPolicyChangeMaterial = (facts: {
  rootId: string;
  baseRevision: number;
  policy: unknown;
  outputPaths: readonly string[] | null;
}): string => boundText('vesk-runner-policy-change', facts);
