/** Core's own account of an agent's task, and the user's answer to its question about the budget. */
import {
  ASSISTANT_AGENT_STEP_LIFECYCLES,
  ASSISTANT_AGENT_TASK_EXTENSION_CREDITS_MAX,
  ASSISTANT_AGENT_TASK_PROJECTION_LIMITS,
  ASSISTANT_AGENT_TASK_PROJECTION_TYPE,
  ASSISTANT_AGENT_TASK_STATES,
} from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { ASSISTANT_RUN_AGENT_PLAN_PROGRESS_KEYS } from '../../../core-contracts/run-step-facts/agent-task/agentTaskSteps.ts';
import {
  either,
  exact,
  list,
  nullable,
  optional,
  orNull,
  type Read,
  strict,
  to,
} from '../../../shared/reading/read.ts';
import {
  bool,
  canonical,
  count,
  int,
  is,
  microUsd,
  object,
  oneOf,
  text,
  time,
} from '../../../shared/reading/values.ts';
import { knownKeys, withKnownKeys } from '../../fact-forms/knownKeys.ts';
import { agentTaskId } from '../../fact-forms/stepIds.ts';
import { reportTimelineDiagnostic } from '../../fact-forms/timelineDiagnostics.ts';
import { TASK_BUDGET } from './agentTaskPayload.ts';
import {
  type AssistantAgentTaskStep,
  type AssistantAgentTaskView,
  isAssistantAgentTaskTerminal,
  upsertStep,
} from './agentTaskState.ts';
import { planProgress, STEP_REF } from './agentTaskStepReaders.ts';

const limits = ASSISTANT_AGENT_TASK_PROJECTION_LIMITS;
const id = canonical(512);
const code = nullable(canonical(120));

const STEP = {
  ...STEP_REF,
  lifecycle: oneOf(ASSISTANT_AGENT_STEP_LIFECYCLES),
  inputSummary: canonical(2_000),
  outputRefs: list(either(canonical(2_000), object), limits.outputRefs), // assumed
  costMicroUsd: nullable(microUsd),
  usageKnown: bool,
  failureCode: code,
  startedAt: time,
  completedAt: nullable(time),
  durationMs: nullable(count),
};
const PROJECTION = {
  type: is(ASSISTANT_AGENT_TASK_PROJECTION_TYPE),
  taskId: agentTaskId,
  parentRunId: id,
  conversationId: id,
  projectId: id,
  state: oneOf(ASSISTANT_AGENT_TASK_STATES),
  planId: canonical(64),
  policyVersion: canonical(120),
  budget: exact(TASK_BUDGET),
  remainingExtensionCredits: int(0, limits.credits),
  usageUnknownAttempts: int(0, limits.usageUnknownAttempts),
  deadlineAt: time,
  startedAt: time,
  pausedAt: nullable(time),
  terminalAt: nullable(time),
  terminalCode: code,
  continuesTaskId: nullable(agentTaskId),
  continuable: bool,
  steps: list(exact(STEP), limits.steps),
  plan: orNull(planProgress),
};
const projection = exact(PROJECTION);

const KNOWN = knownKeys(Object.keys(PROJECTION), {
  budget: knownKeys(Object.keys(TASK_BUDGET)),
  plan: knownKeys(ASSISTANT_RUN_AGENT_PLAN_PROGRESS_KEYS),
  steps: knownKeys(Object.keys(STEP)),
});
const answer = exact({ ok: is(true), agentTask: object });

const stepOf = (step: Read<typeof projection>['steps'][number]): AssistantAgentTaskStep => {
  const { stepKey, kind, ordinal, attempt, title, lifecycle, durationMs, costMicroUsd, failureCode } = step;
  return { stepKey, kind, ordinal, attempt, title, lifecycle, durationMs, costMicroUsd, failureCode };
};

/** Reads the projection, bare or as Core's answer holds it. */
export function parseAssistantAgentTaskProjection(body: unknown): AssistantAgentTaskView | null {
  const dropped = new Set<string>();
  const read = projection(withKnownKeys(answer(body)?.agentTask ?? body, KNOWN, dropped));
  if (!read) return null;
  const { taskId, parentRunId: runId, state, planId, budget, remainingExtensionCredits, deadlineAt } = read;
  const { terminalCode, continuesTaskId, continuable, usageUnknownAttempts, plan, pausedAt } = read;
  if (dropped.size > 0) {
    const event = ASSISTANT_AGENT_TASK_PROJECTION_TYPE;
    reportTimelineDiagnostic({ event, reason: 'unknown_keys_dropped', droppedKeys: [...dropped], runId });
  }
  const steps = read.steps.map(stepOf).reduce<readonly AssistantAgentTaskStep[]>(upsertStep, []);
  return {
    taskId,
    runId,
    state,
    planId,
    budget,
    remainingExtensionCredits,
    deadlineAt,
    maxDurationSeconds: null,
    terminalCode,
    continuesTaskId,
    continuable,
    stepCount: steps.length,
    usageUnknownAttempts,
    steps,
    lastOrder: 0,
    source: 'projection',
    plan,
    pausedAt,
  };
}

/** A step of the projection with what only the facts tell of the same attempt. */
function withFactsOf(held: AssistantAgentTaskStep | undefined, step: AssistantAgentTaskStep): AssistantAgentTaskStep {
  if (!held) return step;
  const { toolStats, failureDetail, continuedStretch, failureCode } = held;
  return {
    ...step,
    ...(toolStats && step.lifecycle === 'succeeded' && { toolStats }),
    ...(failureDetail && step.lifecycle === 'failed' && step.failureCode === failureCode && { failureDetail }),
    ...(continuedStretch !== undefined && { continuedStretch }),
  };
}

export function mergeAssistantAgentTaskProjection(
  current: AssistantAgentTaskView | null,
  projected: AssistantAgentTaskView,
): AssistantAgentTaskView {
  if (current?.taskId !== projected.taskId) return projected;
  const { nextActions, verification, readyPreview, lastOrder } = current;
  const steps = projected.steps.map(step => {
    const held = current.steps.find(({ stepKey, attempt }) => stepKey === step.stepKey && attempt === step.attempt);
    return withFactsOf(held, step);
  });
  return {
    ...projected,
    steps,
    maxDurationSeconds: projected.maxDurationSeconds ?? current.maxDurationSeconds,
    stepCount: Math.max(projected.stepCount, current.stepCount),
    pause: isAssistantAgentTaskTerminal(projected) ? null : (current.pause ?? null),
    summary: current.summary ?? null,
    reflections: current.reflections ?? [],
    plan: projected.plan ?? current.plan,
    ...(nextActions && nextActions.length > 0 && { nextActions }),
    ...(verification && { verification }),
    ...(readyPreview && { readyPreview }),
    lastOrder,
    source: 'merged',
  };
}

const reason = canonical(1_000);
const budgetRequest = either(
  exact({ action: is('extend'), credits: int(1, ASSISTANT_AGENT_TASK_EXTENSION_CREDITS_MAX) }),
  exact({ action: is('cancel'), reason: optional(to(text(), words => reason(words.trim()))) }),
);
export type AssistantAgentTaskBudgetRequest = Read<typeof budgetRequest>;
/** The body that answers Core's question about the budget; throws for anything else. */
export const assistantAgentTaskBudgetRequest = strict(
  budgetRequest,
  () => new TypeError('Agent task budget request is invalid.'),
);
