import { type Clock, systemClock } from './clock.ts';
import { type Deadline, deadlineIn, timeLeft } from './deadline.ts';

const STEP_MS = 60_000;
const MAX_STEP_MS = 600_000;
const MAX_RETRY_AFTER_MS = 900_000;
/** With these, Core says that the route is not there now; any other failure may pass at once. */
const CLOSING = new Set([404, 429, 501, 503]);

export interface EndpointOutcome {
  ok: boolean;
  status: number;
  retryAfterMs?: number | null;
  code?: string | null;
  error?: string | null;
}

export interface EndpointRefusal {
  status: number;
  code?: string;
  error?: string;
  /** What is left of the wait. */
  retryAfterMs: number;
}

/** Keeps from asking a route of Core again and again while Core does not offer it. */
export class UnavailableEndpointBackoff {
  #clock: Clock;
  #scope: string | null | undefined;
  #closings = 0;
  #refusal: { status: number; code?: string; error?: string } | null = null;
  #closed: Deadline | null = null;
  #retryAfter: Deadline | null = null;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  /**
   * Null when a request may go, else the last refusal. `scope` is the identity that the answers belong to: another
   * one begins anew. `fresh`, when the person has just opened what needs the route, leaves only Core's own wait.
   */
  check({ scope, fresh = false }: { scope: string | null; fresh?: boolean }): EndpointRefusal | null {
    if (scope !== this.#scope) {
      this.#open();
      this.#scope = scope;
    }
    const left = timeLeft(this.#clock, fresh ? this.#retryAfter : this.#closed);
    return this.#refusal && left > 0 ? { ...this.#refusal, retryAfterMs: left } : null;
  }

  record({ ok, status, retryAfterMs, code, error }: EndpointOutcome): void {
    if (ok) this.#open();
    if (ok || !CLOSING.has(status)) return;
    this.#closings++;
    const asked =
      typeof retryAfterMs === 'number' && retryAfterMs >= 0 ? Math.min(retryAfterMs, MAX_RETRY_AFTER_MS) : null;
    const step = Math.min(STEP_MS * 2 ** (this.#closings - 1), MAX_STEP_MS);
    const wait = status === 429 ? (asked ?? STEP_MS) : Math.max(step, asked ?? 0);
    this.#refusal = { status, ...(code ? { code } : {}), ...(error ? { error } : {}) };
    this.#closed = deadlineIn(this.#clock, wait);
    this.#retryAfter = asked === null ? null : deadlineIn(this.#clock, asked);
  }

  #open() {
    this.#closings = 0;
    this.#refusal = null;
    this.#closed = null;
    this.#retryAfter = null;
  }
}
