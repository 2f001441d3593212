import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';

/** A page may be busy for a while; the platform reports one that hangs after some seconds of silence already. */
const HANG_PATIENCE_MS = 10_000;

export interface PageRecoveryOptions {
  reload(): void;
  /** Ends the process of a page that hangs; `gone` is then called for it. */
  endPage(): void;
  /** Offers a new start of the application, or its end. */
  ask(): Promise<'restart' | 'quit'>;
  restart(): void;
  quit(): void;
  log: Pick<Log, 'warn' | 'error'>;
  clock?: Clock;
}

/** Loads a lost page anew once. The second time the person decides, so that the window is never dead without a word. */
export function createPageRecovery(options: PageRecoveryOptions) {
  const { reload, endPage, ask, restart, quit, log, clock = systemClock } = options;
  let losses = 0;
  let cancelPatience: Cancel = () => {};

  return {
    gone(reason: string) {
      cancelPatience();
      losses++;
      log.warn(`The window's page was lost (${reason}).`);
      if (losses === 1) reload();
      if (losses !== 2) return;
      ask().then(
        answer => (answer === 'restart' ? restart() : quit()),
        error => {
          log.error('The question about the lost page could not be shown; quitting.', error);
          quit();
        },
      );
    },
    hangs() {
      cancelPatience();
      cancelPatience = clock.after(HANG_PATIENCE_MS, endPage);
    },
    answers: () => cancelPatience(),
  };
}
