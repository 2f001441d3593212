import type { AssistantRunRecord } from './runState.ts';

/**
 * The run with its cursor at `contiguous` or as far above it as its held events go on without a gap; the very same run
 * when that moves nothing.
 */
export function runWithCursor(run: AssistantRunRecord, contiguous = run.lastContiguousSeq): AssistantRunRecord {
  const { events, lastSnapshotSeq } = run;
  let first = events.length;
  while (first > 0 && events.at(first - 1)!.seq > contiguous) first--;
  let cursor = contiguous;
  for (let at = first; events.at(at)?.seq === cursor + 1; at++) cursor++;
  const highest = Math.max(lastSnapshotSeq, events.at(-1)?.seq ?? 0);
  const replayNeededAfterSeq = highest > cursor ? cursor : null;
  if (
    run.lastContiguousSeq === cursor &&
    run.reconnectAfterSeq === cursor &&
    run.replayNeededAfterSeq === replayNeededAfterSeq
  ) {
    return run;
  }
  return { ...run, lastContiguousSeq: cursor, reconnectAfterSeq: cursor, replayNeededAfterSeq };
}
