/**
 * Keeps the text of a reply whole while lines to its run come and go. A stream never repeats what was written before it
 * was opened: that part is read out, and pieces that follow it wait until it is there.
 */
import { RUN_FRAME_TYPES } from '../../core-contracts/run-stream/frameTypes.ts';
import { type Clock, pause } from '../../shared/clock.ts';
import type {
  AssistantRunTextSegment,
  AssistantRunTextSegmentFrame,
} from '../conversation-facts/progress/assistantRunTextSegments.ts';
import type { LiveFrame } from './liveFrames.ts';

type Segments = readonly AssistantRunTextSegment[];

const RETRY_MS = 1_000;
const TRIES = 3;

export interface ReplyTextOptions {
  /** The run's segments as far as they are held, and whether any of the reply is. */
  held: () => { segments: Segments; begun: boolean };
  /** Null when they could not be read. */
  read: () => Promise<Segments | null>;
  take: (segments: Segments) => void;
  fold: (live: LiveFrame) => void;
  fail: (error: unknown) => void;
  clock: Clock;
  /** Aborts with the line that the pieces come from. */
  signal: AbortSignal;
}

/** Takes in the live frames of one line, in their order as far as they are text. */
export function followReplyText(options: ReplyTextOptions): (live: LiveFrame) => void {
  const { held, read, take, fold, fail, clock, signal } = options;
  let reading = false;
  let hasRead = false;
  // A piece of a new segment would hide that the one before it was cut off.
  let waiting: LiveFrame[] | null = held().begun ? [] : null;

  async function fill(afterMs = 0) {
    reading = true;
    if (afterMs > 0) await pause(clock, afterMs, signal);
    let segments: Segments | null = null;
    for (let tries = 0; !segments && tries < TRIES && !signal.aborted; tries++) {
      if (tries > 0) await pause(clock, RETRY_MS, signal);
      segments = await read();
    }
    if (signal.aborted) return;
    reading = false;
    hasRead = true;
    if (segments) take(segments);
    const pieces = waiting ?? [];
    waiting = null;
    // What cannot be read out must not keep back what is written now.
    for (const piece of pieces) (segments ? put : fold)(piece);
  }
  const start = (afterMs?: number) => void fill(afterMs).catch(fail);

  /** Whether nothing is missing between what is held and this piece. */
  function follows({ segmentSeq, offset }: AssistantRunTextSegmentFrame): boolean {
    const { segments, begun } = held();
    const segment = segments.findLast(one => one.segmentSeq === segmentSeq);
    if (segment) return offset <= (segment.text?.length ?? 0);
    return offset === 0 && (hasRead || segmentSeq === 1 || begun);
  }

  function put(live: LiveFrame) {
    if (live.type !== RUN_FRAME_TYPES.textSegment) fold(live);
    else if (waiting) waiting.push(live);
    else if (follows(live.frame)) fold(live);
    else {
      waiting = [live];
      if (!reading) start(RETRY_MS);
    }
  }

  start();
  return put;
}
