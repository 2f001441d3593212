/**
 * Receipts that Core writes into a run: of a retried model call, and of a hand laid on a background task.
 * All values here are assumed.
 */

export const ASSISTANT_RUN_MODEL_CALL_RETRIED_LIMITS = {
  stepAttempt: 9_999,
  toolRound: 10_000,
  attempt: 100,
  waitedMs: 24 * 60 * 60 * 1_000,
} as const;
export const ASSISTANT_RUN_MODEL_CALL_RETRY_REASONS = [
  'rate_limited',
  'overloaded',
  'timeout',
  'first_byte_timeout',
  'network',
  'server_error',
  'provider_unavailable',
  'stream_interrupted',
  'empty_response',
  'invalid_response',
  'unknown',
] as const;

export const ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_ACTIONS = [
  'start',
  'stop',
  'cancel',
  'pause',
  'resume',
  'retry',
  'adjust',
  'extend_budget',
  'answer',
] as const;
export const ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_OUTCOMES = [
  'applied',
  'requested',
  'already_done',
  'no_change',
  'refused',
  'not_found',
  'not_allowed',
  'failed',
] as const;
export const ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_TASK_STATES = [
  'queued',
  'active',
  'waiting',
  'paused',
  'awaiting_confirmation',
  'awaiting_budget_confirmation',
  'succeeded',
  'failed',
  'cancelled',
  'interrupted',
  'timed_out',
] as const;
