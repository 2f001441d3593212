/**
 * How a run of the agent kernel stops, ends, and keeps its plan.
 * Values are assumed where nothing else is said.
 */

export const ASSISTANT_RUN_KERNEL_PAUSE_REASONS = [
  'budget',
  'clarification_required',
  'confirmation_required',
  'context_capacity',
  'user_input',
  'approval_required',
  'executor_offline',
  'model_unreachable',
  'runner_restarted',
  'lease_expired',
  'inactive',
] as const;
/** What the user may choose when the kernel does not know how to go on. */
export const ASSISTANT_RUN_KERNEL_CLARIFICATION_OPTIONS = ['change_approach', 'accept_current', 'stop'] as const; // agreed
export const ASSISTANT_RUN_KERNEL_CONFIRMATION_KINDS = ['plan', 'tool', 'delivery'] as const;
export const ASSISTANT_RUN_KERNEL_END_STATES = [
  'completed',
  'succeeded',
  'partial',
  'failed',
  'cancelled',
  'interrupted',
  'timed_out',
  'paused',
] as const;
export const KERNEL_PAUSE_REASON = /^[a-z_]{1,64}$/; // agreed

/** A pause with this reason hands the turn over to the route that follows the prefix. */
export const ASSISTANT_RUN_KERNEL_ROUTE_HANDOFF_PAUSE_PREFIX = 'route_handoff_';
export const KERNEL_ROUTE_HANDOFF_KEY = /^[a-z]+(?:_[a-z]+)*$/;

/** With it the kernel keeps its list of what is to be done. */
export const KERNEL_TODO_TOOL = 'todo.write'; // agreed
export const ASSISTANT_RUN_KERNEL_TODO_STATUSES = [
  'pending',
  'in_progress',
  'completed',
  'cancelled',
  'blocked',
] as const;
export const KERNEL_RUN_LIMITS = {
  question: 2_000,
  todoItems: 100,
  todoText: 2_000,
  planSummary: 2_000,
  planSteps: 50,
  planStep: 1_000,
} as const; // agreed
