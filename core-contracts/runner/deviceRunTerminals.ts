/**
 * How a run ends that the Runner of this computer refused to begin. Core names it by the same rules.
 * `LOCAL_RUNNER_V1_BINDING_FAILURE_REASONS`, `DEVICE_RUN_BINDING_ACTIONS` and `DEVICE_RUN_BINDING_TERMINALS` are
 * assumed.
 */
import { like } from '../../shared/reading/values.ts';

const PREFIX = 'device_runner_';
const UNKNOWN_BINDING = 'binding_unknown';

/** Why the Runner can't serve a folder. */
export const LOCAL_RUNNER_V1_BINDING_FAILURE_REASONS = [
  'binding_revoked',
  'binding_unattached',
  'binding_generation_stale',
  'folder_missing',
  'folder_moved',
] as const;
/** What the person can do about it. */
export const DEVICE_RUN_BINDING_ACTIONS = ['rebind_folder', 'restore_folder', 'retry'] as const;
export const DEVICE_RUN_BINDING_TERMINAL_CATEGORY = `${PREFIX}${UNKNOWN_BINDING}`;

interface BindingTerminal {
  reason: string;
  action: (typeof DEVICE_RUN_BINDING_ACTIONS)[number];
}
export const DEVICE_RUN_BINDING_TERMINALS: Readonly<Record<string, BindingTerminal>> = {
  [DEVICE_RUN_BINDING_TERMINAL_CATEGORY]: { reason: UNKNOWN_BINDING, action: 'rebind_folder' },
  device_runner_binding_revoked: { reason: 'binding_revoked', action: 'rebind_folder' },
  device_runner_binding_unattached: { reason: 'binding_unattached', action: 'retry' },
  device_runner_binding_generation_stale: { reason: 'binding_generation_stale', action: 'retry' },
  device_runner_folder_missing: { reason: 'folder_missing', action: 'restore_folder' },
  device_runner_folder_moved: { reason: 'folder_moved', action: 'rebind_folder' },
};

const BINDING_TERMINALS = new Map<unknown, BindingTerminal>(Object.entries(DEVICE_RUN_BINDING_TERMINALS));
const failure = like(/^[a-z0-9_]{1,100}$/);

/** The code under which such a run ends, from how the Runner refused it. */
export function deviceRunRefusalTerminalCode(failureCode: unknown, detail: unknown): string {
  const code = failure(failureCode) ?? 'refused';
  const isReason = (LOCAL_RUNNER_V1_BINDING_FAILURE_REASONS as readonly unknown[]).includes(detail);
  return `${PREFIX}${code === UNKNOWN_BINDING && isReason ? detail : code}`;
}

/** What is wrong with the folder of a run that ended so; null when it was not the folder. */
export function deviceRunBindingTerminal(code: unknown) {
  const terminal = BINDING_TERMINALS.get(code);
  return terminal ? { category: DEVICE_RUN_BINDING_TERMINAL_CATEGORY, ...terminal } : null;
}
