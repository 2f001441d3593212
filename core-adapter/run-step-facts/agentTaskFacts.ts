/**
 * The steps of a task that an agent works on. They never move the run's own status. The identity of such a step is
 * strict; a key of a newer Core is dropped alone and told once, and what is stated beside the identity is missing alone
 * when it does not read.
 */
import {
  ENVELOPE_KEYS,
  PROGRESS_STEP_EVENT,
  type ProgressStepEvent,
} from '../../core-contracts/assistant-run/envelope.ts';
import { ASSISTANT_RUN_MODEL_CALL_STEP_ID } from '../../core-contracts/conversation-facts/stepIds.ts';
import { RUN_TIMELINE_CONFIRMATION_LINK_KEYS } from '../../core-contracts/conversation-facts/values.ts';
import { ASSISTANT_RUN_AGENT_TASK_STEP_IDS } from '../../core-contracts/run-step-facts/agentTask.ts';
import { isRecord, type JsonRecord, own, type Reader } from '../../shared/reading/read.ts';
import { reportTimelineDiagnostic } from '../conversation-facts/timelineDiagnostics.ts';
import { observation } from '../run-stream/observation.ts';
import {
  type AssistantRunAgentTaskEvent,
  isAssistantRunAgentTaskStepId,
  payloadKeysOf,
  restoreOptionalPayloadKeys,
  strictPayload,
} from './agentTaskPayload.ts';
import {
  CLARIFICATION,
  OBSERVATION_BUDGET,
  REFLECTION_COUNTERS,
  REFLECTION_EXTRAS,
  REFLECTION_OBSERVATION,
  STEP_REF,
} from './agentTaskStepReaders.ts';
import { mapValues, withKnownKeys } from './knownKeys.ts';

export {
  type AssistantRunAgentTaskEvent,
  type AssistantRunAgentTaskPayload,
  isAssistantRunAgentTaskPayload,
  isAssistantRunAgentTaskStepId,
  readAssistantRunAgentTaskPayload,
} from './agentTaskPayload.ts';

/** Other steps say that they are the agent's, too: those have readers of their own, which are asked first. */
export function looksLikeAssistantRunAgentTaskStep(input: unknown): boolean {
  if (!isRecord(input) || input.type !== PROGRESS_STEP_EVENT || !isRecord(input.payload)) return false;
  const stepId = own(input.payload, 'stepId');
  if (stepId === ASSISTANT_RUN_MODEL_CALL_STEP_ID) return false;
  return (
    input.payload.phase === 'agent' ||
    isAssistantRunAgentTaskStepId(stepId) ||
    (typeof stepId === 'string' && stepId.startsWith('agent.'))
  );
}

/** The keys of each record in an event, by its place; those of the payload depend on its step. */
const EVENT_KEYS: [string, ReadonlySet<string>][] = Object.entries({
  '': ENVELOPE_KEYS,
  'payload.step': Object.keys(STEP_REF),
  'payload.clarification': Object.keys(CLARIFICATION),
  'payload.reflections': Object.keys(REFLECTION_COUNTERS),
  'payload.reflections.observations': Object.keys(OBSERVATION_BUDGET),
  'payload.observations[]': Object.keys(REFLECTION_OBSERVATION),
  'payload.confirmation': RUN_TIMELINE_CONFIRMATION_LINK_KEYS,
}).map(([path, keys]) => [path, new Set(keys)]);

/** The event without what is new to this build: keys, and words beside the counts of reflections. */
function degradeAgentEvent(event: JsonRecord, payloadKeys: ReadonlySet<string>, dropped: Set<string>): JsonRecord {
  const plain = withKnownKeys(event, new Map([...EVENT_KEYS, ['payload', payloadKeys]]), dropped);
  const payload = plain.payload as JsonRecord;
  const counters = own(payload, 'reflections');
  if (!isRecord(counters)) return plain;
  const reflections = mapValues(counters, (key, value) => {
    const extra = own(REFLECTION_EXTRAS, key) as Reader<unknown> | undefined;
    if (!extra || extra(value) !== undefined) return value;
    dropped.add(`payload.reflections.${key}`);
    return undefined;
  });
  return reflections === counters ? plain : { ...plain, payload: { ...payload, reflections } };
}

/** The places of the keys that reading this event would drop. */
export function assistantRunAgentUnknownKeys(input: unknown): string[] {
  const dropped = new Set<string>();
  const keys = isRecord(input) && payloadKeysOf(input.payload);
  if (keys) degradeAgentEvent(input as JsonRecord, keys, dropped);
  return [...dropped];
}

const REPORTED_MAX = 512;
const reported = new Set<string>();

/** Each fact is told once: a run's timeline is read again and again. */
function reportUnknownAgentKeys({ eventId, runId, seq, payload }: ProgressStepEvent, dropped: ReadonlySet<string>) {
  if (dropped.size === 0) return;
  const droppedKeys = [...dropped];
  const fact = `${eventId}:${droppedKeys.join(',')}`;
  if (reported.has(fact)) return;
  if (reported.size >= REPORTED_MAX) reported.clear();
  reported.add(fact);
  const { stepId } = payload;
  reportTimelineDiagnostic({ event: stepId, reason: 'unknown_keys_dropped', droppedKeys, runId, stepId, seq });
}

const readStrictEvent = observation({
  stepIds: ASSISTANT_RUN_AGENT_TASK_STEP_IDS,
  payload: strictPayload,
  result: 'same',
});

export const parseAssistantRunAgentTaskEvent = Object.assign(
  (raw: unknown): AssistantRunAgentTaskEvent | null => {
    const keys = isRecord(raw) && payloadKeysOf(raw.payload);
    if (!keys) return null;
    const dropped = new Set<string>();
    const event = readStrictEvent(degradeAgentEvent(raw as JsonRecord, keys, dropped));
    if (!event) return null;
    const payload = restoreOptionalPayloadKeys(event.payload);
    reportUnknownAgentKeys(event, dropped);
    return (payload as object) === event.payload ? (event as AssistantRunAgentTaskEvent) : { ...event, payload };
  },
  { stepIds: ASSISTANT_RUN_AGENT_TASK_STEP_IDS },
);
