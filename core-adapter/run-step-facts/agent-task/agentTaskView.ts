/** Folds what a run reports of an agent's task into the task as the window shows it. */
import { AssistantRunDurableEventV1 } from '../../../core-contracts/assistant-run/events.ts';
import { ASSISTANT_RUN_TERMINAL_EVENTS } from '../../../core-contracts/assistant-run/values.ts';
import type {
  AssistantAgentStepLifecycle,
  AssistantRunAgentTaskStepId,
} from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { withFields } from '../../../shared/json.ts';
import {
  type AssistantRunDeliveryFacts,
  readAssistantRunDeliveryFacts,
} from '../../conversation-facts/progress/assistantRunDelivery.ts';
import { withoutUnknownEnvelopeKeys } from '../../fact-forms/assistantRunEnvelope.ts';
import { isAssistantRunTerminalEventType, isTerminalEvent } from '../../fact-forms/assistantRunStatus.ts';
import { safeParsePinnedForwardCompatible } from '../../fact-forms/pinnedParse.ts';
import {
  type AssistantRunClosure,
  type AssistantRunTerminalReply,
  withholdAssistantRunTerminalExtras,
} from '../../fact-forms/terminalExtras.ts';
import { type AssistantRunAgentTaskPayload, parseAssistantRunAgentTaskEvent } from './agentTaskFacts.ts';
import {
  type AssistantAgentTaskReflection,
  type AssistantAgentTaskStep,
  type AssistantAgentTaskView,
  CONTINUED,
  emptyView,
  isAssistantAgentTaskTerminal,
  upsertStep,
} from './agentTaskState.ts';
import { readAssistantAgentTaskVerification } from './agentTaskStepReaders.ts';

export * from './agentTaskProjection.ts';
export * from './agentTaskState.ts';

type View = AssistantAgentTaskView;
type Payload<Id extends AssistantRunAgentTaskStepId = AssistantRunAgentTaskStepId> = Extract<
  AssistantRunAgentTaskPayload,
  { stepId: Id }
>;

const ANNOTATIONS: ReadonlySet<AssistantRunAgentTaskStepId> = new Set([
  'agent.task.paused',
  'agent.task.reflected',
  'agent.task.clarification_answered',
  'preview.ready',
  'agent.task.verification',
]);

/** Some steps only add to a task that is known: a device's project edit pauses without being one. */
export const assistantAgentTaskPayloadApplies = (current: View | null, { stepId, taskId }: Payload): boolean =>
  !ANNOTATIONS.has(stepId) || current?.taskId === taskId;

/** What any of the steps may state of the task as a whole. */
function stated(payload: Payload): Partial<View> {
  const { planId, budget, deadlineAt, maxDurationSeconds, terminalCode, continuesTaskId } = payload;
  const { stepCount, usageUnknownAttempts, plan } = payload;
  const facts = {
    planId,
    budget,
    deadlineAt,
    maxDurationSeconds,
    terminalCode,
    continuesTaskId,
    stepCount,
    usageUnknownAttempts,
    plan,
  };
  return Object.fromEntries(Object.entries(facts).filter(([, fact]) => fact !== undefined));
}

type StepFact = Payload<'agent.step.started' | 'agent.step.completed' | 'agent.step.failed'>;

function lifecycleOf({ stepId, status, failureCode, confirmation }: StepFact): AssistantAgentStepLifecycle {
  if (stepId === 'agent.step.started') return 'running';
  if (stepId === 'agent.step.completed') return status === 'carried' ? 'carried' : 'succeeded';
  return status === 'interrupted' || failureCode === CONTINUED || confirmation ? 'interrupted' : 'failed';
}

function stepOf(payload: StepFact): AssistantAgentTaskStep {
  const { step, durationMs = null, costMicroUsd = null, failureCode = null, toolStats, localizedDetail } = payload;
  const { titleDigest: _, ...ref } = step;
  const hasFailed = payload.stepId === 'agent.step.failed';
  return {
    ...ref,
    lifecycle: lifecycleOf(payload),
    durationMs,
    costMicroUsd,
    failureCode,
    ...(toolStats && { toolStats }),
    ...(hasFailed && localizedDetail && { failureDetail: localizedDetail }),
  };
}

function withStep({ steps, lastOrder }: View, payload: StepFact): readonly AssistantAgentTaskStep[] {
  const next = stepOf(payload);
  // A start that comes again would put a step that is over back to running.
  const isRepeated = payload.stepId === 'agent.step.started' && payload.order <= lastOrder;
  const isHeld = steps.some(({ stepKey, attempt }) => stepKey === next.stepKey && attempt === next.attempt);
  return isRepeated && isHeld ? steps : upsertStep(steps, next);
}

