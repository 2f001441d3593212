import type { Clock } from './clock.ts';

/** Until when something waits. A clock set back must not make the wait longer than it was meant to be. */
export interface Deadline {
  readonly at: number;
  readonly wait: number;
}

export const deadlineIn = (clock: Clock, ms: number): Deadline => ({ at: clock.now() + ms, wait: ms });

/** Milliseconds still to wait; 0 when the moment has passed or there is none. */
export function timeLeft(clock: Clock, deadline: Deadline | null | undefined): number {
  if (!deadline) return 0;
  const left = deadline.at - clock.now();
  return left > 0 && left <= deadline.wait ? left : 0;
}

/** The one that ends later. */
export const laterDeadline = (clock: Clock, a: Deadline | null | undefined, b: Deadline): Deadline =>
  a && timeLeft(clock, a) > timeLeft(clock, b) ? a : b;
