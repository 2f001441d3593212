import type { IncomingHttpHeaders } from 'node:http';
import {
  ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS,
  ASSISTANT_RUN_TEXT_SEGMENT_LIMITS,
} from '../../../core-contracts/conversation-facts/textSegments.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { RUN_STREAM_COMMENT_EVERY_MS, RUN_STREAM_HEADERS } from '../../../core-contracts/run-stream/values.ts';
import { type Clock, every } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { stream } from '../server/handlers.ts';
import { callFrame, isOver, type Run, replyText } from './run.ts';
import type { Runs } from './runs.ts';

type Wish = keyof typeof RUN_STREAM_HEADERS;

/** Frames that only a client gets that has asked for them. */
const WISHED = new Map<unknown, Wish>([
  [RUN_FRAME_TYPES.textSegment, 'textStream'],
  [RUN_FRAME_TYPES.replySegment, 'replySegments'],
  [RUN_FRAME_TYPES.liveProgress, 'liveProgress'],
  [RUN_FRAME_TYPES.toolOutput, 'toolOutput'],
  [RUN_FRAME_TYPES.uiComponentOpen, 'uiStream'],
  [RUN_FRAME_TYPES.uiComponentDelta, 'uiStream'],
  [RUN_FRAME_TYPES.uiComponentDowngrading, 'uiStream'],
  [RUN_FRAME_TYPES.uiWidgetChunk, 'uiStream'],
]);

export const wishes = (headers: IncomingHttpHeaders, wish: Wish) => {
  const { name, value } = RUN_STREAM_HEADERS[wish];
  return headers[name.toLowerCase()] === value;
};

/** The events after a place, then everything as it happens, until the run is over or the client gone. */
export function runStream(of: {
  run: Run;
  afterSeq: number;
  runs: Runs;
  clock: Clock;
  headers: IncomingHttpHeaders;
  gone: AbortSignal;
}) {
  const { run, afterSeq, runs, clock, headers, gone } = of;
  const inSegments = wishes(headers, 'textStream');
  const { segments: most } = wishes(headers, 'textSegments')
    ? ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS
    : ASSISTANT_RUN_TEXT_SEGMENT_LIMITS;

  const isFor = ({ type, segmentSeq = 0 }: JsonRecord) => {
    if (type === RUN_FRAME_TYPES.delta) return !inSegments;
    const wish = WISHED.get(type);
    return (wish === undefined || wishes(headers, wish)) && (segmentSeq as number) <= most;
  };

  return stream({ 'content-type': 'text/event-stream', 'cache-control': 'no-store' }, async write => {
    const send = (frame: object) => {
      if (isFor(frame as JsonRecord)) write(`data: ${JSON.stringify(frame)}\n\n`);
    };
    write(': open\n\n');
    for (const event of run.events) if (event.seq > afterSeq) send(event);
    if (isOver(run.run)) return;

    const { runId, assistantMessageId: messageId } = run.run;
    // Plain text has no places: on each line it starts again from the beginning of the reply.
    const delta = replyText(run);
    if (delta) send({ type: RUN_FRAME_TYPES.delta, runId, messageId, delta });
    for (const call of run.calls) send(callFrame(run, call));

    const over = Promise.withResolvers<void>();
    const stopFollowing = runs.follow(runId, frame => (frame ? send(frame) : over.resolve()));
    const stopComments = every(clock, RUN_STREAM_COMMENT_EVERY_MS, () => write(': still here\n\n'));
    gone.addEventListener('abort', () => over.resolve(), { once: true });
    await over.promise;
    stopFollowing();
    stopComments();
  });
}
