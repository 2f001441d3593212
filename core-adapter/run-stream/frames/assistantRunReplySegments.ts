/** The live marks that tell which part of a reply's text each call of the model wrote. */
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import {
  ASSISTANT_RUN_REPLY_SEGMENT_PURPOSES,
  ASSISTANT_RUN_REPLY_SEGMENT_STATES,
} from '../../../core-contracts/run-stream/replySegments.ts';
import { or, orNull, type Read, record } from '../../../shared/reading/read.ts';
import { canonical, count, is, oneOf } from '../../../shared/reading/values.ts';

const ASSISTANT_RUN_REPLY_SEGMENT_FRAME_TYPE = RUN_FRAME_TYPES.replySegment;

const id = canonical(512);
const frame = record({
  type: is(ASSISTANT_RUN_REPLY_SEGMENT_FRAME_TYPE),
  runId: id,
  messageId: id,
  attemptGeneration: count,
  callIndex: count,
  state: oneOf(ASSISTANT_RUN_REPLY_SEGMENT_STATES),
  purpose: orNull(oneOf(ASSISTANT_RUN_REPLY_SEGMENT_PURPOSES)),
  textStart: count,
  /** Nobody knows yet how long a segment will be that is still open. */
  textLength: or(count, 0),
  toolCalls: orNull(count),
});
export type AssistantRunReplySegmentFrame = Read<typeof frame>;
export type AssistantRunReplySegment = Readonly<Omit<AssistantRunReplySegmentFrame, 'type' | 'runId' | 'messageId'>>;
type Segments = readonly AssistantRunReplySegment[];

export function readAssistantRunReplySegmentFrame(input: unknown): AssistantRunReplySegmentFrame | null {
  const read = frame(input);
  if (!read) return null;
  // What a call wrote for is known when it has ended.
  return read.state === 'closed' ? read : { ...read, purpose: null };
}

/** The segments of the newest attempt, in the order of their calls; the very same list when nothing changed. */
export function applyAssistantRunReplySegmentFrame(
  segments: Segments,
  frame: Omit<AssistantRunReplySegmentFrame, 'type' | 'runId' | 'messageId'>,
): Segments {
  const { attemptGeneration, callIndex, state, purpose, textStart, textLength, toolCalls } = frame;
  const heldAttempt = segments.reduce((highest, held) => Math.max(highest, held.attemptGeneration), 0);
  if (attemptGeneration < heldAttempt) return segments;
  const ofAttempt = attemptGeneration > heldAttempt ? [] : segments;
  const held = ofAttempt.find(segment => segment.callIndex === callIndex);
  if (held && held.state !== 'open' && state === 'open') return segments;
  const next = { attemptGeneration, callIndex, state, purpose, textStart, textLength, toolCalls };
  const repeats =
    held?.state === state &&
    held.purpose === purpose &&
    held.textStart === textStart &&
    held.textLength === textLength &&
    held.toolCalls === toolCalls;
  if (repeats) return segments;
  return [...ofAttempt.filter(segment => segment !== held), next].sort((a, b) => a.callIndex - b.callIndex);
}
