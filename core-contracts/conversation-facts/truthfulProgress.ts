/**
 * What Core says honestly of a run on its way: it repeats itself, was put right, took another model, or waits.
 * All values here but `ASSISTANT_RUN_DESKTOP_WAIT_REASONS`, `ASSISTANT_RUN_WAITING_USER_REASONS` and
 * `ASSISTANT_RUN_WAITING_USER_ATTACHMENT_LIMIT` are assumed.
 */

export const ASSISTANT_RUN_PROGRESS_STALL_LIMITS = {
  /** How often a step repeats at least before it counts as stalled. */
  repeats: 2,
  attempts: 100_000,
  toolCallIds: 32,
  label: 300,
  scope: 200,
} as const;
/** A protected path is reported sooner: repeating cannot open it. */
export const ASSISTANT_RUN_PROTECTED_PATH_REPEATS = 1;
export const ASSISTANT_RUN_PROGRESS_STALL_READ_REASONS = [
  'protected_path_repeat',
  'same_call_repeat',
  'same_result_repeat',
  'same_failure_repeat',
  'same_file_repeat',
  'no_new_evidence',
  'no_change',
] as const;
export const STALL_TOOL = /^[A-Za-z0-9_.:-]+$/;
/** The state of a resource that did not change between the repeats. */
export const PROGRESS_VERSION = /^[A-Za-z0-9_.:-]{1,200}$/;

export const ASSISTANT_RUN_TOOL_NEXT_ACTION_KINDS = [
  'review_proposal',
  'apply_proposal',
  'confirm',
  'ask_user',
  'wait_for_user',
  'read_first',
  'retry',
  'change_path',
  'use_other_tool',
  'bind_folder',
  'stop',
] as const;
export const NEXT_ACTION_REASON = /^[A-Za-z0-9_.:-]{1,120}$/;
/** A change that is held back until the user looked at it, such as `protected_proposal_` and 32 digits. */
export const PROPOSAL_ID = /^(?:[a-z]+_)*proposal_[a-f0-9]{32}$/;
export const WRITE_PATH_MAX = 1_024;

export const ASSISTANT_RUN_RECOVERY_LINK_BASES = [
  'same_step',
  'same_tool',
  'same_target',
  'same_command',
  'later_attempt',
  'verification',
] as const;

export const ASSISTANT_RUN_MODEL_SUBSTITUTION_PURPOSES = [
  'answer',
  'plan',
  'execute',
  'reflect',
  'verify',
  'summarize',
  'compaction',
  'vision',
  'image',
  'video',
  'search',
  'document',
] as const;

/** A wait on a step of the agent's plan. */
export const ASSISTANT_RUN_STEP_WAIT_REASONS = [
  'proposal_review',
  'protected_path',
  'tool_confirmation',
  'approval',
  'clarification',
  'budget_confirmation',
  'permission',
  'user_action',
] as const;
export const ASSISTANT_RUN_DESKTOP_WAIT_REASONS = ['desktop_handoff', 'desktop_user_operating'] as const;
export const ASSISTANT_RUN_WAITING_USER_REASONS = [
  ...ASSISTANT_RUN_STEP_WAIT_REASONS,
  'browser_takeover',
  ...ASSISTANT_RUN_DESKTOP_WAIT_REASONS,
  'cloud_parse_consent',
] as const;
export const ASSISTANT_RUN_WAITING_USER_ATTACHMENT_LIMIT = 32;
export const ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS = [
  'resolved',
  'approved',
  'denied',
  'granted',
  'declined',
  'answered',
  'handed_back',
  'continued',
  'dismissed',
  'superseded',
  'expired',
  'cancelled',
  'run_ended',
] as const;
