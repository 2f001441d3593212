/** Follows one run at Core, whatever happens to the line, until the run is over. */
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { type Cancel, pause, systemClock } from '../../shared/clock.ts';
import type { ASSISTANT_RUN_TEXT_SEGMENT_STREAM } from '../conversation-facts/progress/assistantRunTextSegments.ts';
import type { Fetch } from '../core-access/clientContractFetch.ts';
import { readCoreJson } from '../core-access/readCoreJson.ts';
import { type AssistantRunAction, type RunStreamFrame, reduceAssistantRunState } from './assistantRunReducer.ts';
import { isHandedOn } from './liveFrames.ts';
import { type FollowedRun, followRunLine, type StreamWishes } from './runLine.ts';
import type { AssistantRunState } from './state/runState.ts';
import { AssistantRunStreamError, type StreamOutageOptions, watchOutages } from './streamOutage.ts';
import { assistantRunTextStreamFor } from './textStream.ts';

export { sendAssistantRunCancel } from './runCancel.ts';
export { classifyAssistantRunFrame } from './runFrames.ts';
export { ASSISTANT_RUN_TEXT_STREAM_PROBE_TTL_MS, assistantRunTextStreamFor } from './textStream.ts';
export { AssistantRunStreamError };

export interface FollowRunOptions extends StreamWishes, StreamOutageOptions {
  conversationId: string;
  runId: string;
  state: AssistantRunState;
  /** The newest state, where others fold into it too. It is asked right before each step. */
  getState?: () => AssistantRunState | null | undefined;
  baseUrl: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** Asks for the text in segments; a Core without them brings it as plain text. */
  textStream?: typeof ASSISTANT_RUN_TEXT_SEGMENT_STREAM;
  /** Hears each step, with the frame that caused it, and frames that change nothing and are only handed on. */
  onState?: (state: AssistantRunState, frame?: RunStreamFrame) => void;
  /** Calls back when a line may be dead without a sign of it, as after sleep. It is then opened anew. */
  onWake?: (listener: () => void) => Cancel;
  fetch?: Fetch;
}

function followedRun(options: FollowRunOptions, outages: ReturnType<typeof watchOutages>): FollowedRun {
  const { conversationId, runId, baseUrl, headers, fetch, getState, onState, clock = systemClock } = options;
  const { uiStream = false, replySegments = false, liveProgress = false } = options;
  const access = { ...(headers && { headers }), ...(fetch && { fetch }), clock };
  let current = options.state;
  const state = () => getState?.() ?? current;
  const held = () => state().runs.get(runId);

  function step(action: AssistantRunAction) {
    const frame = action.type === 'streamFrame' ? action.frame : undefined;
    const before = state();
    current = reduceAssistantRunState(before, action);
    const isNews = current !== before || (frame?.kind === 'live' && isHandedOn(frame.live));
    if (isNews) onState?.(current, frame);
  }

  /** Who listens hears of each event once, also of those that no stream brought. */
  function takePage(body: unknown) {
    const before = state();
    const known = new Set(held()?.events);
    current = reduceAssistantRunState(before, { type: 'eventsPage', body });
    if (current === before) return;
    // Who hands in `getState` has not taken this step yet.
    const fresh = [...(current.runs.get(runId)?.events ?? [])].filter(event => !known.has(event));
    if (fresh.length === 0) onState?.(current);
    for (const event of fresh) onState?.(current, { kind: 'event', event });
  }

  async function readEvents(afterSeq: number, signal: AbortSignal): Promise<boolean> {
    for (let next: number | null = afterSeq; next !== null; ) {
      const url = baseUrl + runRoutes.events.path({ runId, afterSeq: next });
      const answer = await readCoreJson(url, { ...access, signal });
      if (signal.aborted || !answer?.ok) return false;
      takePage(answer.body);
      const needed: number | null = held()?.replayNeededAfterSeq ?? null;
      next = needed !== null && needed > next ? needed : null;
    }
    return true;
  }

  return {
    conversationId,
    runId,
    baseUrl,
    access,
    state,
    held,
    step,
    readEvents,
    wishes: { uiStream, replySegments, liveProgress },
    /** It can be known to have ended before its last events are here. */
    isOver() {
      const run = held();
      return !run || (!run.pending && run.replayNeededAfterSeq === null);
    },
    askedFor: new Set(),
    onOpen: outages.over,
    onMessage: outages.heard,
  };
}

/**
 * Gives the newest state once the run is over or the signal aborts. Throws when Core refuses, and for what breaks its
 * contract; the state is then the one before that frame.
 */
export async function resumeAssistantRun(options: FollowRunOptions): Promise<AssistantRunState> {
  const { signal = new AbortController().signal } = options;
  const outages = watchOutages(options);
  const run = followedRun(options, outages);
  const { runId, baseUrl, access, held } = run;
  if (!held()?.pending) return run.state();
  try {
    while (!run.isOver()) {
      const textStream = options.textStream
        ? await assistantRunTextStreamFor({ ...access, baseUrl, runId, signal })
        : 'text-v1';
      const line = new AbortController();
      const stopListening = options.onWake?.(() => line.abort());
      const { end, heard } = await followRunLine(run, textStream, AbortSignal.any([signal, line.signal])).finally(
        stopListening,
      );
      if (signal.aborted || run.isOver()) break;
      const why = end.end === 'dropped' ? end.why : null;
      // Core closes the stream of a run that is over, also when it left out the event that says so.
      const isOver = why === 'closed' && !held()!.pending;
      // Something on the way may hold back what comes as a stream, and let a page of events pass.
      const isHeldBack = why !== null && !heard && (why === 'silent' || outages.attempts() > 0);
      // It would be too long each time. A page of events may hold more.
      const isTooLong = why === 'message_too_long';
      let isRead = false;
      if (isOver || isHeldBack || isTooLong) {
        const { events, reconnectAfterSeq } = held()!;
        isRead = await run.readEvents(reconnectAfterSeq, signal);
        // What is still missing then is nowhere to be had.
        if (isRead && !held()?.pending && held()?.events === events) break;
        if (isTooLong && !signal.aborted && held()?.events === events) throw new AssistantRunStreamError(413, null);
      }
      await pause(access.clock, outages.lost(end, isRead), signal);
      if (signal.aborted) break;
    }
    return run.state();
  } finally {
    outages.over();
  }
}
