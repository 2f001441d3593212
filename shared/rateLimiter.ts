const MINUTE_MS = 60_000;

/** Admits so many events in any minute. Refused ones don't count. */
export class RateLimiter {
  readonly #perMinute: number;
  readonly #now: () => number;
  #admitted: number[] = [];

  /** `now` must never go back, as the time of day does when somebody sets the clock. */
  constructor(perMinute: number, now: () => number = () => performance.now()) {
    this.#perMinute = perMinute;
    this.#now = now;
  }

  /** Whether one more fits; it is counted then. */
  take(): boolean {
    const now = this.#now();
    this.#admitted = this.#admitted.filter(at => at > now - MINUTE_MS);
    if (this.#admitted.length >= this.#perMinute) return false;
    this.#admitted.push(now);
    return true;
  }
}
