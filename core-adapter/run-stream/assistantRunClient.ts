/** Follows one run at Core, whatever happens to the line, until the run is over. */
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { RUN_STREAM_HEADERS } from '../../core-contracts/run-stream/values.ts';
import { type Cancel, type Clock, pause, systemClock } from '../../shared/clock.ts';
import { coreErrorCode, coreErrorMessage } from '../../shared/coreErrorBody.ts';
import { retryAfterMsFromCoreBody } from '../../shared/retryAfter.ts';
import { ASSISTANT_RUN_TEXT_SEGMENT_STREAM } from '../conversation-facts/assistantRunTextSegments.ts';
import type { Fetch } from '../core-access/clientContractFetch.ts';
import { coreReconnectDelayMs, readCoreUnavailable } from '../core-access/coreReconnect.ts';
import { type EventStreamEnd, readEventStream } from '../core-access/eventStream.ts';
import { readCoreJson } from '../core-access/readCoreJson.ts';
import { AssistantRunStateConflictError } from './assistantRunErrors.ts';
import { type AssistantRunAction, type RunStreamFrame, reduceAssistantRunState } from './assistantRunReducer.ts';
import { isHandedOn, type LiveFrame } from './liveFrames.ts';
import { followReplyText } from './replyText.ts';
import { classifyAssistantRunFrame } from './runFrames.ts';
import type { AssistantRunRecord, AssistantRunState } from './runState.ts';
import { type AssistantRunTextStream, assistantRunTextStreamFor, readTextSegments } from './textStream.ts';

export { sendAssistantRunCancel } from './runCancel.ts';
export { classifyAssistantRunFrame } from './runFrames.ts';
export { ASSISTANT_RUN_TEXT_STREAM_PROBE_TTL_MS, assistantRunTextStreamFor } from './textStream.ts';

/** Core refuses to let this run be followed. */
export class AssistantRunStreamError extends Error {
  override readonly name = 'AssistantRunStreamError';
  readonly status: number;
  readonly code: string | null;

  constructor(status: number, body: unknown) {
    super(coreErrorMessage(body) ?? `Assistant run stream answered ${status}.`);
    this.status = status;
    this.code = coreErrorCode(body);
  }
}

export interface FollowRunOptions {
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
  uiStream?: boolean;
  replySegments?: boolean;
  liveProgress?: boolean;
  /** Hears each step, with the frame that caused it, and frames that are only handed on. */
  onState?: (state: AssistantRunState, frame?: RunStreamFrame) => void;
  /** Hears when the line has been away for more than two seconds, and when it is back. */
  onLine?: (line: { reconnecting: boolean; code: string }) => void;
  clock?: Clock;
  fetch?: Fetch;
  random?: () => number;
}

const AWAY_TOLD_AFTER_MS = 2_000;
const TOO_MANY_REQUESTS_MS = 15_000;
const RETRIED: ReadonlySet<number> = new Set([408, 425]);

/** Nothing more comes: the run has ended, and every fact up to its end is here. */
const isOver = (run: AssistantRunRecord | undefined) => !run || (!run.pending && run.replayNeededAfterSeq === null);

/**
 * Gives the newest state once the run is over or the signal aborts. Throws when Core refuses, and for what breaks its
 * contract; the state is then the one before that frame.
 */
