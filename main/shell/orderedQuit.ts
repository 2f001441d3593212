import { type Clock, pause, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';

export interface QuitStep {
  name: string;
  run(): unknown;
  /** How long the next step waits for a promise of this one. */
  maxMs?: number;
}

export interface OrderedQuitOptions {
  watchdog: { begin(): void };
  steps: readonly QuitStep[];
  /** Ends the process. */
  exit(): void;
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

const STEP_MAX_MS = 1000;

/** Runs the steps of the quit once, in their order. One that fails or hangs does not keep the others from running. */
export function createOrderedQuit({ watchdog, steps, exit, log, clock = systemClock }: OrderedQuitOptions) {
  let isQuitting = false;

  async function run({ name, run, maxMs = STEP_MAX_MS }: QuitStep) {
    const done = new AbortController();
    try {
      const work = run();
      if (!(work instanceof Promise)) return;
      const isLate = pause(clock, maxMs, done.signal).then(() => !done.signal.aborted);
      if (await Promise.race([work.then(() => false), isLate])) log.warn(`Quit: ${name} did not end in time.`);
    } catch (error) {
      log.warn(`Quit: ${name} failed.`, error);
    } finally {
      done.abort();
    }
  }

  return {
    isQuitting: () => isQuitting,
    /** Further requests change nothing. */
    async begin() {
      if (isQuitting) return;
      isQuitting = true;
      watchdog.begin();
      for (const step of steps) await run(step);
      exit();
    },
  };
}
