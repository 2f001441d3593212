/** How questions ended, as the Runner tells it: its answer to a decision may get lost. */
import { BoundedMap } from '../../../shared/boundedMap.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { createListeners } from '../../../shared/listeners.ts';
import { type JsonRecord, own } from '../../../shared/reading/read.ts';

export type ApprovalEnd = 'approved' | 'denied';
/** `waits`: it is asked again on a new connection, so nothing was decided. */
type Word = ApprovalEnd | 'waits';

const KEPT = 256;
/** The connection comes back, and tells first what was missed. */
const RECONNECT_MS = 10_000;

/** Of an `approval.decided` row. */
export function approvalEndOf(row: JsonRecord): ApprovalEnd {
  return own(row, 'decision') === 'approved' || own(row, 'approved') === true ? 'approved' : 'denied'; // assumed
}

export function createApprovalEnds(clock: Clock = systemClock) {
  const ends = new BoundedMap<string, ApprovalEnd>(KEPT);
  const words = createListeners<[approvalId: string, word: Word]>();
  return {
    of: (approvalId: string): ApprovalEnd | null => ends.get(approvalId) ?? null,
    tell(approvalId: string, word: Word): void {
      if (word !== 'waits') ends.set(approvalId, word);
      words.tell(approvalId, word);
    },
    /** What comes of it after the connection was lost; null when nobody says it in time. */
    afterReconnect(approvalId: string): Promise<Word | null> {
      return new Promise(resolve => {
        const end = (word: Word | null) => {
          stopListening();
          stopTimer();
          resolve(word);
        };
        const stopListening = words.add((id, word) => id === approvalId && end(word));
        const stopTimer = clock.after(RECONNECT_MS, () => end(null));
      });
    },
  };
}
