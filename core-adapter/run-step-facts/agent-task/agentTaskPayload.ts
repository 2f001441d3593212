/**
 * What the steps of an agent's task carry.
 * `REQUIRED`, `TASK_BUDGET` and `STATED` are assumed.
 */
import type { ProgressStepEvent } from '../../../core-contracts/assistant-run/envelope.ts';
import { ASSISTANT_AGENT_START_PREVIEW_MODES } from '../../../core-contracts/run-step-facts/agent-task/agentNextActions.ts';
import {
  ASSISTANT_AGENT_TASK_STATES,
  ASSISTANT_RUN_AGENT_OPTIONAL_PAYLOAD_KEYS,
  ASSISTANT_RUN_AGENT_PREVIEW_SOURCES,
  ASSISTANT_RUN_AGENT_TASK_LIMITS,
  ASSISTANT_RUN_AGENT_TASK_STEP_IDS,
  type AssistantRunAgentTaskStepId,
} from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { ASSISTANT_RUN_AGENT_REFLECTION_OBSERVE_LIMITS } from '../../../core-contracts/run-step-facts/agent-task/agentTaskSteps.ts';
import { PREVIEW_SESSION_ID } from '../../../core-contracts/run-step-facts/projectFolder.ts';
import { sameJson } from '../../../shared/json.ts';
import {
  isRecord,
  type JsonRecord,
  list,
  nullable,
  optional,
  own,
  type Read,
  type Reader,
  readable,
  record,
  where,
} from '../../../shared/reading/read.ts';
import {
  any,
  canonical,
  code,
  count,
  int,
  is,
  like,
  microUsd,
  number,
  oneOf,
  text,
  time,
} from '../../../shared/reading/values.ts';
import { readAssistantRunDeliveryFacts } from '../../conversation-facts/progress/assistantRunDelivery.ts';
import {
  readAgentRunCheckResult,
  readAgentRunPlanSteps,
  readRunTimelineConfirmationLink,
  timelineOrder,
} from '../../conversation-facts/timeline/runTimelineFacts.ts';
import {
  readAssistantAgentCompletionFacts,
  readAssistantRunStateInputs,
} from '../../fact-forms/assistantRunTerminalParts.ts';
import { duration, passes, stepKey } from '../../fact-forms/forms.ts';
import { mapValues } from '../../fact-forms/knownKeys.ts';
import { agentTaskId, unlessNull } from '../../fact-forms/stepIds.ts';
import { readAssistantAgentNextActions, readAssistantAgentVerificationGaps } from './agentNextActions.ts';
import {
  checksReplaced,
  clarification,
  modelRetry,
  planProgress,
  readLocalizedPairLenient,
  reflectionCounters,
  reflectionObservation,
  stepRef,
  stepToolStats,
} from './agentTaskStepReaders.ts';

const limits = ASSISTANT_RUN_AGENT_TASK_LIMITS;

const BASE = {
  stepId: oneOf(ASSISTANT_RUN_AGENT_TASK_STEP_IDS),
  phase: is('agent'),
  modelProfileId: code(120),
  provider: code(80),
  /** The task's own order of its facts. */
  order: int(1, 100_000_000),
  eventSeq: is(0),
  taskId: agentTaskId,
};

const ofStep = { step: stepRef };
/** What a step has to carry beside the base. */
const REQUIRED = {
  'agent.task.started': {},
  'agent.step.started': ofStep,
  'agent.step.completed': ofStep,
  'agent.step.failed': ofStep,
  'agent.task.budget_confirmation_required': {},
  'agent.task.budget_extended': {},
  'agent.task.finished': {},
  'agent.task.paused': { reason: code(120) },
  'agent.task.reflected': { reflections: reflectionCounters },
  'agent.task.clarification_answered': {},
  'preview.ready': {},
  'agent.task.verification': { checks: list(any) },
} as const satisfies Record<AssistantRunAgentTaskStepId, Readonly<Record<string, Reader<unknown>>>>;

const words = unlessNull(value => readLocalizedPairLenient(value, limits.words));
/** A kept fact is read again, and in what was read an action without a title has a null one. */
const nextActions = (value: unknown) =>
  readAssistantAgentNextActions(
    Array.isArray(value)
      ? value.map(one => (isRecord(one) && one.title === null ? { ...one, title: undefined } : one))
      : [],
  );
const filled = <Item>(read: (value: unknown) => Item[]): Reader<Item[]> => where(read, items => items.length > 0);

export const TASK_BUDGET = { limitCredits: number(0), spentCredits: number(0) };

