/** What the user says into a turn that is still running, and where the timeline shows it with the answers to it. */
import type { DurableEnvelope } from '../../../core-contracts/assistant-run/envelope.ts';
import {
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  ASSISTANT_RUN_REPLY_TO_INTERJECT_PURPOSE,
} from '../../../core-contracts/conversation-facts/commentary.ts';
import {
  ASSISTANT_FULL_DUPLEX_INTERJECTION_STATES,
  ASSISTANT_FULL_DUPLEX_LIMITS,
  ASSISTANT_USER_INTERJECTION_EVENT_TYPE,
  INTERJECTION_ID,
  INTERJECTION_PLACEMENTS,
} from '../../../core-contracts/conversation-facts/fullDuplex.ts';
import { isRecord, optional, type Read, record } from '../../../shared/reading/read.ts';
import { code, count, int, is, like, oneOf, time } from '../../../shared/reading/values.ts';
import { taskId, tolerant } from '../../fact-forms/forms.ts';
import { readEnvelope, withPayload } from '../../fact-forms/observation.ts';

export { parseAssistantInterjectionMessageOrigin } from '../messages/assistantRunMessageOrigin.ts';
export { ASSISTANT_USER_INTERJECTION_EVENT_TYPE };

export const interjectionId = like(INTERJECTION_ID);

/** In Core's order. */
const interjection = record({
  interjectionId,
  clientMessageId: code(512),
  state: oneOf(ASSISTANT_FULL_DUPLEX_INTERJECTION_STATES),
  afterSeq: count,
  at: time,
  placement: oneOf(INTERJECTION_PLACEMENTS),
  /** The place is a guess. */
  placementApprox: optional(is(true)),
  taskId: optional(taskId),
  textChars: int(0, ASSISTANT_FULL_DUPLEX_LIMITS.textChars),
  attachmentCount: int(0, ASSISTANT_FULL_DUPLEX_LIMITS.attachments),
});
/** How a message came into the turn; its words are only in the message itself. */
export type AssistantUserInterjection = Read<typeof interjection>;
export const readAssistantUserInterjectionPayload = tolerant(interjection);

export function parseAssistantUserInterjectionEvent(
  input: unknown,
): DurableEnvelope<typeof ASSISTANT_USER_INTERJECTION_EVENT_TYPE, AssistantUserInterjection> | null {
  const event = readEnvelope(input, ASSISTANT_USER_INTERJECTION_EVENT_TYPE, { keys: 'open' });
  const read = event && interjection(event.payload);
  return event && read ? withPayload(event, read) : null;
}

type Ordered = Pick<DurableEnvelope, 'eventId' | 'seq' | 'type' | 'payload'>;

/** The events that an answer to the user says it answers. */
function answered({ type, payload }: Ordered): unknown[] {
  if (type !== ASSISTANT_RUN_COMMENTARY_EVENT_TYPE) return [];
  const { purpose, evidenceRefs } = payload;
  if (purpose !== ASSISTANT_RUN_REPLY_TO_INTERJECT_PURPOSE || !Array.isArray(evidenceRefs)) return [];
  return evidenceRefs.flatMap((one: unknown) => (isRecord(one) && one.kind === 'event' ? [one.ref] : []));
}

/** The events in their order, but each answer right after the last of the interjections that it answers. */
export function assistantRunFullDuplexTimelineOrder<Event extends Ordered>(events: readonly Event[]): Event[] {
  if (!Array.isArray(events)) return [];
  const sorted: Event[] = events.toSorted((a, b) => a.seq - b.seq);
  const interjections = sorted.filter(({ type }) => type === ASSISTANT_USER_INTERJECTION_EVENT_TYPE);
  const answersTo = new Map<Event, Event[]>(interjections.map(event => [event, []]));
  const others = sorted.filter(event => {
    const refs = answered(event);
    const anchor = interjections.findLast(({ eventId }) => refs.includes(eventId));
    if (anchor) answersTo.get(anchor)?.push(event);
    return !anchor;
  });
  return others.flatMap(event => [event, ...(answersTo.get(event) ?? [])]);
}
