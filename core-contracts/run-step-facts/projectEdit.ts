/**
 * All values here but `ASSISTANT_PROJECT_EDIT_DEVICE_PROGRESS_NOTICES` and
 * `ASSISTANT_PROJECT_EDIT_DEVICE_PROGRESS_KEYS` are assumed.
 */

/** What Core reports of a run that changes several files of a project. */

/** The stages of an edit, in the order in which a run passes through them. */
export const ASSISTANT_RUN_PROJECT_EDIT_STEP_IDS = [
  'project.edit.plan',
  'project.edit.generate',
  'project.edit.stage',
  'project.edit.awaiting_confirmation',
  'project.edit.commit',
  'project.edit.preview',
  'project.edit.local_sync',
  'project.edit.verify',
] as const;
export type AssistantRunProjectEditStepId = (typeof ASSISTANT_RUN_PROJECT_EDIT_STEP_IDS)[number];

export const ASSISTANT_PROJECT_EDIT_LIMITS = {
  path: 1_024,
  files: 1_000,
  command: 4_000,
  /** The end of what a command wrote. */
  tail: 16_384,
} as const;

/** Core's words for what happens to a file, and the older ones. */
export const ASSISTANT_PROJECT_EDIT_CHANGE_ALIASES = {
  create: 'created',
  created: 'created',
  add: 'created',
  added: 'created',
  update: 'updated',
  updated: 'updated',
  modify: 'updated',
  modified: 'updated',
  replace: 'updated',
  replaced: 'updated',
  delete: 'deleted',
  deleted: 'deleted',
  remove: 'deleted',
  removed: 'deleted',
  rename: 'renamed',
  renamed: 'renamed',
  move: 'renamed',
  moved: 'renamed',
} as const;
export type AssistantProjectEditChange =
  (typeof ASSISTANT_PROJECT_EDIT_CHANGE_ALIASES)[keyof typeof ASSISTANT_PROJECT_EDIT_CHANGE_ALIASES];

export const ASSISTANT_PROJECT_EDIT_CONSISTENCY_REPAIRS = ['none', 'repaired', 'partial', 'failed', 'skipped'] as const;

export const ASSISTANT_PROJECT_EDIT_LOCAL_SYNC_OUTCOMES = [
  'pending',
  'saved',
  'partial',
  'unchanged',
  'conflict',
  'declined',
  'expired',
  'skipped',
  'failed',
] as const;
export const ASSISTANT_PROJECT_EDIT_LOCAL_SYNC_REASONS = [
  'no_folder_bound',
  'device_offline',
  'device_busy',
  'confirmation_required',
  'confirmation_rejected',
  'confirmation_expired',
  'local_changes',
  'write_failed',
  'cancelled',
] as const;
export const ASSISTANT_PROJECT_EDIT_VERIFY_REASONS = [
  'no_command',
  'command_not_allowed',
  'device_offline',
  'runner_unavailable',
  'confirmation_rejected',
  'timed_out',
  'cancelled',
] as const;
/** Codes by which a stage says that the user refused the change. */
export const ASSISTANT_PROJECT_EDIT_REJECTED_CODES = [
  'project_edit_rejected',
  'project_edit_confirmation_rejected',
  'command_plan_rejected',
  'confirmation_rejected',
] as const;

/** Why Core tells how far an edit on a device is. */
export const ASSISTANT_PROJECT_EDIT_DEVICE_PROGRESS_NOTICES = ['progress', 'inactive', 'stalled', 'budget'] as const;
export const ASSISTANT_PROJECT_EDIT_DEVICE_PROGRESS_KEYS = [
  'notice',
  'elapsedMs',
  'plannedSteps',
  'completedSteps',
  'remainingSteps',
  'spentMicroUsd',
  'limitMicroUsd',
  'inactiveForMs',
] as const;