export async function resumeAssistantRun(options: FollowRunOptions): Promise<AssistantRunState> {
  const { conversationId, runId, baseUrl, headers, signal, getState, onState, clock = systemClock, fetch } = options;
  const { random = Math.random } = options;
  const access = { ...(headers && { headers }), ...(fetch && { fetch }), clock };
  const stop = signal ?? new AbortController().signal;

  let current = options.state;
  const newest = () => getState?.() ?? current;
  const heldRun = () => newest().runs.get(runId);

  function step(action: AssistantRunAction) {
    const frame = action.type === 'streamFrame' ? action.frame : undefined;
    const before = newest();
    current = reduceAssistantRunState(before, action);
    const isNews = current !== before || (frame?.kind === 'live' && isHandedOn(frame.live));
    if (isNews) onState?.(current, frame);
  }

  /** Reads the events after a place, with the names of those that Core left out. False when Core did not answer them. */
  async function readEvents(afterSeq: number, line: AbortSignal): Promise<boolean> {
    for (let next: number | null = afterSeq; next !== null; ) {
      const url = baseUrl + runRoutes.events.path({ runId, afterSeq: next });
      const answer = await readCoreJson(url, { ...access, signal: line });
      if (line.aborted || !answer?.ok) return false;
      step({ type: 'eventsPage', body: answer.body });
      const needed: number | null = heldRun()?.replayNeededAfterSeq ?? null;
      next = needed !== null && needed > next ? needed : null;
    }
    return true;
  }

  const away = tellAway(options, clock);
  const askedFor = new Set<number>();
  let attempt = 0;
  let lostAt: number | null = null;

  /** Follows one line to its end. */
  async function followLine(afterSeq: number, textStream: AssistantRunTextStream) {
    const line = new AbortController();
    const lineSignal = AbortSignal.any([stop, line.signal]);
    let failure: { error: unknown } | null = null;
    const fail = (error: unknown) => {
      failure ??= { error };
      line.abort();
    };
    let heard = false;
    let fold = (live: LiveFrame) => step({ type: 'streamFrame', frame: { kind: 'live', live } });

    function open() {
      away.end();
      step({ type: 'streamStart', runId, mode: textStream });
      if (textStream !== ASSISTANT_RUN_TEXT_SEGMENT_STREAM) return;
      fold = followReplyText({
        held: () => {
          const { textSegmentsByRunId, ephemeralDeltasByMessageId } = newest();
          const segments = textSegmentsByRunId?.get(runId) ?? [];
          const reply = ephemeralDeltasByMessageId.get(heldRun()?.assistantMessageId ?? '');
          return { segments, begun: segments.length > 0 || Boolean(reply) };
        },
        read: () => readTextSegments({ ...access, baseUrl, runId, signal: lineSignal }),
        take: segments => step({ type: 'textSegments', runId, segments }),
        fold,
        fail,
        clock,
        signal: lineSignal,
      });
    }

    function take(data: string) {
      heard = true;
      attempt = 0;
      lostAt = null;
      const frame = classifyAssistantRunFrame(JSON.parse(data));
      if (frame.kind === 'live') {
        if (frame.live.frame.runId === runId) fold(frame.live);
      } else if (frame.kind === 'event') {
        const { event } = frame;
        if (event.runId !== runId || event.conversationId !== conversationId) {
          throw new AssistantRunStateConflictError('Assistant event belongs to another run.');
        }
        step({ type: 'streamFrame', frame });
        const { lastContiguousSeq = event.seq } = heldRun() ?? {};
        if (lastContiguousSeq < event.seq && !askedFor.has(lastContiguousSeq)) {
          askedFor.add(lastContiguousSeq);
          // The hole stays when this fails; the run goes on all the same.
          readEvents(lastContiguousSeq, lineSignal).then(
            () => isOver(heldRun()) && line.abort(),
            () => {},
          );
        }
      }
      if (isOver(heldRun())) line.abort();
    }

    const { url, opened } = streamRequest(options, afterSeq, textStream);
    const end = await readEventStream({
      ...access,
      url,
      headers: opened,
      signal: lineSignal,
      onOpen: open,
      onMessage: take,
    });
    line.abort();
    if (failure) throw (failure as { error: unknown }).error;
    return { end, heard };
  }

  try {
    if (!heldRun()?.pending) return newest();
    while (!stop.aborted) {
      const run = heldRun();
      if (!run || isOver(run)) break;
      const textStream = options.textStream
        ? await assistantRunTextStreamFor({ ...access, baseUrl, runId, signal: stop })
        : 'text-v1';
      const { end, heard } = await followLine(run.reconnectAfterSeq, textStream);
      if (stop.aborted || isOver(heldRun())) break;

      // Core closes the stream of a run that is over, also when it left the last event out.
      const isClosed = end.end === 'dropped' && end.why === 'closed';
      if (isClosed && ((!heard && attempt > 0) || !heldRun()?.pending)) {
        const { reconnectAfterSeq } = heldRun()!;
        if ((await readEvents(reconnectAfterSeq, stop)) && !heldRun()?.pending) break;
      }
      lostAt ??= clock.now();
      const outageMs = clock.now() - lostAt;
      const { code, waitMs } = afterEnd(end, () => ++attempt, { outageMs, random: random() });
      away.begin(code);
      await pause(clock, waitMs, stop);
    }
    return newest();
  } finally {
    away.end();
  }
}

function streamRequest(options: FollowRunOptions, afterSeq: number, textStream: AssistantRunTextStream) {
  const { baseUrl, runId, headers } = options;
  const wishes = [
    textStream === ASSISTANT_RUN_TEXT_SEGMENT_STREAM && RUN_STREAM_HEADERS.textStream,
    options.replySegments && RUN_STREAM_HEADERS.replySegments,
    options.liveProgress && RUN_STREAM_HEADERS.liveProgress,
    options.uiStream && RUN_STREAM_HEADERS.uiStream,
  ].filter(wish => wish !== false && wish !== undefined);
  return {
    url: baseUrl + runRoutes.stream.path({ runId, afterSeq }),
    opened: { ...headers, ...Object.fromEntries(wishes.map(({ name, value }) => [name, value])) },
  };
}

/** How long to wait after a line has ended. Throws when Core will not answer otherwise. */
function afterEnd(
  end: EventStreamEnd,
  nextAttempt: () => number,
  outage: { outageMs: number; random: number },
): { code: string; waitMs: number } {
  if (end.end !== 'refused') {
    return { code: 'core_unreachable', waitMs: coreReconnectDelayMs(nextAttempt(), outage) };
  }
  const { status, body, retryAfter } = end;
  const code = coreErrorCode(body) ?? `http_${status}`;
  if (status === 429) {
    return { code, waitMs: end.retryAfterMs ?? retryAfterMsFromCoreBody(body) ?? TOO_MANY_REQUESTS_MS };
  }
  if (status < 500 && !RETRIED.has(status)) throw new AssistantRunStreamError(status, body);
  const { retryAfterMs = null } = readCoreUnavailable(status, body, retryAfter) ?? {};
  return { code, waitMs: coreReconnectDelayMs(nextAttempt(), { ...outage, retryAfterMs }) };
}

/** Tells of a line that stays away; a short gap is nobody's business. */
function tellAway({ onLine }: FollowRunOptions, clock: Clock) {
  let cancel: Cancel | null = null;
  let told: string | null = null;
  return {
    begin(code: string) {
      cancel ??= clock.after(AWAY_TOLD_AFTER_MS, () => {
        told = code;
        onLine?.({ reconnecting: true, code });
      });
    },
    end() {
      cancel?.();
      cancel = null;
      if (told !== null) onLine?.({ reconnecting: false, code: told });
      told = null;
    },
  };
}