/** What any of the steps may state; Core says each where it fits. */
const STATED = {
  status: code(120),
  publicTitle: text(limits.words),
  publicDetail: text(limits.words),
  safeCode: code(120),
  localizedTitle: words,
  localizedDetail: words,
  // Of the task
  state: oneOf(ASSISTANT_AGENT_TASK_STATES),
  planId: canonical(64),
  budget: record(TASK_BUDGET),
  deadlineAt: time,
  maxDurationSeconds: int(1),
  stepCount: count,
  usageUnknownAttempts: count,
  terminalCode: canonical(120),
  continuesTaskId: agentTaskId,
  // Of a step that ended
  durationMs: duration,
  costMicroUsd: microUsd,
  failureCode: canonical(120),
  // Of a reflection, and of the step that asks the user
  stepKey,
  attempt: int(1, 9_999),
  trigger: code(120),
  decision: code(120),
  reasonCode: code(120),
  reason: text(limits.words),
  // Of a preview
  previewId: like(PREVIEW_SESSION_ID),
  kind: oneOf(ASSISTANT_AGENT_START_PREVIEW_MODES),
  port: int(1, 65_535),
};

/** The optional keys of single steps, as far as they can be missing alone. */
const OPTIONAL = {
  timeline: timelineOrder,
  plan: planProgress,
  toolStats: stepToolStats,
  planSteps: unlessNull(readAgentRunPlanSteps),
  confirmation: unlessNull(readRunTimelineConfirmationLink),
  nextActions: filled(nextActions),
  verificationGaps: filled(readAssistantAgentVerificationGaps),
  completionFacts: unlessNull(readAssistantAgentCompletionFacts),
  delivery: unlessNull(readAssistantRunDeliveryFacts),
  runStateInputs: unlessNull(readAssistantRunStateInputs),
  pauseDetail: words,
  modelRetry,
  checksReplaced,
  observations: readable(reflectionObservation, {
    keep: ASSISTANT_RUN_AGENT_REFLECTION_OBSERVE_LIMITS.callsPerReflection,
  }),
  source: oneOf(ASSISTANT_RUN_AGENT_PREVIEW_SOURCES),
  checks: readable(unlessNull(readAgentRunCheckResult)),
};

const STRICT_OPTIONAL = {
  clarification: optional(clarification),
  summary: optional(nullable(text(limits.summary, 0))),
};

type Readers = Readonly<Record<string, Reader<unknown>>>;
type Values<Of extends Readers> = { [Key in keyof Of]: Read<Of[Key]> };
type StepOf<Id extends AssistantRunAgentTaskStepId> = { stepId: Id } & Values<(typeof REQUIRED)[Id]>;
/** A step as it is kept: what is not there was not sent or did not read. */
export type AssistantRunAgentTaskPayload = Values<Omit<typeof BASE, 'stepId'>> &
  Partial<Values<typeof STATED & typeof OPTIONAL & typeof STRICT_OPTIONAL>> &
  { [Id in AssistantRunAgentTaskStepId]: StepOf<Id> }[AssistantRunAgentTaskStepId];
export type AssistantRunAgentTaskEvent = ProgressStepEvent<AssistantRunAgentTaskPayload>;

const ALONE = new Map<string, Reader<unknown>>(Object.entries({ ...STATED, ...OPTIONAL }));

interface StepPayload {
  keys: ReadonlySet<string>;
  identity: Reader<unknown>;
}
const PAYLOADS = new Map<unknown, StepPayload>(
  ASSISTANT_RUN_AGENT_TASK_STEP_IDS.map(stepId => {
    const required: Readers = REQUIRED[stepId];
    const keys = [BASE, STATED, required].flatMap(Object.keys);
    return [
      stepId,
      {
        keys: new Set([...keys, ...ASSISTANT_RUN_AGENT_OPTIONAL_PAYLOAD_KEYS[stepId]]),
        identity: record({ ...BASE, ...required, ...STRICT_OPTIONAL }),
      },
    ];
  }),
);

export const isAssistantRunAgentTaskStepId = (value: unknown): value is AssistantRunAgentTaskStepId =>
  PAYLOADS.has(value);

/** The keys that the payload of this step may have. */
export const payloadKeysOf = (stepId: AssistantRunAgentTaskStepId): ReadonlySet<string> => PAYLOADS.get(stepId)!.keys;

/** The payload as it came, when its identity reads and it has only the keys of its step. */
export const strictPayload: Reader<JsonRecord> = value => {
  const step = isRecord(value) ? PAYLOADS.get(own(value, 'stepId')) : undefined;
  if (!isRecord(value) || !step?.identity(value)) return undefined;
  return Object.keys(value).every(key => step.keys.has(key)) ? value : undefined;
};
export const isAssistantRunAgentTaskPayload = passes(strictPayload);

/** A strict payload with whatever can be missing alone as it reads; the very same when all of it reads as it came. */
export const restoreOptionalPayloadKeys = (payload: JsonRecord) =>
  mapValues(payload, (key, sent) => {
    const read = ALONE.get(key);
    if (!read) return sent;
    // On any other pause a retry would say that the model is at fault.
    const got = key === 'modelRetry' && payload.reason !== 'model_unreachable' ? undefined : read(sent);
    return sameJson(got, sent) ? sent : got;
  }) as AssistantRunAgentTaskPayload;

export function readAssistantRunAgentTaskPayload(payload: unknown): AssistantRunAgentTaskPayload | null {
  const strict = strictPayload(payload);
  return strict ? restoreOptionalPayloadKeys(strict) : null;
}
