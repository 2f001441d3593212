import { type Clock, pause } from '../../../shared/clock.ts';

/** Lets answers wait for a change. */
export function createBell(clock: Clock) {
  let next = Promise.withResolvers<void>();
  return {
    /** Something changed: whoever waits looks again. */
    ring() {
      const rung = next;
      next = Promise.withResolvers();
      rung.resolve();
    },
    /** What `look` finds, at once or within the wait; null when the time is up or the client gone. */
    async waitFor<T>(look: () => T | null, waitMs: number, gone: AbortSignal): Promise<T | null> {
      const over = new AbortController();
      const until = AbortSignal.any([gone, over.signal]);
      let timeIsUp = waitMs <= 0;
      const time = pause(clock, waitMs, until).then(() => {
        timeIsUp = true;
      });
      try {
        for (;;) {
          const rung = next.promise;
          const found = gone.aborted ? null : look();
          if (found !== null || timeIsUp || gone.aborted) return found;
          await Promise.race([rung, time]);
        }
      } finally {
        over.abort();
      }
    },
  };
}
