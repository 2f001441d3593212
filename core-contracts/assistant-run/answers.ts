/** A run as Core reports it, and the answers of the routes that create, read and cancel one. */
import {
  asSent,
  exact,
  list,
  nullable,
  optional,
  type Read,
  type Report,
  record,
  rules,
} from '../../shared/reading/read.ts';
import { any, bool, count, is, oneOf, text, time } from '../../shared/reading/values.ts';
import { AssistantRunDurableEventV1, assistantRunId } from './events.ts';
import { ASSISTANT_RUN_STATUSES, ASSISTANT_RUN_TERMINAL_EVENTS } from './values.ts';

const terminalEventTypes = Object.keys(ASSISTANT_RUN_TERMINAL_EVENTS) as (keyof typeof ASSISTANT_RUN_TERMINAL_EVENTS)[];

/** Members that no list names pass as they came. */
export const AssistantRunV1 = asSent(
  record({
    runId: assistantRunId,
    conversationId: assistantRunId,
    clientMessageId: text(512, 0),
    assistantMessageId: text(512, 0),
    status: oneOf(ASSISTANT_RUN_STATUSES),
    createdAt: time,
    updatedAt: time,
    /** The seq of the run's newest durable event; 0 before the first. */
    lastSeq: count,
    terminalEventType: optional(nullable(oneOf(terminalEventTypes))),
    terminalEventAt: optional(nullable(time)),
  }),
);
export type AssistantRunV1 = Read<typeof AssistantRunV1>;

const events = list(AssistantRunDurableEventV1);

/** An answer's events belong to its run and rise; a card names a version that the run committed before. */
function eventsOfRun(answer: { run: AssistantRunV1; events: readonly AssistantRunDurableEventV1[] }, report: Report) {
  const { run, events } = answer;
  const committed = new Set<string>();
  let last = 0;
  for (const [at, event] of events.entries()) {
    if (event.runId !== run.runId || event.conversationId !== run.conversationId) {
      report('Assistant event belongs to another run.', 'events', at);
    }
    if (event.seq <= last) report('Assistant events must be in strictly ascending order.', 'events', at, 'seq');
    last = event.seq;
    if (event.type === 'artifact_version_committed') {
      committed.add(JSON.stringify([event.payload.artifactId, event.payload.artifactVersionId]));
    }
    const card = event.type === 'assistant_content_done' ? event.payload.artifactCard : null;
    // A page that begins later may have left the version behind it.
    if (card && events[0]?.seq === 1 && !committed.has(JSON.stringify([card.artifactId, card.artifactVersionId]))) {
      report(CARD_BEFORE_VERSION, 'events', at, 'payload', 'artifactCard');
    }
  }
}
const CARD_BEFORE_VERSION = 'Assistant artifact card must reference an earlier committed version fact.';

export const AssistantRunGetResponseV1 = exact({ ok: is(true), run: AssistantRunV1 });
export const AssistantRunCreateResponseV1 = rules(
  exact({ ok: is(true), run: AssistantRunV1, events, intent: optional(any) }),
  eventsOfRun,
);
export const AssistantRunCancelResponseV1 = rules(
  exact({
    ok: is(true),
    run: AssistantRunV1,
    events,
    cancelled: optional(bool),
    /** The run had ended before the stop arrived. */
    terminalAlready: optional(bool),
  }),
  eventsOfRun,
);
export const AssistantRunEventsPageV1 = rules(exact({ ok: is(true), run: AssistantRunV1, events }), eventsOfRun);
