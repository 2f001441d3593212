/** Takes the durable events of runs into the state: what each run did, and what its messages and artifacts became. */
import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import {
  ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_STEP_ID,
} from '../../core-contracts/conversation-facts/stepIds.ts';
import { GrowingList, listSum } from '../../shared/growingList.ts';
import { withFields } from '../../shared/json.ts';
import { type JsonRecord, own } from '../../shared/reading/read.ts';
import {
  AssistantArtifactStateConflictError,
  applyAssistantArtifactEvent,
  assertAssistantArtifactCardCommitted,
  withEndedRepairs,
} from '../artifacts/runArtifacts.ts';
import { AssistantRunStateConflictError } from '../fact-forms/assistantRunErrors.ts';
import {
  advanceAssistantRunStatus,
  assistantRunStatusOf,
  isAssistantRunTerminalEventType,
  isAssistantRunTerminalStatusV1,
} from '../fact-forms/assistantRunStatus.ts';
import type { AssistantRunEvent } from '../fact-forms/observation.ts';
import { withEntry } from '../fact-forms/stateMaps.ts';
import { additiveRouteCanonicalStandIn } from '../run-step-facts/additiveRoutes.ts';
import { ROUTE_DECISION_EVENT } from '../run-step-facts/routeDecisionExtras.ts';
import { runWithCursor } from './state/runCursor.ts';
import { withRun } from './state/runSnapshots.ts';
import {
  type AssistantRunMessage,
  type AssistantRunRecord,
  type AssistantRunState,
  emptyRun,
} from './state/runState.ts';
import { withWaitingUserFromEvents } from './state/waitingState.ts';

const conflict = (message: string) => new AssistantRunStateConflictError(message);

type Events = GrowingList<AssistantRunEvent>;
const idsOf = listSum(
  () => new Set<string>(),
  (ids, { eventId }: AssistantRunEvent) => ids.add(eventId),
);

/** Whether one of this type stands behind that place. */
export function hasLater(events: Events, type: string, seq: number): boolean {
  for (const held of events.backwards()) {
    if (held.seq <= seq) return false;
    if (held.type === type) return true;
  }
  return false;
}

/** The events with this one in its place; the very same list when it is held already. */
function withEvent(events: Events, event: AssistantRunEvent): Events {
  const { seq, eventId } = event;
  let at = events.length;
  while (at > 0 && events.at(at - 1)!.seq >= seq) at--;
  const inPlace = events.at(at);
  if (inPlace?.seq === seq && inPlace.eventId === eventId) return events;
  if (inPlace?.seq === seq || idsOf(events).has(eventId)) {
    throw conflict('Assistant event contradicts the one that is held in its place.');
  }
  return at === events.length ? events.with(event) : new GrowingList(events.toArray().toSpliced(at, 0, event));
}

/** How the run stands after the event. */
function runAfter(run: AssistantRunRecord, event: AssistantRunEvent): Partial<AssistantRunRecord> {
  const { type, createdAt } = event;
  if (!isAssistantRunTerminalEventType(type)) {
    // Observations move nothing, and most events are some.
    const fact = additiveRouteCanonicalStandIn(event) ?? event;
    return { status: advanceAssistantRunStatus(run.status, fact) };
  }
  const status = assistantRunStatusOf(event);
  if (isAssistantRunTerminalStatusV1(run.status) && run.status !== status) {
    throw conflict('Assistant run has already ended otherwise.');
  }
  return run.terminalEventType ? {} : { status, pending: false, terminalEventType: type, terminalEventAt: createdAt };
}

/** What a finished reply brings beside its text. */
const REPLY_FACTS = ['artifactCard', 'attachments', 'attachmentDetails', 'projectPlacement', 'followUps'] as const;

