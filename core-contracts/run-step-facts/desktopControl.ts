/**
 * What Core reports of a run that controls the paired desktop.
 * Values are assumed where nothing else is said.
 */

export const ASSISTANT_RUN_DESKTOP_STEP_IDS = ['desktop.plan', 'desktop.step'] as const; // agreed
export const ASSISTANT_RUN_DESKTOP_STEP_PHASE = 'desktop';
/** Of a plan and of a step alike. */
export const ASSISTANT_RUN_DESKTOP_STEP_STATUSES = [
  'planned',
  'awaiting_confirmation',
  'confirmed',
  'started',
  'waiting',
  'completed',
  'failed',
  'rejected',
  'expired',
  'skipped',
  'cancelled',
] as const;

export const ASSISTANT_DESKTOP_CONTROL_LIMITS = {
  steps: 16,
  stages: 6,
  label: 512,
  /** Rounds in which the model looks at the screen and acts. */
  loopRounds: 64,
} as const; // agreed

export const ASSISTANT_DESKTOP_CONTROL_CAPABILITIES = [
  'desktop.observe_screen',
  'desktop.click',
  'desktop.type',
  'desktop.key',
  'desktop.scroll',
  'desktop.drag',
  'desktop.open_app',
  'desktop.open_url',
  'desktop.clipboard_read',
  'desktop.clipboard_write',
  'desktop.menu',
  'desktop.window',
  'desktop.wait',
  'desktop.file_dialog',
  'desktop.run_command',
  'desktop.app_script',
  'desktop.notify',
  'desktop.system_info',
] as const;

export const ASSISTANT_DESKTOP_CONTROL_RISK_LEVELS = ['none', 'low', 'medium', 'high', 'critical'] as const;
export const ASSISTANT_DESKTOP_CONTROL_RISK_REASONS = [
  'types_text',
  'submits_form',
  'sends_message',
  'runs_command',
  'runs_script',
  'opens_app',
  'opens_url',
  'reads_clipboard',
  'writes_clipboard',
  'changes_files',
  'deletes_data',
  'changes_settings',
  'credentials',
  'payment',
  'external_effect',
] as const;

/** The permission modes of a conversation, under which a desktop run works. */
export const ASSISTANT_DESKTOP_CONTROL_MODES = ['ask', 'auto', 'plan', 'bypass'] as const; // agreed

export const ASSISTANT_DESKTOP_ATTACHMENT_PURPOSES = [
  'screenshot_before',
  'screenshot_after',
  'observation_screenshot',
  'clipboard_text',
  'accessibility_tree',
] as const;

/** What the user is asked to do at the desktop. */
export const ASSISTANT_DESKTOP_HANDOVER_KINDS = [
  'sign_in',
  'verification',
  'captcha',
  'payment',
  'permission',
  'other',
] as const;
export const ASSISTANT_DESKTOP_HANDOVER_INSTRUCTION_MAX = 500;

/** On what the check of the goal rests. */
export const ASSISTANT_DESKTOP_VERIFICATION_BASES = ['screenshot', 'accessibility_tree', 'step_results'] as const;
/** From this confidence an achieved goal counts as passed. */
export const ASSISTANT_DESKTOP_VERIFICATION_PASS_CONFIDENCE = 0.7;

export const ASSISTANT_DESKTOP_BROWSER_PREFERENCES = ['auto', 'in_app', 'system'] as const;
export const ASSISTANT_DESKTOP_BROWSER_PLANES = ['in_app', 'system'] as const;
export const ASSISTANT_DESKTOP_IN_APP_BROWSER_UNAVAILABLE_REASONS = [
  'executor_unavailable',
  'not_supported',
  'switched_off',
  'site_not_supported',
] as const;

export const ASSISTANT_DESKTOP_CONTROL_FAILURE_CODES = [
  'desktop_control_node_unavailable',
  'desktop_control_plan_invalid',
  'desktop_control_unsupported',
  'desktop_control_plan_rejected',
  'desktop_control_confirmation_expired',
  'desktop_control_step_rejected',
  'desktop_control_step_expired',
  'desktop_control_step_failed',
  'desktop_control_worker_unavailable',
  'desktop_control_screen_unknown',
  'desktop_control_command_failed',
  'desktop_control_target_app_not_frontmost',
  'desktop_control_app_activation_failed',
  'desktop_control_frontmost_app_unverified',
  'desktop_control_app_ambiguous',
  'desktop_control_app_not_found',
  'desktop_control_loop_output_invalid',
  'desktop_control_loop_stuck',
  'desktop_control_loop_step_limit',
  'desktop_control_app_not_allowed',
  'desktop_control_goal_not_achieved',
  'desktop_control_goal_unverified',
  'desktop_command_project_runner_bound',
  'desktop_command_home_scope_unsupported',
  'desktop_command_folder_not_bound',
  'desktop_command_sandbox_unavailable',
  'desktop_command_runner_unavailable',
  'desktop_command_runner_refused',
  'desktop_control_permission_auto_denied',
] as const; // agreed
