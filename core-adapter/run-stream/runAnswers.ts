/** Takes Core's answers about one run into the state. */
import {
  AssistantRunCancelResponseV1,
  AssistantRunCreateResponseV1,
  AssistantRunEventsPageV1,
  AssistantRunGetResponseV1,
} from '../../core-contracts/assistant-run/answers.ts';
import { AssistantRunStateConflictError } from '../fact-forms/assistantRunErrors.ts';
import { parsePinnedForwardCompatible } from '../fact-forms/pinnedParse.ts';
import { applyDurableEvent } from './durableEvents.ts';
import { restoreSnapshotActivity, withholdSnapshotActivity } from './snapshotFacts.ts';
import { withholdAssistantRunResponseRelation } from './state/assistantRunRelation.ts';
import { type AssistantRunEventPage, validateEventPage } from './state/assistantRunReplay.ts';
import { parseEventsWithHeartbeatCompat } from './state/eventsAnswer.ts';
import { advanceOverSkippedSeq, withholdSkippedEvents } from './state/eventTolerance.ts';
import { applySnapshot } from './state/runSnapshots.ts';
import type { AssistantRunState } from './state/runState.ts';

export { restoreSnapshotActivity, type WithheldSnapshotFacts, withholdSnapshotActivity } from './snapshotFacts.ts';
export { pruneWaitingUser, withRunWaitingUser, withWaitingUserFromEvents } from './state/waitingState.ts';

export interface RunResponse {
  /** What was asked of Core. */
  source: 'create' | 'cancel' | 'get';
  body: unknown;
}

function withEvents(state: AssistantRunState, { run, events }: AssistantRunEventPage): AssistantRunState {
  let next = state;
  for (const event of events) {
    if (event.runId !== run.runId) throw new AssistantRunStateConflictError('Assistant event belongs to another run.');
    next = applyDurableEvent(next, event);
  }
  return next;
}

/** What the answer says beside the run's record comes last, so it wins over what the answer's events say. */
export function applyRunResponse(state: AssistantRunState, { source, body }: RunResponse): AssistantRunState {
  const withheld = withholdSnapshotActivity(body);
  const { body: rest, relation } = withholdAssistantRunResponseRelation(withheld.body);
  let page: AssistantRunEventPage;
  if (source === 'get') {
    const { run } = parsePinnedForwardCompatible(AssistantRunGetResponseV1, rest, 'run_response');
    page = { run, events: [] };
  } else {
    const shape = source === 'create' ? AssistantRunCreateResponseV1 : AssistantRunCancelResponseV1;
    page = parseEventsWithHeartbeatCompat(shape, rest, null, source);
  }
  return restoreSnapshotActivity(withEvents(applySnapshot(state, page.run, relation), page), withheld);
}

/** A page of a run's events, with the places of those that Core left out of it. */
export function applyEventsPage(state: AssistantRunState, body: unknown): AssistantRunState {
  const { body: named, skipped } = withholdSkippedEvents(body);
  const withheld = withholdSnapshotActivity(named);
  const { body: rest, relation } = withholdAssistantRunResponseRelation(withheld.body);
  const check = skipped.size > 0 ? null : validateEventPage;
  const page = parseEventsWithHeartbeatCompat(AssistantRunEventsPageV1, rest, check, 'events');
  let next = withEvents(applySnapshot(state, page.run, relation), page);
  for (const seq of [...skipped].sort((a, b) => a - b)) next = advanceOverSkippedSeq(next, page.run.runId, seq);
  return restoreSnapshotActivity(next, withheld);
}
