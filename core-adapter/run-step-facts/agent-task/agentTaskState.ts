/** An agent's task as the window shows it, and its steps. */
import {
  ASSISTANT_AGENT_TASK_TERMINAL_STATES,
  type AssistantAgentStepLifecycle,
  type AssistantAgentTaskState,
} from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { ASSISTANT_AGENT_STEP_ATTEMPT_V2_CODES } from '../../../core-contracts/run-step-facts/agent-task/agentTaskSteps.ts';
import type { Bilingual } from '../../fact-forms/forms.ts';
import { among } from '../../fact-forms/forms.ts';
import type { AssistantAgentNextAction } from './agentNextActions.ts';
import type {
  AssistantAgentChecksReplaced,
  AssistantAgentClarification,
  AssistantAgentModelRetry,
  AssistantAgentPlanProgress,
  AssistantAgentReflectionCounters,
  AssistantAgentStepRef,
  AssistantAgentStepToolStats,
  AssistantAgentTaskVerification,
} from './agentTaskStepReaders.ts';

/** A step with its latest attempt. */
export interface AssistantAgentTaskStep extends Omit<AssistantAgentStepRef, 'titleDigest'> {
  lifecycle: AssistantAgentStepLifecycle;
  durationMs: number | null;
  costMicroUsd: number | null;
  failureCode: string | null;
  toolStats?: AssistantAgentStepToolStats;
  /** Core's words for the failure. */
  failureDetail?: Bilingual;
  /** The number of the stretch of rounds in which this attempt goes on with the step. */
  continuedStretch?: number;
}

export interface AssistantAgentTaskPause {
  reason: string;
  clarification: AssistantAgentClarification | null;
  detail: Bilingual | null;
  modelRetry?: AssistantAgentModelRetry;
}

export interface AssistantAgentTaskReflection {
  /** The place among the facts of the task. */
  order: number;
  stepKey: string | null;
  attempt: number | null;
  reason: string | null;
  decision: string | null;
  title: Bilingual | null;
  detail: Bilingual | null;
  counters: AssistantAgentReflectionCounters;
  checksReplaced?: AssistantAgentChecksReplaced;
}

export interface AssistantAgentTaskPreview {
  source: 'task' | 'user' | null;
  previewId: string | null;
  kind: 'dev_server' | 'static' | null;
  port: number | null;
}

export interface AssistantAgentTaskView {
  taskId: string;
  runId: string;
  /** That of the task, or that of its run once the run has ended. */
  state: AssistantAgentTaskState;
  planId: string | null;
  budget: { limitCredits: number; spentCredits: number } | null;
  remainingExtensionCredits: number | null;
  deadlineAt: string | null;
  maxDurationSeconds: number | null;
  terminalCode: string | null;
  continuesTaskId: string | null;
  continuable: boolean | null;
  stepCount: number;
  usageUnknownAttempts: number;
  steps: readonly AssistantAgentTaskStep[];
  /** The highest order of the facts in the view. */
  lastOrder: number;
  source: 'events' | 'projection' | 'merged';
  plan: AssistantAgentPlanProgress | null;
  /** These three are known from the task's own facts only. */
  pause?: AssistantAgentTaskPause | null;
  summary?: string | null;
  reflections?: readonly AssistantAgentTaskReflection[];
  /** Known from Core's projection only. */
  pausedAt?: string | null;
  nextActions?: readonly AssistantAgentNextAction[];
  verification?: AssistantAgentTaskVerification;
  readyPreview?: AssistantAgentTaskPreview;
}

export const emptyView = (runId: string, taskId: string): AssistantAgentTaskView => ({
  taskId,
  runId,
  state: 'active',
  planId: null,
  budget: null,
  remainingExtensionCredits: null,
  deadlineAt: null,
  maxDurationSeconds: null,
  terminalCode: null,
  continuesTaskId: null,
  continuable: null,
  stepCount: 0,
  usageUnknownAttempts: 0,
  steps: [],
  lastOrder: 0,
  source: 'events',
  pause: null,
  summary: null,
  reflections: [],
  plan: null,
});

const isTerminalState = among(ASSISTANT_AGENT_TASK_TERMINAL_STATES);
export const isAssistantAgentTaskTerminal = (view: Pick<AssistantAgentTaskView, 'state'> | null): boolean =>
  isTerminalState(view?.state);

/** Whether the task waits for the user to answer its question. */
export const agentTaskAwaitsAnswer = (view: AssistantAgentTaskView): boolean =>
  !isAssistantAgentTaskTerminal(view) && view.pause?.reason === 'clarification_required';

export const [CONTINUED] = ASSISTANT_AGENT_STEP_ATTEMPT_V2_CODES;

/** The next state of a step, which knows whether it goes on where an earlier attempt ended a stretch of rounds. */
export function withContinuedStretch(
  current: AssistantAgentTaskStep,
  next: AssistantAgentTaskStep,
): AssistantAgentTaskStep {
  if (next.continuedStretch !== undefined) return next;
  if (next.attempt === current.attempt && current.continuedStretch !== undefined) {
    return { ...next, continuedStretch: current.continuedStretch };
  }
  const goesOn =
    next.attempt === current.attempt + 1 && current.lifecycle === 'interrupted' && current.failureCode === CONTINUED;
  return goesOn ? { ...next, continuedStretch: next.attempt } : next;
}

/** The steps with this one; an older attempt never takes the place of a newer one. */
export function upsertStep(
  steps: readonly AssistantAgentTaskStep[],
  next: AssistantAgentTaskStep,
): readonly AssistantAgentTaskStep[] {
  const at = steps.findIndex(step => step.stepKey === next.stepKey);
  const current = steps[at];
  if (!current) return [...steps, next].sort((a, b) => a.ordinal - b.ordinal);
  return next.attempt < current.attempt ? steps : steps.with(at, withContinuedStretch(current, next));
}
