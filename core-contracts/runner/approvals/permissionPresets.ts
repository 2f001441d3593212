/**
 * How far the assistant may go in a bound folder: three axes, and the named choices on them.
 * `LOCAL_RUN_UNSANDBOXED_PER_TASK_SCOPES`, `LOCAL_RUN_UNSANDBOXED_PER_TASK_APPROVALS`,
 * `LOCAL_FULL_ACCESS_PER_TASK_FEATURE` and `LOCAL_RUN_UNSANDBOXED_GRANT_STATES` are assumed.
 */
import { oneOf } from '../../../shared/reading/values.ts';

export const LOCAL_PERMISSION_SCOPES = ['read_only', 'workspace_write', 'isolated', 'unsandboxed'] as const;
export const LOCAL_PERMISSION_APPROVALS = ['every_step', 'workspace_auto', 'auto', 'never_ask'] as const;
export const LOCAL_PERMISSION_NETWORKS = ['off', 'package_registries', 'allowlist', 'on'] as const;
/** Each task of the folder may ask, once, to leave the sandbox. */
export const LOCAL_PERMISSION_RUN_UNSANDBOXED = ['per_task'] as const;

export interface PermissionAxes {
  scope: (typeof LOCAL_PERMISSION_SCOPES)[number];
  approval: (typeof LOCAL_PERMISSION_APPROVALS)[number];
  network: (typeof LOCAL_PERMISSION_NETWORKS)[number];
}
interface PresetAxes extends PermissionAxes {
  runUnsandboxed?: 'per_task';
}

export const LOCAL_PERMISSION_PRESETS_V2 = {
  read_only: { scope: 'read_only', approval: 'every_step', network: 'off' },
  project_work: { scope: 'workspace_write', approval: 'workspace_auto', network: 'off' },
  auto: { scope: 'workspace_write', approval: 'auto', network: 'package_registries' },
  strong_isolation: { scope: 'isolated', approval: 'workspace_auto', network: 'package_registries' },
  full_access: { scope: 'unsandboxed', approval: 'never_ask', network: 'on' },
  full_access_per_task: {
    scope: 'workspace_write',
    approval: 'workspace_auto',
    network: 'off',
    runUnsandboxed: 'per_task',
  },
} as const satisfies Record<string, PresetAxes>;
export type PermissionPresetRow = keyof typeof LOCAL_PERMISSION_PRESETS_V2;
export type PermissionPresetId = PermissionPresetRow | 'custom';
const ROWS = Object.entries(LOCAL_PERMISSION_PRESETS_V2) as [PermissionPresetRow, PresetAxes][];
export const LOCAL_PERMISSION_PRESET_IDS: readonly PermissionPresetId[] = [...ROWS.map(([id]) => id), 'custom'];
export const DEFAULT_LOCAL_PERMISSION_PRESET_ID: PermissionPresetRow = 'project_work';

/** The choice that has exactly these axes. What else a policy holds never changes its name. */
export const matchLocalPermissionPreset = (axes: PresetAxes): PermissionPresetId =>
  ROWS.find(
    ([, row]) =>
      row.scope === axes.scope &&
      row.approval === axes.approval &&
      row.network === axes.network &&
      row.runUnsandboxed === axes.runUnsandboxed,
  )?.[0] ?? 'custom';

/** Where leaving the sandbox for one task can be had. The Runner has the last word. */
export const LOCAL_RUN_UNSANDBOXED_PER_TASK_SCOPES: readonly string[] = ['workspace_write', 'isolated'];
export const LOCAL_RUN_UNSANDBOXED_PER_TASK_APPROVALS: readonly string[] = ['every_step', 'workspace_auto', 'auto'];
export const runUnsandboxedAxesAllowed = ({ scope, approval }: Pick<PermissionAxes, 'scope' | 'approval'>): boolean =>
  LOCAL_RUN_UNSANDBOXED_PER_TASK_SCOPES.includes(scope) && LOCAL_RUN_UNSANDBOXED_PER_TASK_APPROVALS.includes(approval);

/** In a Runner's hello: its folders can be put on this tier. */
export const LOCAL_FULL_ACCESS_PER_TASK_FEATURE = 'full_access.per_task.v1';
/** How a task stands with it, as the Runner tells. */
export const LOCAL_RUN_UNSANDBOXED_GRANT_STATES = ['none', 'requested', 'granted', 'denied', 'ended'] as const;
/** How often the system asks: once to put a folder on this tier, and once for each task that leaves the sandbox. */
export const LOCAL_FULL_ACCESS_PER_TASK_CONFIRMATION_BUDGET = { policyChange: 1, perTask: 1 } as const;

/** The one name that a folder had before there were policies; Runners of that time know nothing else. */
export const LOCAL_PERMISSION_PRESETS = [
  'analysis_only',
  'project_work',
  'strong_isolation',
  'full_access',
  'one_shot_extension',
] as const;
export type LocalPermissionPreset = (typeof LOCAL_PERMISSION_PRESETS)[number];
export const DEFAULT_LOCAL_PERMISSION_PRESET: LocalPermissionPreset = 'project_work';
const preset = oneOf(LOCAL_PERMISSION_PRESETS);
export const isLocalPermissionPreset = (value: unknown): value is LocalPermissionPreset => preset(value) !== undefined;
/** What a folder can stay on; the other one lasts for a single step. */
export const LOCAL_STANDING_PERMISSION_PRESETS = [
  'analysis_only',
  'project_work',
  'strong_isolation',
  'full_access',
] as const satisfies readonly LocalPermissionPreset[];
/** What a picker offers: full access is had through the policy and its confirmation alone. */
export const LOCAL_PICKER_PERMISSION_PRESETS = [
  'analysis_only',
  'project_work',
  'strong_isolation',
] as const satisfies readonly LocalPermissionPreset[];

export const LOCAL_PERMISSION_PRESET_V1_TO_V2: Readonly<Record<LocalPermissionPreset, PermissionPresetRow>> = {
  analysis_only: 'read_only',
  project_work: 'project_work',
  strong_isolation: 'strong_isolation',
  full_access: 'full_access',
  one_shot_extension: 'project_work',
};
export const LOCAL_PERMISSION_SCOPE_V2_TO_PRESET_V1: Readonly<Record<PermissionAxes['scope'], LocalPermissionPreset>> =
  {
    read_only: 'analysis_only',
    workspace_write: 'project_work',
    isolated: 'strong_isolation',
    unsandboxed: 'full_access',
  };
