/**
 * The codes with which Core's agent tools answer, in Core's order. It is a list to look words up by: readers take any
 * code, so that one that Core adds later is never refused.
 */
export const AGENT_TASK_TOOL_RESULT_CODES = [
  'ok',
  'tool_not_allowed',
  'tool_unavailable',
  'tool_arguments_invalid',
  'tool_call_limit',
  'tool_failed',
  'project_unavailable',
  'not_found',
  'patch_conflict',
  'patch_syntax_invalid',
  'patch_path_already_proposed',
  'confirmation_required',
  'confirmation_approved',
  'confirmation_rejected',
  'confirmation_expired',
  'action_failed',
  'interrupted',
  'cancelled',
  'skipped',
  'toolchain_npm_missing',
  'app_source_unavailable',
  'app_target_not_owned',
  'app_observe_budget_exhausted',
  'app_invalid_input',
  'tool_request_invalid',
  'deliverable_without_actions',
  'final_answer_required',

  'step_checks_unmet',
  'use_background_process',

  'command_needs_shell',
  'check_equivalence',
  /** The command ran, and a signal or its own exit code ended it. */
  'command_exit_nonzero',
  'command_timeout',
  /** It never ran, nor did anything in its place outside the sandbox. */
  'command_spawn_failed',

  /** The file holds nothing that could be read as text. */
  'file_binary',
  'file_changed',
  'read_cursor_invalid',
  'document_unreadable',
  'document_render_unavailable',
  /** Text was to be written over an Office or PDF file, which stays as it was. */
  'fidelity_edit_unsupported',

  /** No failure: nothing has run yet, and the same call runs once when it comes again. */
  'mcp_call_approved',
  'no_workspace_bound',

  'app_forbidden',
  'app_remote_control_disabled',
  'app_control_limit',
  'app_state_conflict',
  'app_permission_denied',

  'app_relay_depth_exceeded',
  'app_cross_chat_denied',
] as const;
