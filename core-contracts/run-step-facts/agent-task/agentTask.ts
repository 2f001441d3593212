/** Values are assumed where nothing else is said. */

/** The steps in which a run reports the task that its agent works on, and the states of that task. */

/** Which keys a step may carry beside those that it always has. Each is read alone. */
export const ASSISTANT_RUN_AGENT_OPTIONAL_PAYLOAD_KEYS = Object.freeze({
  'agent.task.started': ['timeline'],
  'agent.step.started': ['timeline', 'plan'],
  'agent.step.completed': ['timeline', 'plan', 'toolStats', 'planSteps'],
  'agent.step.failed': ['timeline', 'plan', 'localizedDetail', 'confirmation'],
  'agent.task.budget_confirmation_required': ['timeline'],
  'agent.task.budget_extended': ['timeline'],
  'agent.task.finished': [
    'timeline',
    'summary',
    'nextActions',
    'verificationGaps',
    'completionFacts',
    'delivery',
    'runStateInputs',
  ],
  'agent.task.paused': ['timeline', 'clarification', 'pauseDetail', 'modelRetry'],
  'agent.task.reflected': ['timeline', 'checksReplaced', 'plan', 'observations'],
  'agent.task.clarification_answered': ['timeline'],
  'preview.ready': ['timeline', 'source'],
  'agent.task.verification': ['timeline'],
} as const); // agreed
export type AssistantRunAgentTaskStepId = keyof typeof ASSISTANT_RUN_AGENT_OPTIONAL_PAYLOAD_KEYS;
export const ASSISTANT_RUN_AGENT_TASK_STEP_IDS = Object.keys(
  ASSISTANT_RUN_AGENT_OPTIONAL_PAYLOAD_KEYS,
) as readonly AssistantRunAgentTaskStepId[]; // agreed

/** Why a task pauses. Readers take any code, so that a reason that Core adds later still tells of the pause. */
export const ASSISTANT_RUN_AGENT_TASK_PAUSE_REASONS = [
  'model_unreachable',
  'runner_restarted',
  'lease_expired',
  'approval_required',
  'budget_confirmation',
  'clarification_required',
  'context_capacity',
  'user_input',
  'executor_offline',
  'inactive',
] as const;
export const ASSISTANT_RUN_AGENT_TASK_PAUSED_TITLE = 'Agent task paused';
export const ASSISTANT_RUN_AGENT_TASK_ANSWERED_TITLE = 'Clarification answered';

/** Words for a reflection: readers take any code in their place. */
export const ASSISTANT_RUN_AGENT_REFLECTION_TRIGGERS = [
  'step_failed',
  'checks_unmet',
  'stalled',
  'step_completed',
] as const;
export const ASSISTANT_RUN_AGENT_REFLECTION_DECISIONS = [
  'retry',
  'replan',
  'skip',
  'ask_user',
  'continue',
  'stop',
] as const;
export const ASSISTANT_RUN_AGENT_REFLECTION_REASON_CODES = [
  'missing_dependency',
  'wrong_approach',
  'wrong_check',
  'transient_failure',
  'needs_information',
  'out_of_reach',
] as const;
export const ASSISTANT_RUN_AGENT_REFLECTED_STATUSES = ['completed', 'failed'] as const;

export const ASSISTANT_RUN_AGENT_PREVIEW_SOURCES = ['task', 'user'] as const; // agreed
export const ASSISTANT_RUN_AGENT_TASK_LIMITS = { words: 4_000, summary: 100_000 } as const;

export const ASSISTANT_AGENT_TASK_TERMINAL_STATES = [
  'succeeded',
  'failed',
  'cancelled',
  'timed_out',
  'budget_exhausted',
] as const;
export const ASSISTANT_AGENT_TASK_STATES = [
  'active',
  'awaiting_confirmation',
  'awaiting_budget_confirmation',
  ...ASSISTANT_AGENT_TASK_TERMINAL_STATES,
] as const;
export type AssistantAgentTaskState = (typeof ASSISTANT_AGENT_TASK_STATES)[number];

/** How far a step is; one that a later task took over as it was is carried. */
export const ASSISTANT_AGENT_STEP_LIFECYCLES = ['running', 'succeeded', 'failed', 'interrupted', 'carried'] as const; // agreed
export type AssistantAgentStepLifecycle = (typeof ASSISTANT_AGENT_STEP_LIFECYCLES)[number];

export const ASSISTANT_AGENT_TASK_PROJECTION_TYPE = 'assistant_run.agent_task.v1'; // agreed
export const ASSISTANT_AGENT_TASK_PROJECTION_LIMITS = {
  steps: 512,
  outputRefs: 32,
  usageUnknownAttempts: 1_000,
  credits: 1_000_000_000, // assumed
} as const; // agreed
/** By how much a task's budget can be extended at once. */
export const ASSISTANT_AGENT_TASK_EXTENSION_CREDITS_MAX = 1_000_000; // agreed