function withReflection({ reflections = [] }: View, payload: Payload<'agent.task.reflected'>) {
  const { order, stepKey = null, attempt = null, reason, reasonCode, decision = null, checksReplaced } = payload;
  const next: AssistantAgentTaskReflection = {
    order,
    stepKey,
    attempt,
    decision,
    reason: reason ?? reasonCode ?? null,
    title: payload.localizedTitle ?? null,
    detail: payload.localizedDetail ?? null,
    counters: payload.reflections,
    ...(checksReplaced && { checksReplaced }),
  };
  return [...reflections.filter(held => held.order !== order), next].sort((a, b) => a.order - b.order);
}

/** What a fact says of the moment, which an older one can no longer say. */
function momentOf(view: View, payload: Payload): Partial<View> {
  const goesOn = isAssistantAgentTaskTerminal(view) ? {} : ({ state: 'active', pause: null } as const);
  switch (payload.stepId) {
    case 'agent.task.started':
    case 'agent.step.started':
    case 'agent.task.budget_extended':
      return goesOn;
    case 'agent.step.failed':
      return payload.confirmation && !isAssistantAgentTaskTerminal(view) ? { state: 'awaiting_confirmation' } : {};
    case 'agent.task.budget_confirmation_required':
      return { state: 'awaiting_budget_confirmation' };
    case 'agent.task.clarification_answered':
      return { pause: null };
    case 'agent.task.paused': {
      const { reason, clarification = null, pauseDetail: detail = null, modelRetry } = payload;
      // The device tries again by itself: the task goes on.
      if (modelRetry && !modelRetry.exhausted) return {};
      return { pause: { reason, clarification, detail, ...(modelRetry && { modelRetry }) } };
    }
    case 'agent.task.finished': {
      const { state, summary = null, nextActions } = payload;
      const verification = readAssistantAgentTaskVerification(payload);
      return {
        ...(state && isAssistantAgentTaskTerminal({ state }) && { state }),
        pause: null,
        summary,
        ...(nextActions && { nextActions }),
        ...(verification && { verification }),
      };
    }
    case 'preview.ready': {
      const { source = null, previewId = null, kind = null, port = null } = payload;
      return { readyPreview: { source, previewId, kind, port } };
    }
    default:
      return {};
  }
}

/** The task after one more fact; the very same view when the fact changes nothing. */
export function applyAssistantAgentTaskPayload(current: View | null, runId: string, payload: Payload): View {
  if (current && !assistantAgentTaskPayloadApplies(current, payload)) return current;
  const { order, taskId } = payload;
  const view = current?.taskId === taskId ? current : emptyView(runId, taskId);
  const isOvertaken = order < view.lastOrder;
  return withFields(view, {
    ...(!isOvertaken && { ...stated(payload), ...momentOf(view, payload), lastOrder: order }),
    ...('step' in payload && { steps: withStep(view, payload) }),
    ...(payload.stepId === 'agent.task.reflected' && { reflections: withReflection(view, payload) }),
  });
}

export interface AssistantAgentTaskParentTerminal {
  runId: string;
  seq: number;
  state: (typeof ASSISTANT_RUN_TERMINAL_EVENTS)[keyof typeof ASSISTANT_RUN_TERMINAL_EVENTS];
  reply?: AssistantRunTerminalReply;
  closure?: AssistantRunClosure;
  delivery?: AssistantRunDeliveryFacts;
}

/** The end of the run that a task belongs to. What a newer Core adds to it never keeps the task open. */
export function parseAssistantAgentTaskParentTerminal(input: unknown): AssistantAgentTaskParentTerminal | null {
  if (!isTerminalEvent(input)) return null;
  const {
    event,
    reply,
    closure,
    delivery: sent,
  } = withholdAssistantRunTerminalExtras(withoutUnknownEnvelopeKeys(input));
  const { data } = safeParsePinnedForwardCompatible(AssistantRunDurableEventV1, event);
  if (!data || !isAssistantRunTerminalEventType(data.type)) return null;
  const delivery = readAssistantRunDeliveryFacts(sent);
  return {
    runId: data.runId,
    seq: data.seq,
    state: ASSISTANT_RUN_TERMINAL_EVENTS[data.type],
    ...(reply && { reply }),
    ...(closure && { closure }),
    ...(delivery && { delivery }),
  };
}

const present = <Item>(item: Item | null): item is Item => item !== null;

/** The task of a run from the run's events; null when the run has none. */
export function summarizeAssistantRunAgentTask(runId: string, events: readonly unknown[]): View | null {
  const facts = events
    .map(parseAssistantRunAgentTaskEvent)
    .filter(present)
    .filter(fact => fact.runId === runId)
    .sort((a, b) => a.payload.order - b.payload.order || a.seq - b.seq);
  let view: View | null = null;
  for (const { payload } of facts) {
    if (assistantAgentTaskPayloadApplies(view, payload)) view = applyAssistantAgentTaskPayload(view, runId, payload);
  }
  if (!view) return null;
  const [terminal] = events
    .map(parseAssistantAgentTaskParentTerminal)
    .filter(present)
    .filter(end => end.runId === runId)
    .sort((a, b) => a.seq - b.seq);
  return {
    ...view,
    stepCount: view.stepCount || view.steps.length,
    ...(terminal && { state: terminal.state, pause: null }),
  };
}
