/** States of a conversation with one run in it, for tests. */
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import { GrowingList } from '../../../shared/growingList.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import {
  type AssistantRunRecord,
  type AssistantRunState,
  createAssistantRunState,
  emptyRun,
} from '../state/runState.ts';

export const RUN = 'r1';
export const MESSAGE = 'm1';

export const runEvent = (seq: number, type: string, payload: Record<string, unknown> = {}): AssistantRunEvent => ({
  eventId: `e${seq}`,
  seq,
  conversationId: 'c1',
  runId: RUN,
  messageId: MESSAGE,
  type,
  createdAt: '2026-03-01T08:00:00Z',
  payload,
});
export const stepAt = (seq: number, stepId: string, payload: Record<string, unknown> = {}) =>
  runEvent(seq, PROGRESS_STEP_EVENT, { stepId, ...payload });

type RunChange = Partial<Omit<AssistantRunRecord, 'events'>> & { events?: AssistantRunEvent[] };

export const withRun = (state: AssistantRunState, { events, ...change }: RunChange): AssistantRunState => {
  const runId = change.runId ?? RUN;
  const run = state.runs.get(runId) ?? { ...emptyRun(runId, 'c1'), assistantMessageId: MESSAGE };
  return {
    ...state,
    runs: new Map(state.runs).set(runId, { ...run, ...change, ...(events && { events: new GrowingList(events) }) }),
  };
};

/** A run that is under way, and writes `MESSAGE`. */
export const liveState = (change: RunChange = {}): AssistantRunState =>
  withRun(createAssistantRunState('c1'), { status: 'executing', ...change });
