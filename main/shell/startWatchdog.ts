import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';

const START_WATCHDOG_MS = 45_000;

export interface StartWatchdogOptions {
  /** Loads the pages again, in the same window. */
  reload(): void;
  quit(): void;
  log: Pick<Log, 'warn' | 'error'>;
  clock?: Clock;
}

/**
 * Gives the window time to come up, tries once more, then quits. The answer ends the watch: it is to be called when the
 * window stands, or shows why it does not.
 */
export function watchStart({ reload, quit, log, clock = systemClock }: StartWatchdogOptions): Cancel {
  let cancel = clock.after(START_WATCHDOG_MS, () => {
    log.warn('The window did not come up in time; loading it again.');
    cancel = clock.after(START_WATCHDOG_MS, () => {
      log.error('The window did not come up; quitting.');
      quit();
    });
    reload();
  });
  return () => cancel();
}
