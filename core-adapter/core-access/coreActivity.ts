import { type Clock, systemClock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';

export const CORE_ACTIVITY_WINDOW_MS = 90_000;

export interface CoreActivity {
  note(): void;
  /** Whether the last pulse lies less than `windowMs` back. */
  active(windowMs?: number): boolean;
  /** Gives back what ends the subscription. */
  subscribe(listener: () => void): () => void;
}

export function createCoreActivity(clock: Clock = systemClock): CoreActivity {
  // A chat send must not fail because a listener did.
  const listeners = createListeners();
  let last: number | null = null;
  return {
    note() {
      last = clock.now();
      listeners.tell();
    },
    // A clock set far back makes the pulse an old one, not one that lasts until the clock catches up.
    active: (windowMs = CORE_ACTIVITY_WINDOW_MS) => last !== null && Math.abs(clock.now() - last) < windowMs,
    subscribe: listeners.add,
  };
}

/** The pulse of a person at work, a send or a stop: it wakes the readers that slow down while nothing happens. */
export const coreActivity = createCoreActivity();
