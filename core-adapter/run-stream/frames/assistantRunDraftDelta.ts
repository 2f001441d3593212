/** How far the web page is that a run is writing: its size and place, never its markup. */
import {
  AssistantWebpageDraftReferenceV1,
  WEBPAGE_DRAFT_MAX_BYTES,
} from '../../../core-contracts/assistant-run/webpageDraft.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { ifReads, type Read, record } from '../../../shared/reading/read.ts';
import { canonical, count, int, oneOf, time } from '../../../shared/reading/values.ts';
import { tolerant } from '../../fact-forms/forms.ts';

/** One kind of frame under the names that it has had. */
const ASSISTANT_RUN_DRAFT_DELTA_FRAME_TYPES = [
  RUN_FRAME_TYPES.draftDelta,
  RUN_FRAME_TYPES.webpageDraftDelta,
  RUN_FRAME_TYPES.webpageDraftProgress,
] as const;
const frameType = oneOf(ASSISTANT_RUN_DRAFT_DELTA_FRAME_TYPES);
export const isAssistantRunDraftDeltaFrameType = (type: unknown): boolean => frameType(type) !== undefined;

const id = canonical(512);
const live = {
  runId: id,
  draftId: id,
  attemptGeneration: count,
  seq: count,
  byteLength: int(0, WEBPAGE_DRAFT_MAX_BYTES),
  updatedAt: time,
  /** The newest state that Core keeps of it: with this a computer may look at the page. */
  reference: ifReads(AssistantWebpageDraftReferenceV1), // assumed
};
const frame = record({ type: frameType, ...live });
export type AssistantRunDraftDeltaFrame = Read<typeof frame>;
export const readAssistantRunDraftDeltaFrame = tolerant(frame);

const draftLive = record(live);
export type AssistantRunWebpageDraftLive = Readonly<Read<typeof draftLive>>;

/** The page's record after one more frame; the very same one after an older or a repeated frame. */
export function applyAssistantRunDraftDeltaFrame(
  previous: AssistantRunWebpageDraftLive | null | undefined,
  frame: Omit<AssistantRunDraftDeltaFrame, 'type'>,
): AssistantRunWebpageDraftLive {
  const { runId, draftId, attemptGeneration, seq, byteLength, updatedAt } = frame;
  const isSame = previous?.draftId === draftId && previous.attemptGeneration === attemptGeneration;
  const reference = frame.reference ?? (isSame ? previous.reference : undefined);
  const isLate =
    previous?.draftId === draftId &&
    (attemptGeneration < previous.attemptGeneration ||
      (attemptGeneration === previous.attemptGeneration && seq <= previous.seq));
  if (isLate) return previous;
  return { runId, draftId, attemptGeneration, seq, byteLength, updatedAt, ...(reference && { reference }) };
}
