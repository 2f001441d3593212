/** Readers of the steps in which a run reports what it did: the event around them, and their place in the run. */
import {
  type DurableEnvelope,
  ENVELOPE_KEYS,
  PROGRESS_STEP_EVENT,
  type ProgressStepEvent,
} from '../../core-contracts/assistant-run/envelope.ts';
import { isRecord, own, type Reader } from '../../shared/reading/read.ts';
import { canonical, int, time } from '../../shared/reading/values.ts';

/** A durable event as its reader left it. */
export type AssistantRunEvent = Readonly<DurableEnvelope>;

const sequence = int(1);
const eventId = canonical(512);

export interface EnvelopeRules {
  /** Whether a ninth key refuses the event. */
  keys: 'exact' | 'open';
  /** The form of the four ids. */
  id?: Reader<string>;
  time?: Reader<string>;
}

/** The event of this type around a payload that is any record; null when it is none. */
export function readEnvelope<Type extends string>(
  input: unknown,
  type: Type,
  { keys, id = eventId, time: instant = time }: EnvelopeRules,
): DurableEnvelope<Type> | null {
  if (!isRecord(input) || input.type !== type || !isRecord(input.payload)) return null;
  const reads =
    id(input.eventId) !== undefined &&
    sequence(input.seq) !== undefined &&
    id(input.conversationId) !== undefined &&
    id(input.runId) !== undefined &&
    id(input.messageId) !== undefined &&
    instant(input.createdAt) !== undefined &&
    ENVELOPE_KEYS.every(key => Object.hasOwn(input, key));
  if (!reads || (keys === 'exact' && Object.keys(input).length !== ENVELOPE_KEYS.length)) return null;
  return input as unknown as DurableEnvelope<Type>;
}

export const readStepEnvelope = (input: unknown, rules: EnvelopeRules): ProgressStepEvent | null =>
  readEnvelope(input, PROGRESS_STEP_EVENT, rules);

/** A new event of the eight keys around another payload. */
export function withPayload<Type extends string, Payload>(
  { eventId, seq, conversationId, runId, messageId, type, createdAt }: DurableEnvelope<Type, unknown>,
  payload: Payload,
): DurableEnvelope<Type, Payload> {
  return { eventId, seq, conversationId, runId, messageId, type, createdAt, payload };
}

export interface ObservationRules<Payload, StepId extends string> extends Partial<EnvelopeRules> {
  stepIds: readonly StepId[];
  /** One phase and the statuses that the step may report; left out where the payload's reader checks them. */
  phase?: string;
  statuses?: readonly string[];
  payload: Reader<Payload>;
  /** The input itself, or a new event of the eight keys with the payload as it was read. */
  result: 'same' | 'rebuilt';
}

export type ObservationReader<Payload, StepId extends string> = ((
  input: unknown,
) => ProgressStepEvent<Payload> | null) & {
  readonly stepIds: readonly StepId[];
};

/** A reader of one family of steps. Most events are offered to many of these: refusing costs one look at the step id. */
export function observation<Payload, const StepId extends string>(
  rules: ObservationRules<Payload, StepId>,
): ObservationReader<Payload, StepId> {
  const { stepIds, phase, statuses, payload: read, result, keys = 'exact' } = rules;
  const known = new Set<unknown>(stepIds);
  const envelope: EnvelopeRules = { keys, ...(rules.id && { id: rules.id }), ...(rules.time && { time: rules.time }) };
  const reader = (input: unknown): ProgressStepEvent<Payload> | null => {
    const payload = isRecord(input) ? input.payload : undefined;
    if (!isRecord(payload) || !known.has(own(payload, 'stepId'))) return null;
    if (phase !== undefined && payload.phase !== phase) return null;
    if (statuses && !statuses.includes(payload.status as string)) return null;
    const event = readStepEnvelope(input, envelope);
    const got = event && read(payload);
    if (!event || got === undefined || got === null) return null;
    return result === 'same' ? (event as ProgressStepEvent<Payload>) : withPayload(event, got);
  };
  return Object.assign(reader, { stepIds });
}

/** The steps of a family that a run reported, in their order; those of every run when none is named. */
export const stepsOf = <Payload>(
  read: (event: unknown) => ProgressStepEvent<Payload> | null,
  runId: string | null,
  events: readonly unknown[],
): ProgressStepEvent<Payload>[] =>
  events
    .map(read)
    .filter(event => event !== null)
    .filter(event => runId === null || event.runId === runId)
    .sort((a, b) => a.seq - b.seq);
