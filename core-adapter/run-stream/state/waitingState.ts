/** Whether a run waits for the user: as its snapshot says, or as the newest fact about a wait does. */
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import {
  type AssistantRunWaitingUser,
  readAssistantRunWaitingUserClearedPayload,
  readAssistantRunWaitingUserPayload,
  sameAssistantRunWaitingUser,
} from '../../conversation-facts/progress/waitingUser.ts';
import { withEntry, withKeptValues } from '../../fact-forms/stateMaps.ts';
import { type AssistantRunState, runEnded } from './runState.ts';

/** Null says that the run does not wait. */
export function withRunWaitingUser(
  state: AssistantRunState,
  runId: string,
  waitingUser: AssistantRunWaitingUser | null,
): AssistantRunState {
  if (!state.runs.get(runId)?.pending) return state;
  const { waitingUserByRunId: held } = state;
  if (held?.has(runId) && sameAssistantRunWaitingUser(held.get(runId), waitingUser)) return state;
  return { ...state, waitingUserByRunId: withEntry(held, runId, waitingUser) };
}

/** The newest readable fact decides; of two with one seq the one that is held later. */
export function withWaitingUserFromEvents(state: AssistantRunState, runId: string): AssistantRunState {
  for (const { type, payload } of state.runs.get(runId)?.events.backwards() ?? []) {
    if (type !== PROGRESS_STEP_EVENT) continue;
    const wait = readAssistantRunWaitingUserPayload(payload);
    if (wait || readAssistantRunWaitingUserClearedPayload(payload)) return withRunWaitingUser(state, runId, wait);
  }
  return state;
}

/** A run that has ended waits for nobody. */
export function pruneWaitingUser(state: AssistantRunState): AssistantRunState {
  const { waitingUserByRunId: held } = state;
  if (!held) return state;
  const kept = withKeptValues(held, (wait, runId) => (runEnded(state, runId) ? undefined : wait));
  return kept === held ? state : { ...state, waitingUserByRunId: kept };
}