function withReply(state: AssistantRunState, event: AssistantRunEvent): AssistantRunState {
  const { messageId, runId, createdAt, payload } = event;
  const facts = Object.fromEntries(
    REPLY_FACTS.filter(key => own(payload, key) !== undefined).map(key => [key, payload[key]]),
  );
  const content = payload.content as string;
  const at = state.messages.findLastIndex(message => message.messageId === messageId);
  const held = state.messages[at];
  const message: AssistantRunMessage = held
    ? withFields<AssistantRunMessage>(held, { content, ...facts })
    : { messageId, role: 'assistant', content, createdAt, runId, ...facts };
  if (message === held) return state;
  return { ...state, messages: held ? state.messages.with(at, message) : [...state.messages, message] };
}

/** What contradicts the artifacts of a conversation contradicts its runs. */
export function withArtifacts(
  state: AssistantRunState,
  next: (held: AssistantRunState['artifactState']) => AssistantRunState['artifactState'],
): AssistantRunState {
  try {
    const artifactState = withEndedRepairs(state.artifactState, next(state.artifactState));
    return artifactState === state.artifactState ? state : { ...state, artifactState };
  } catch (error) {
    throw error instanceof AssistantArtifactStateConflictError ? conflict(error.message) : error;
  }
}

/** Throws for a card whose version nobody committed. */
export function checkArtifactCard(state: AssistantRunState, card: unknown): void {
  if (card === undefined || card === null) return;
  withArtifacts(state, held => {
    assertAssistantArtifactCardCommitted(held, card);
    return held;
  });
}

const WAITS: ReadonlySet<unknown> = new Set([
  ASSISTANT_RUN_WAITING_USER_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID,
]);

/** What the conversation knows after the event, which its run holds already. */
function stateAfter(state: AssistantRunState, event: AssistantRunEvent): AssistantRunState {
  const { runId, seq, type, payload } = event;
  const { events, assistantMessageId, lastContiguousSeq } = state.runs.get(runId)!;
  /** A run that was resumed decides, answers and is charged again: the newest of these facts holds. */
  const isNewest = () => !hasLater(events, type, seq);
  switch (type) {
    case PROGRESS_STEP_EVENT: {
      const steps = withEvent(state.progressStepsByRunId.get(runId) ?? new GrowingList(), event);
      const next = { ...state, progressStepsByRunId: withEntry(state.progressStepsByRunId, runId, steps) };
      return WAITS.has(own(payload, 'stepId')) ? withWaitingUserFromEvents(next, runId) : next;
    }
    case ROUTE_DECISION_EVENT:
      return isNewest() ? withRouteDecision(state, runId, payload) : state;
    case 'billing_usage_committed':
      return isNewest() ? { ...state, billingByRunId: withEntry(state.billingByRunId, runId, payload) } : state;
    case 'assistant_content_done':
      if (event.messageId !== assistantMessageId) throw conflict('Assistant reply belongs to another message.');
      // While a fact before it is missing, that may be the version which the card names.
      if (lastContiguousSeq >= seq) checkArtifactCard(state, own(payload, 'artifactCard'));
      return isNewest() ? withReply(state, event) : state;
    default:
      return withArtifacts(state, held => applyAssistantArtifactEvent(held, event));
  }
}

export function withRouteDecision(state: AssistantRunState, runId: string, decision: JsonRecord): AssistantRunState {
  const held = state.routeDecisionsByRunId.get(runId);
  if (held && withFields(held, decision) === held) return state;
  return { ...state, routeDecisionsByRunId: withEntry(state.routeDecisionsByRunId, runId, decision) };
}

/** The state with one more event of a run; the very same state when it is held already. */
export function applyDurableEvent(state: AssistantRunState, event: AssistantRunEvent): AssistantRunState {
  const { runId, conversationId, messageId, type } = event;
  if (conversationId !== state.conversationId) throw conflict('Assistant event belongs to another conversation.');
  const held = state.runs.get(runId) ?? emptyRun(runId, conversationId);
  const events = withEvent(held.events, event);
  if (events === held.events) return state;
  const assistantMessageId = held.assistantMessageId || (type === 'assistant_content_done' ? messageId : '');
  const run = runWithCursor({ ...held, ...runAfter(held, event), assistantMessageId, events });
  return stateAfter(withRun(state, run), event);
}
