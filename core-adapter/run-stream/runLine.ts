/** Follows one line to a run's stream, from the run's cursor until the line ends or the run is over. */
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { RUN_STREAM_COMMENT_EVERY_MS, RUN_STREAM_HEADERS } from '../../core-contracts/run-stream/values.ts';
import type { Clock } from '../../shared/clock.ts';
import { ASSISTANT_RUN_TEXT_SEGMENT_STREAM } from '../conversation-facts/progress/assistantRunTextSegments.ts';
import type { Fetch } from '../core-access/clientContractFetch.ts';
import { type EventStreamEnd, readEventStream } from '../core-access/eventStream.ts';
import { AssistantRunStateConflictError, isAssistantRunContractFailure } from '../fact-forms/assistantRunErrors.ts';
import type { AssistantRunEvent } from '../fact-forms/observation.ts';
import type { AssistantRunAction } from './assistantRunReducer.ts';
import type { LiveFrame } from './liveFrames.ts';
import { followReplyText } from './replyText.ts';
import { classifyAssistantRunFrame } from './runFrames.ts';
import type { AssistantRunRecord, AssistantRunState } from './state/runState.ts';
import { type AssistantRunTextStream, readTextSegments } from './textStream.ts';

/** After a change of the network nobody says that the line is dead. One comment may be late. */
const PATIENCE = { openMs: 10_000, silenceMs: 2 * RUN_STREAM_COMMENT_EVERY_MS + 5_000 };

/** What Core is asked to bring beyond events and plain text. */
export interface StreamWishes {
  uiStream?: boolean;
  replySegments?: boolean;
  liveProgress?: boolean;
}

/** A run that is followed, whatever line brings it. */
export interface FollowedRun {
  conversationId: string;
  runId: string;
  baseUrl: string;
  wishes: StreamWishes;
  access: { headers?: Record<string, string>; fetch?: Fetch; clock: Clock };
  state: () => AssistantRunState;
  held: () => AssistantRunRecord | undefined;
  step: (action: AssistantRunAction) => void;
  /** Nothing more comes. */
  isOver: () => boolean;
  /** Reads the events after a place, with the names of those that Core left out. */
  readEvents: (afterSeq: number, signal: AbortSignal) => Promise<boolean>;
  /** Places that have been asked for. */
  askedFor: Set<number>;
  onOpen: () => void;
  onMessage: () => void;
}

function headersOf({ access, wishes }: FollowedRun, textStream: AssistantRunTextStream): Record<string, string> {
  const inSegments = textStream === ASSISTANT_RUN_TEXT_SEGMENT_STREAM;
  // A long run has more segments than Core brings unasked, and its answer is the last one.
  const asked = { ...wishes, textStream: inSegments, textSegments: inSegments };
  const names = ['textStream', 'textSegments', 'replySegments', 'liveProgress', 'uiStream'] as const;
  const wished = names.filter(name => asked[name]).map(name => RUN_STREAM_HEADERS[name]);
  return { ...access.headers, ...Object.fromEntries(wished.map(({ name, value }) => [name, value])) };
}

export async function followRunLine(
  run: FollowedRun,
  textStream: AssistantRunTextStream,
  signal: AbortSignal,
): Promise<{ end: EventStreamEnd; heard: boolean }> {
  const { conversationId, runId, baseUrl, access, held, step } = run;
  const line = new AbortController();
  const lineSignal = AbortSignal.any([signal, line.signal]);
  let failure: unknown;
  const fail = (error: unknown) => {
    failure ??= error;
    line.abort();
  };
  let heard = false;
  let takeFrame = (live: LiveFrame) => step({ type: 'streamFrame', frame: { kind: 'live', live } });

  const heldText = () => {
    const { textSegmentsByRunId, ephemeralDeltasByMessageId } = run.state();
    const segments = textSegmentsByRunId?.get(runId) ?? [];
    const reply = ephemeralDeltasByMessageId.get(held()?.assistantMessageId ?? '');
    return { segments, begun: segments.length > 0 || Boolean(reply) };
  };

  function takeEvent(event: AssistantRunEvent) {
    if (event.runId !== runId || event.conversationId !== conversationId) {
      throw new AssistantRunStateConflictError('Assistant event belongs to another run.');
    }
    step({ type: 'streamFrame', frame: { kind: 'event', event } });
    const { lastContiguousSeq = event.seq } = held() ?? {};
    if (lastContiguousSeq >= event.seq || run.askedFor.has(lastContiguousSeq)) return;
    run.askedFor.add(lastContiguousSeq);
    // The hole stays when this fails, and the run goes on all the same.
    run.readEvents(lastContiguousSeq, lineSignal).then(
      () => run.isOver() && line.abort(),
      error => isAssistantRunContractFailure(error) || fail(error),
    );
  }

  const afterSeq = held()?.reconnectAfterSeq ?? 0;
  const end = await readEventStream({
    ...access,
    url: baseUrl + runRoutes.stream.path({ runId, afterSeq }),
    headers: headersOf(run, textStream),
    signal: lineSignal,
    patience: PATIENCE,
    onOpen() {
      run.onOpen();
      step({ type: 'streamStart', runId, mode: textStream });
      if (textStream !== ASSISTANT_RUN_TEXT_SEGMENT_STREAM) return;
      takeFrame = followReplyText({
        held: heldText,
        read: () => readTextSegments({ ...access, baseUrl, runId, signal: lineSignal }),
        take: segments => step({ type: 'textSegments', runId, segments }),
        fold: takeFrame,
        fail,
        clock: access.clock,
        signal: lineSignal,
      });
    },
    onMessage(data) {
      heard = true;
      run.onMessage();
      const frame = classifyAssistantRunFrame(JSON.parse(data));
      if (frame.kind === 'event') takeEvent(frame.event);
      else if (frame.kind === 'live' && frame.live.frame.runId === runId) takeFrame(frame.live);
      if (run.isOver()) line.abort();
    },
  }).finally(() => line.abort());
  if (failure !== undefined) throw failure;
  return { end, heard };
}
