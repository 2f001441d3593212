/**
 * Tells the window what changes in a conversation's runs. What comes after a pause goes out at once. Frames come by the
 * hundred, though, so what changes within a moment goes out together, in a fixed order and each thing once.
 */
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import { presentAssistantRun } from '../../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunRecord, AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import {
  assistantRunTurnLiveUpdates,
  assistantRunUiComponentLiveUpdates,
} from '../../core-adapter/run-stream/turnLiveUpdates.ts';
import type { AssistantRunUiComponentLiveUpdate } from '../../core-adapter/ui-components/componentDrafts.ts';
import type { Cancel, Clock } from '../../shared/clock.ts';
import { differenceOf } from '../../shared/difference.ts';
import type { GrowingList } from '../../shared/growingList.ts';
import type { EventPayloads } from '../../window-contract/eventPayloads.ts';
import { assistantRunTextGains } from './textGains.ts';

export type SendEvent = <Channel extends keyof EventPayloads>(
  channel: Channel,
  payload: EventPayloads[Channel],
) => void;

const MOMENT_MS = 16;

export type ConversationUpdates = ReturnType<typeof createConversationUpdates>;

export function createConversationUpdates(of: {
  sessionId: string;
  /** The newest one. */
  state(): AssistantRunState | null;
  send: SendEvent;
  clock: Clock;
}) {
  const { sessionId, send, clock } = of;
  /** As the window knows it. */
  let toldState: AssistantRunState | null = null;
  /** The events of its runs that the window has: it gets only the others. */
  const toldEvents = new Map<string, GrowingList<AssistantRunEvent>>();
  /** The unfinished components of its runs, as the window has them. */
  const toldDrafts = new Map<string, AssistantRunUiComponentLiveUpdate['drafts']>();
  let waiting: (() => void)[] = [];
  /** Runs that changed, with the id of their question where the state lacks it. */
  const runs = new Map<string, string>();
  let cancel: Cancel | null = null;
  let toldAt = 0;

  function tellLive(before: AssistantRunState | null, now: AssistantRunState) {
    for (const runId of now.pendingRunIds) {
      const segments = assistantRunTextGains(before, now, runId);
      if (segments.length > 0) send('chat:textSegments', { sessionId, runId, segments });
    }
    for (const [runId, steps] of changedEntries(before?.stepProgressByRunId, now.stepProgressByRunId)) {
      send('chat:stepProgress', { sessionId, runId, steps: [...(steps?.values() ?? [])] });
    }
    for (const [, live] of changedEntries(before?.webpageDraftLiveByRunId, now.webpageDraftLiveByRunId)) {
      if (live) send('chat:webpageDraftLive', { sessionId, live });
    }
  }

  /** A component may grow by thousands of rows: each is sent once. */
  function tellDrafts({ runId, drafts }: AssistantRunUiComponentLiveUpdate) {
    const change = differenceOf(toldDrafts.get(runId), drafts);
    if (drafts.length > 0) toldDrafts.set(runId, drafts);
    else toldDrafts.delete(runId);
    if (change) send('chat:uiComponentLive', { sessionId, runId, drafts: change });
  }

  function flush() {
    cancel?.();
    cancel = null;
    toldAt = clock.now();
    const [before, now] = [toldState, of.state()];
    toldState = now;
    if (now) tellLive(before, now);
    const events = waiting;
    waiting = [];
    for (const tell of events) tell();
    if (!now) return;
    for (const update of assistantRunTurnLiveUpdates(before, now, sessionId)) send('chat:turnLive', update);
    for (const update of assistantRunUiComponentLiveUpdates(before, now, sessionId)) {
      tellDrafts(update);
    }
    for (const [runId, requestId] of runs) tellRun(now, runId, requestId);
    runs.clear();
  }

  function tellRun(state: AssistantRunState, runId: string, requestId: string) {
    const run = state.runs.get(runId);
    if (!run) return;
    const { assistantMessageId: messageId, clientMessageId } = run;
    const projection = presentAssistantRun(state, run, newEvents(run));
    send('runtime:run', { sessionId, messageId, requestId: clientMessageId || requestId, runId, run: projection });
  }

  function newEvents({ runId, events }: AssistantRunRecord): AssistantRunEvent[] {
    const known = toldEvents.get(runId);
    toldEvents.set(runId, events);
    return known ? events.since(known) : events.toArray();
  }

  const soon = () => {
    const passed = Math.max(0, clock.now() - toldAt);
    cancel ??= clock.after(Math.max(0, MOMENT_MS - passed), flush);
  };

  return {
    /** The state has changed: what follows from that for the live side goes out soon. */
    soon,
    /** An event that belongs to this moment. */
    add<Channel extends keyof EventPayloads>(channel: Channel, payload: EventPayloads[Channel]): void {
      waiting.push(() => send(channel, payload));
      soon();
    },
    run(runId: string, requestId = ''): void {
      runs.set(runId, requestId);
      soon();
    },
    flush,
    /** A page that opens the conversation knows nothing of it: it is told everything again. */
    startOver(): void {
      toldState = null;
      toldEvents.clear();
      toldDrafts.clear();
    },
    stop(): void {
      cancel?.();
      cancel = null;
      waiting = [];
      runs.clear();
    },
  };
}

function* changedEntries<Value>(
  before: ReadonlyMap<string, Value> | undefined,
  now: ReadonlyMap<string, Value> | undefined,
): Generator<[string, Value | undefined]> {
  if (before === now) return;
  for (const key of new Set([...(before?.keys() ?? []), ...(now?.keys() ?? [])])) {
    const value = now?.get(key);
    if (before?.get(key) !== value) yield [key, value];
  }
}
