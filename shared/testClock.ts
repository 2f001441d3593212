import type { Cancel, Clock } from './clock.ts';
import { until } from './testing/until.ts';

/** A clock that stands still until a test moves it. */
export class TestClock implements Clock {
  #now: number;
  #order = 0;
  #waits = new Set<{ at: number; order: number; work: () => void }>();

  constructor(now = Date.parse('2026-01-01T00:00:00.000Z')) {
    this.#now = now;
  }

  now() {
    return this.#now;
  }

  after(ms: number, work: () => void): Cancel {
    const wait = { at: this.#now + Math.max(0, ms), order: this.#order++, work };
    this.#waits.add(wait);
    return () => this.#waits.delete(wait);
  }

  /** How many waits are open, and how long until the next one. */
  get waiting() {
    return this.#waits.size;
  }
  get nextIn(): number | null {
    const next = this.#next(Number.POSITIVE_INFINITY);
    return next ? next.at - this.#now : null;
  }

  /** Moves the time on and runs what falls due, in order; what that starts runs too when it is due by then. */
  async advance(ms: number) {
    const end = this.#now + ms;
    await settle();
    for (let wait = this.#next(end); wait; wait = this.#next(end)) {
      this.#waits.delete(wait);
      this.#now = Math.max(this.#now, wait.at);
      wait.work();
      await settle();
    }
    this.#now = end;
  }

  /** Moves the time on until this is over. Slowly: what it asks of others takes real time, and may have a limit here. */
  async runUntil<Result>(work: Promise<Result>, stepMs = 250): Promise<Result> {
    let isOver = false;
    const end = () => void (isOver = true);
    work.then(end, end);
    await until(
      'It is over',
      () => isOver,
      async () => {
        await this.advance(stepMs);
        await new Promise(go => setTimeout(go, 5));
      },
    );
    return work;
  }

  /** Sets the time without running anything, as a person who sets the clock does. */
  set(now: number) {
    this.#now = now;
  }

  #next(until: number) {
    let first: { at: number; order: number; work: () => void } | undefined;
    for (const wait of this.#waits) {
      if (wait.at > until) continue;
      if (!first || wait.at < first.at || (wait.at === first.at && wait.order < first.order)) first = wait;
    }
    return first;
  }
}

/** Lets promises that are already decided go on. */
export async function settle() {
  for (let turn = 0; turn < 10; turn++) await Promise.resolve();
  await new Promise<void>(resolve => setImmediate(resolve));
}
