import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, laterDeadline, timeLeft } from '../../shared/deadline.ts';

export const CORE_COOLDOWN_DEFAULT_MS = 15_000;
export const CORE_COOLDOWN_MAX_MS = 900_000;
const MIN_MS = 1_000;

export interface CoreUserCooldown {
  /** Takes the Retry-After of a 429 in milliseconds, null without one, and gives the pause made of it. */
  trip(retryAfterMs: number | null | undefined): number;
  /** Milliseconds still to wait; 0 when a background reader may send. */
  remainingMs(): number;
  clear(): void;
}

export function createCoreUserCooldown(clock: Clock = systemClock): CoreUserCooldown {
  let until: Deadline | null = null;
  return {
    trip(retryAfterMs) {
      const asked = typeof retryAfterMs === 'number' && Number.isFinite(retryAfterMs) && retryAfterMs >= 0;
      const pause = asked ? Math.min(Math.max(retryAfterMs, MIN_MS), CORE_COOLDOWN_MAX_MS) : CORE_COOLDOWN_DEFAULT_MS;
      until = laterDeadline(clock, until, deadlineIn(clock, pause));
      return pause;
    },
    remainingMs: () => timeLeft(clock, until),
    clear() {
      until = null;
    },
  };
}

/**
 * Core limits the requests of a user across all routes, so every background reader waits out one reader's 429. What a
 * person does never asks here.
 */
export const coreUserCooldown = createCoreUserCooldown();
