import { type Clock, pause } from '../../../shared/clock.ts';
import type { StepHold } from './controlExtension.ts';

/**
 * Waits for work that somebody else does, and asks meanwhile whether the step still holds. Once it does not, it fails at
 * once, and `stop` ends the work where it goes on.
 */
export async function heldWork<T>(
  work: Promise<T>,
  { checkpoint }: Pick<StepHold, 'checkpoint'>,
  of: { clock: Clock; everyMs: number; stop?(): void },
): Promise<T> {
  const done = new AbortController();
  const end = () => done.abort();
  work.then(end, end);
  async function watch(): Promise<T> {
    while (!done.signal.aborted) {
      await pause(of.clock, of.everyMs, done.signal);
      if (done.signal.aborted) break;
      try {
        checkpoint();
      } catch (error) {
        of.stop?.();
        throw error;
      }
    }
    return work;
  }
  return Promise.race([work, watch()]);
}
