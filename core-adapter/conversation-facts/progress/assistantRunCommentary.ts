/** What the assistant says beside its reply: as Core committed it, and while it is being written. */
import {
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  ASSISTANT_RUN_COMMENTARY_EVIDENCE_KINDS,
  ASSISTANT_RUN_COMMENTARY_LIMITS,
  ASSISTANT_RUN_COMMENTARY_PURPOSES,
  assistantRunCommentaryTextChars,
  COMMENTARY_SEGMENT_ID,
} from '../../../core-contracts/conversation-facts/commentary.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { ifReads, isRecord, or, orNull, type Read, record, self, where } from '../../../shared/reading/read.ts';
import { canonical, count, cut, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { envelopeOf, items, stepId, stepKey, tolerant } from '../../fact-forms/forms.ts';
import { textFrom } from '../../fact-forms/growingText.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { withPayload } from '../../fact-forms/observation.ts';

export {
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  ASSISTANT_RUN_COMMENTARY_EVIDENCE_KINDS,
  ASSISTANT_RUN_COMMENTARY_LIMITS,
  ASSISTANT_RUN_COMMENTARY_PURPOSES,
  assistantRunCommentaryTextChars,
};
export const ASSISTANT_RUN_COMMENTARY_DELTA_FRAME_TYPE = RUN_FRAME_TYPES.commentaryDelta;

const limits = ASSISTANT_RUN_COMMENTARY_LIMITS;
const segmentId = like(COMMENTARY_SEGMENT_ID);
const purpose = oneOf(ASSISTANT_RUN_COMMENTARY_PURPOSES);
const anyText = text(Number.POSITIVE_INFINITY, 0);

const evidence = items(
  record({
    kind: oneOf(ASSISTANT_RUN_COMMENTARY_EVIDENCE_KINDS),
    ref: where(canonical(limits.refChars), ref => !/[\u0000-\u001f]/.test(ref)),
  }),
  { keep: limits.evidenceRefs },
);
export const readEvidenceRefs = (value: unknown): Read<typeof evidence> => evidence(value) ?? [];

const stored = record({
  segmentId,
  purpose: or(purpose, 'finding'),
  // How long it may be is said of Core's own purpose, also of one that is new here.
  text: self(payload => canonical(assistantRunCommentaryTextChars(payload.purpose))(payload.text)),
  afterSeq: count,
  stepId: orNull(stepId),
  stepKey: orNull(stepKey),
  attempt: orNull(int(1, limits.attempt)),
  evidenceRefs: evidence,
  committed: self(payload => (Object.hasOwn(payload, 'committed') ? is(true)(payload.committed) : true)),
});
export type AssistantRunCommentary = Read<typeof stored>;
export const readCommentaryPayloadAsStored = tolerant(stored);

/** The committed commentary as a run keeps it, rebuilt from the keys that are known. */
export function parseAssistantRunCommentaryEvent(input: unknown): AssistantRunEvent | null {
  const event = envelopeOf(input, ASSISTANT_RUN_COMMENTARY_EVENT_TYPE);
  const read = event && stored(event.payload);
  if (!event || !read) return null;
  return withPayload(event, Object.fromEntries(Object.entries(read).filter(([, value]) => value !== null)));
}

/** The segment that this durable event commits; null for any other event. */
export const committedSegmentId = (event: unknown): string | null =>
  isRecord(event) &&
  event.type === ASSISTANT_RUN_COMMENTARY_EVENT_TYPE &&
  isRecord(event.payload) &&
  typeof event.payload.segmentId === 'string'
    ? event.payload.segmentId
    : null;

const deltaFrame = record({
  type: is(ASSISTANT_RUN_COMMENTARY_DELTA_FRAME_TYPE),
  runId: text(512),
  segmentId,
  textOffset: count,
  text: text(limits.textChars, 0),
  afterSeq: count,
  purpose: ifReads(purpose),
  stepId: ifReads(stepId),
});
export type AssistantRunCommentaryDeltaFrame = Read<typeof deltaFrame>;
export const readAssistantRunCommentaryDeltaFrame = tolerant(deltaFrame);

const draft = where(
  record({ segmentId, purpose: orNull(purpose), stepId: orNull(stepId), afterSeq: count, text: anyText }),
  it => it.text.length <= assistantRunCommentaryTextChars(it.purpose),
);
/** A commentary that is still being written. */
export type AssistantRunCommentaryDraft = Readonly<Read<typeof draft>>;
export const readDraft = tolerant(draft);

/** The draft after one more piece of it; the very same one when nothing changed. */
export function applyAssistantRunCommentaryDelta(
  previous: AssistantRunCommentaryDraft | null | undefined,
  frame: AssistantRunCommentaryDeltaFrame,
): AssistantRunCommentaryDraft {
  const { segmentId } = frame;
  const held = previous?.segmentId === segmentId ? previous : null;
  const purpose = frame.purpose ?? held?.purpose ?? null;
  const stepId = frame.stepId ?? held?.stepId ?? null;
  const whole = textFrom(held?.text ?? '', frame.textOffset, frame.text);
  const text = cut(whole, assistantRunCommentaryTextChars(purpose));
  if (held && held.purpose === purpose && held.stepId === stepId && held.text === text) return held;
  return { segmentId, purpose, stepId, afterSeq: held?.afterSeq ?? frame.afterSeq, text };
}
