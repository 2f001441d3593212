/** What the text of a run gained between two moments, so that the window never gets the whole text again. */
import type {
  AssistantRunTextSegment,
  AssistantRunTextSegmentsUpdate,
} from '../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';

type Segments = readonly AssistantRunTextSegment[];

/** The run's text in segments. Plain text, from a Core that has none, counts as one of the answer. */
function segmentsOf(state: AssistantRunState | null, runId: string): Segments {
  const segments = state?.textSegmentsByRunId?.get(runId);
  if (segments?.length) return segments;
  const run = state?.runs.get(runId);
  const text = run && state?.ephemeralDeltasByMessageId.get(run.assistantMessageId);
  if (!text) return [];
  const startedAt = run.createdAt ?? new Date(0).toISOString();
  return [{ segmentSeq: 1, kind: 'answer', afterSeq: 0, startedAt, endedAt: null, text, contentBytes: null }];
}

/** A segment that only grew has the `offset` from which its text goes on; any other is whole. */
export function assistantRunTextGains(
  before: AssistantRunState | null,
  now: AssistantRunState,
  runId: string,
): AssistantRunTextSegmentsUpdate['segments'] {
  const isSame =
    before?.textSegmentsByRunId === now.textSegmentsByRunId &&
    before?.ephemeralDeltasByMessageId === now.ephemeralDeltasByMessageId;
  if (isSame) return [];
  const told = new Map(segmentsOf(before, runId).map(segment => [segment.segmentSeq, segment]));
  const gains = [];
  for (const segment of segmentsOf(now, runId)) {
    const known = told.get(segment.segmentSeq);
    if (known === segment) continue;
    const { text, kind, endedAt } = segment;
    const offset = known?.text?.length ?? 0;
    const grew = known?.kind === kind && text !== null && text.startsWith(known.text ?? '');
    if (!grew) gains.push(segment);
    else if (text.length > offset || endedAt !== known.endedAt)
      gains.push({ ...segment, text: text.slice(offset), offset });
  }
  return gains;
}
