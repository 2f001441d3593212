import { Worker } from 'node:worker_threads';
import { type Clock, systemClock } from '../../shared/clock.ts';

export const QUIT_WATCHDOG_DEADLINE_MS = 6000;
/** For the case that the main thread itself hangs, so that its own deadline never comes. */
const KILL_AFTER_MS = 500;

export interface QuitWatchdogOptions {
  destroyWindows(): void;
  /** Ends the process at once. */
  exit(): void;
  clock?: Clock;
  deadlineMs?: number;
  killLater?: (ms: number) => void;
}

/** Once begun, the process ends within the deadline, whatever hangs. */
export function createQuitWatchdog(options: QuitWatchdogOptions) {
  const { destroyWindows, exit, clock = systemClock, deadlineMs = QUIT_WATCHDOG_DEADLINE_MS } = options;
  const { killLater = killThisProcessLater } = options;
  let isBegun = false;
  return {
    begin() {
      if (isBegun) return;
      isBegun = true;
      clock.after(deadlineMs, () => {
        try {
          destroyWindows();
        } catch {
          // A window half gone must not stop the exit.
        }
        exit();
      });
      killLater(deadlineMs + KILL_AFTER_MS);
    },
  };
}

/** A thread of its own, which no work of the main thread can hold up. It ends with the process. */
function killThisProcessLater(ms: number) {
  const kill = `setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${ms})`;
  try {
    const guard = new Worker(kill, { eval: true });
    guard.on('error', () => {});
    guard.unref();
  } catch {
    // Without memory for a thread, the deadline on the main thread still stands.
  }
}
