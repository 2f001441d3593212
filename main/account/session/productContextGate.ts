/** When the product context may be read again without anybody having asked for it. */
export const PRODUCT_CONTEXT_MIN_INTERVAL_MS = 30_000;
export const PRODUCT_CONTEXT_MAX_BACKOFF_MS = 600_000;
const RETRY_AFTER_MAX_MS = 900_000;

export interface RefreshSituation {
  visible: boolean;
  hasContext: boolean;
  /** What is left of the pause that Core asked of everything that runs for this user. */
  coolDownMs: number;
}

export class ProductContextRefreshGate {
  readonly #now: () => number;
  readonly #minIntervalMs: number;
  #lastAttemptAt: number | null = null;
  #failures = 0;
  #retryAfterUntil = 0;

  constructor({ now = Date.now, minIntervalMs = 0 }: { now?: () => number; minIntervalMs?: number } = {}) {
    this.#now = now;
    this.#minIntervalMs = Math.max(minIntervalMs, PRODUCT_CONTEXT_MIN_INTERVAL_MS);
  }

  nextAllowedAt(stepMs = this.#step()): number {
    const after = this.#lastAttemptAt === null ? 0 : this.#lastAttemptAt + stepMs;
    return Math.max(after, this.#retryAfterUntil);
  }

  #step(): number {
    if (this.#failures === 0) return this.#minIntervalMs;
    return Math.min(this.#minIntervalMs * 2 ** Math.min(this.#failures - 1, 16), PRODUCT_CONTEXT_MAX_BACKOFF_MS);
  }

  due({ visible, hasContext, coolDownMs }: RefreshSituation): boolean {
    if (coolDownMs > 0) return false;
    if (!visible && (hasContext || this.#lastAttemptAt !== null)) return false;
    // Nothing that Core has for this computer is done without a context, so the wait for the first one never grows.
    const left = this.nextAllowedAt(hasContext ? undefined : this.#minIntervalMs) - this.#now();
    // No wait is that long: somebody has set the clock back.
    return left <= 0 || left > Math.max(this.#minIntervalMs, RETRY_AFTER_MAX_MS);
  }

  /** Whoever asks Core counts, the person included. */
  noteAttempt(): void {
    this.#lastAttemptAt = this.#now();
  }

  noteSuccess(): void {
    this.#failures = 0;
    this.#retryAfterUntil = 0;
  }

  noteFailure({ status, retryAfterMs }: { status?: number; retryAfterMs?: number | null } = {}): void {
    this.#failures++;
    const named = typeof retryAfterMs === 'number' && Number.isFinite(retryAfterMs) && retryAfterMs >= 0;
    const wait = named ? Math.min(retryAfterMs, RETRY_AFTER_MAX_MS) : status === 429 ? this.#minIntervalMs : null;
    if (wait !== null) this.#retryAfterUntil = Math.max(this.#retryAfterUntil, this.#now() + wait);
  }

  /** The network is back: earlier failures say nothing any more. What Core asked for still holds. */
  noteRecovery(): void {
    this.#lastAttemptAt = null;
    this.#failures = 0;
  }

  reset(): void {
    this.#lastAttemptAt = null;
    this.#failures = 0;
    this.#retryAfterUntil = 0;
  }
}
