import { type Clock, systemClock } from '../../../shared/clock.ts';

const MINUTE_MS = 60_000;

export interface FloodGuardOptions {
  perMinute: number;
  /** Called before the first line of a later minute when lines were held back. */
  note(suppressed: number): void;
  clock?: Clock;
}

/** Answers for each line whether it may be written: so many a minute, the rest is only counted. */
export function createFloodGuard({ perMinute, note, clock = systemClock }: FloodGuardOptions): () => boolean {
  let begun = Number.NEGATIVE_INFINITY;
  let written = 0;
  let suppressed = 0;
  return () => {
    const now = clock.now();
    // A clock that was set back must not silence the log until it has caught up.
    if (now - begun >= MINUTE_MS || now < begun) {
      if (suppressed > 0) note(suppressed);
      begun = now;
      written = 0;
      suppressed = 0;
    }
    if (written < perMinute) {
      written++;
      return true;
    }
    suppressed++;
    return false;
  };
}
