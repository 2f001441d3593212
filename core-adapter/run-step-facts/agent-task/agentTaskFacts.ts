/**
 * The steps of a task that an agent works on. They never move the run's own status. The identity of such a step is
 * strict; a key of a newer Core is dropped alone and told once, and what is stated beside the identity is missing alone
 * when it does not read.
 */
import {
  ENVELOPE_KEYS,
  PROGRESS_STEP_EVENT,
  type ProgressStepEvent,
} from '../../../core-contracts/assistant-run/envelope.ts';
import { ASSISTANT_RUN_MODEL_CALL_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { RUN_TIMELINE_CONFIRMATION_LINK_KEYS } from '../../../core-contracts/factValues.ts';
import { ASSISTANT_RUN_AGENT_TASK_STEP_IDS } from '../../../core-contracts/run-step-facts/agent-task/agentTask.ts';
import { isRecord, type JsonRecord, own, type Reader } from '../../../shared/reading/read.ts';
import { type KnownKeys, knownKeys, withKnownKeys } from '../../fact-forms/knownKeys.ts';
import { observation } from '../../fact-forms/observation.ts';
import { reportTimelineDiagnostic } from '../../fact-forms/timelineDiagnostics.ts';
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

/** What an event of each step may hold. */
const KNOWN = new Map<unknown, KnownKeys>(
  ASSISTANT_RUN_AGENT_TASK_STEP_IDS.map(stepId => {
    const payload = knownKeys(payloadKeysOf(stepId), {
      step: knownKeys(Object.keys(STEP_REF)),
      clarification: knownKeys(Object.keys(CLARIFICATION)),
      reflections: knownKeys(Object.keys(REFLECTION_COUNTERS), {
        observations: knownKeys(Object.keys(OBSERVATION_BUDGET)),
      }),
      observations: knownKeys(Object.keys(REFLECTION_OBSERVATION)),
      confirmation: knownKeys(RUN_TIMELINE_CONFIRMATION_LINK_KEYS),
    });
    return [stepId, knownKeys(ENVELOPE_KEYS, { payload })];
  }),
);
const extras = Object.entries<Reader<unknown>>(REFLECTION_EXTRAS);

/** The event without what is new to this build: keys, and words beside the counts of reflections. Null for other steps. */
function degradeAgentEvent(input: unknown, dropped: Set<string>): JsonRecord | null {
  const known = isRecord(input) && isRecord(input.payload) ? KNOWN.get(own(input.payload, 'stepId')) : undefined;
  if (!known) return null;
  const plain = withKnownKeys(input as JsonRecord, known, dropped);
  const payload = plain.payload as JsonRecord;
  const counters = own(payload, 'reflections');
  if (!isRecord(counters)) return plain;
  const unread = extras.filter(([key, read]) => Object.hasOwn(counters, key) && read(counters[key]) === undefined);
  if (unread.length === 0) return plain;
  const reflections = { ...counters };
  for (const [key] of unread) {
    dropped.add(`payload.reflections.${key}`);
    delete reflections[key];
  }
  return { ...plain, payload: { ...payload, reflections } };
}

/** The places of the keys that reading this event would drop. */
export function assistantRunAgentUnknownKeys(input: unknown): string[] {
  const dropped = new Set<string>();
  degradeAgentEvent(input, dropped);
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
    const dropped = new Set<string>();
    const event = readStrictEvent(degradeAgentEvent(raw, dropped));
    if (!event) return null;
    const payload = restoreOptionalPayloadKeys(event.payload);
    reportUnknownAgentKeys(event, dropped);
    return (payload as object) === event.payload ? (event as AssistantRunAgentTaskEvent) : { ...event, payload };
  },
  { stepIds: ASSISTANT_RUN_AGENT_TASK_STEP_IDS },
);
