/**
 * What the steps of an agent's task are made of.
 * Assumed are the kinds and optional keys of steps, the largest place in a plan, the limits of replaced checks, the
 * limits and causes of a model's retries, and of reflections all but `choices`, `choiceChars` and
 * `ASSISTANT_RUN_AGENT_REFLECTION_NO_QUOTA_KEYS`.
 */

/** A task that ran but did not pass its verification. */
export const ASSISTANT_AGENT_TASK_VERIFICATION_FAILED = 'agent_task_verification_failed';
/** A final answer whose acceptance checks had no matching command receipt. */
export const ASSISTANT_AGENT_STEP_CHECKS_UNMET = 'step_checks_unmet';
/** A foreground server start that was refused. */
export const ASSISTANT_AGENT_USE_BACKGROUND_PROCESS = 'use_background_process';
/** A list of arguments that was refused for shell syntax before it ran. */
export const ASSISTANT_AGENT_COMMAND_NEEDS_SHELL = 'command_needs_shell';
/** Checks that were met through equivalent receipts. */
export const ASSISTANT_AGENT_CHECK_EQUIVALENCE = 'check_equivalence';

/**
 * How an attempt ends in a step without a limit of rounds. The first is no failure: the attempt ended one stretch of
 * rounds, and the next attempt goes on with it.
 */
export const ASSISTANT_AGENT_STEP_ATTEMPT_V2_CODES = Object.freeze([
  'agent_task_step_continued',
  'agent_task_step_stalled',
  'agent_task_step_ledger_full',
] as const);

export const ASSISTANT_AGENT_STEP_KINDS = [
  'plan',
  'research',
  'execute',
  'verify',
  'review',
  'summarize',
  'deliver',
] as const;
export const ASSISTANT_AGENT_STEP_OPTIONAL_KEYS = ['titleDigest'] as const;
export const ASSISTANT_AGENT_STEP_LIMITS = { ordinal: 10_001, attempt: 9_999, title: 200 } as const;

/** How the model called its tools. */
export const ASSISTANT_AGENT_TOOL_TRANSPORTS = ['native', 'text'] as const;
export const ASSISTANT_AGENT_STEP_TOOL_STATS_KEYS = [
  'toolTransport',
  'modelRounds',
  'nativeRounds',
  'textRounds',
  'toolCalls',
  'argumentErrors',
] as const;
export const ASSISTANT_AGENT_STEP_TOOL_STATS_LIMITS = Object.freeze({ rounds: 64, calls: 1_024 });

export const ASSISTANT_RUN_AGENT_PLAN_PROGRESS_REQUIRED_KEYS = [
  'plannedSteps',
  'completedSteps',
  'remainingSteps',
] as const;
export const ASSISTANT_RUN_AGENT_PLAN_PROGRESS_KEYS = [
  ...ASSISTANT_RUN_AGENT_PLAN_PROGRESS_REQUIRED_KEYS,
  'currentStep',
  'totalSteps',
] as const;
export const ASSISTANT_RUN_AGENT_PLAN_PROGRESS_MAX = 99;
/** The largest place of a step in its plan. */
export const ASSISTANT_RUN_AGENT_PLAN_POSITION_MAX = 9_999;

export const ASSISTANT_RUN_AGENT_REFLECTION_LIMITS = {
  questionChars: 4_000,
  choices: 6,
  choiceChars: 120,
} as const;
export const ASSISTANT_RUN_AGENT_REFLECTION_OBSERVE_LIMITS = {
  callsPerReflection: 64,
  bytesPerReflection: 16 * 1024 * 1024,
  callsPerRun: 4_096,
} as const;
/** How many entries one look found. */
export const ASSISTANT_RUN_AGENT_REFLECTION_OBSERVATION_COUNT_MAX = 1_000_000;
export const ASSISTANT_RUN_AGENT_REFLECTION_ORDINAL_MAX = 1_000_000;
/** What counters carry in place of limits when a run may reflect as often as it needs. */
export const ASSISTANT_RUN_AGENT_REFLECTION_NO_QUOTA_KEYS = ['ordinal', 'unlimited', 'budgetNotice', 'stall'] as const;
export const ASSISTANT_RUN_AGENT_REFLECTION_STALL_KINDS = [
  'no_progress',
  'repeated_failure',
  'repeated_call',
  'repeated_result',
] as const;
export const ASSISTANT_RUN_AGENT_REFLECTION_EXHAUSTED_BY = ['step', 'run'] as const;

export const ASSISTANT_AGENT_CHECKS_REPLACED_LIMITS = { checks: 16, commandChars: 2_000, cwdChars: 1_024 } as const;

export const ASSISTANT_AGENT_MODEL_RETRY_KEYS = ['retry', 'maxRetries', 'retryInMs', 'cause', 'exhausted'] as const;
export const ASSISTANT_AGENT_MODEL_RETRY_LIMITS = { maxRetries: 100, retryInMs: 24 * 60 * 60 * 1_000 } as const;
export const ASSISTANT_AGENT_MODEL_RETRY_CAUSES = [
  'network',
  'timeout',
  'rate_limited',
  'overloaded',
  'server_error',
  'stream_interrupted',
  'unavailable',
] as const;
