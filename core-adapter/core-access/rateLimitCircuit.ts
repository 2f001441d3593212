import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, laterDeadline, timeLeft } from '../../shared/deadline.ts';
import { parseRetryAfterMs } from '../../shared/retryAfter.ts';

export const RATE_LIMIT_DEFAULT_RETRY_MS = 60_000;
const MIN_PAUSE_MS = 1_000;

/** After a 429, pauses what goes to the same origin and path, whatever its query. */
export class RateLimitCircuit {
  #warn: (message: string) => void;
  #clock: Clock;
  #pauses = new Map<string, Deadline>();
  #asksFor = 0;

  constructor(warn: (message: string) => void = () => {}, clock: Clock = systemClock) {
    this.#warn = warn;
    this.#clock = clock;
  }

  /** Milliseconds for which this address stays paused; 0 when a request may go. */
  blockedForMs(url: string): number {
    const { key } = placeOf(url);
    const left = timeLeft(this.#clock, this.#pauses.get(key));
    if (left === 0) this.#pauses.delete(key);
    return left;
  }

  /** For whom requests go now. Ask it before one is sent: its 429 is no matter of whoever comes after. */
  get asksFor(): number {
    return this.#asksFor;
  }

  /** Takes the answer's Retry-After header and gives the pause that now holds. A running pause is never shortened. */
  trip(url: string, retryAfter: unknown): number {
    const asked = parseRetryAfterMs(retryAfter, this.#clock.now()) ?? RATE_LIMIT_DEFAULT_RETRY_MS;
    const wasPaused = this.blockedForMs(url) > 0;
    const { key, path } = placeOf(url);
    const pause = laterDeadline(
      this.#clock,
      this.#pauses.get(key),
      deadlineIn(this.#clock, Math.max(MIN_PAUSE_MS, asked)),
    );
    this.#pauses.set(key, pause);
    const left = timeLeft(this.#clock, pause);
    if (!wasPaused) this.#warn(`HTTP 429 from ${path}; pausing requests to it for ${Math.ceil(left / 1000)}s.`);
    return left;
  }

  /** Somebody else is signed in, or nobody: the limits were another person's. */
  clear(): void {
    this.#pauses.clear();
    this.#asksFor++;
  }
}

function placeOf(url: string) {
  if (URL.canParse(url)) {
    const { origin, pathname } = new URL(url);
    return { key: origin + pathname, path: pathname };
  }
  const path = url.split(/[?#]/, 1)[0] as string;
  return { key: path, path };
}
