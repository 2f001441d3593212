import { coreUserCooldown } from '../../../core-adapter/core-access/coreUserCooldown.ts';
import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, laterDeadline, timeLeft } from '../../../shared/deadline.ts';
import type { Log } from '../../../shared/log.ts';
import { type DevicePollOutcome, failedPollOutcome, SKIPPED } from './devicePollOutcome.ts';
import { DEVICE_POLL_BASE_MS, planAfterAnswer, planNextDevicePoll, retryAfterOf } from './devicePollPlan.ts';

/** @public */
/** @public */
export { DEVICE_POLL_MAX_RETRY_AFTER_MS, parseRetryAfterMs } from './devicePollRetryAfter.ts';

/** The first poll after the application has started. */
export const DEVICE_POLL_STARTUP_DELAY_MS = 5_000;
/** How long Core is asked to hold a claim open. */
export const DESKTOP_DEVICE_CLAIM_WAIT_MS = 20_000;

export interface DevicePollSchedulerOptions {
  poll(signal: AbortSignal): Promise<DevicePollOutcome>;
  /** While there is one, nothing is sent. */
  pauseReason(): string | null;
  log: Pick<Log, 'info' | 'warn'>;
  /** Something may need this device soon, so idle polls do not slow down. */
  active?(): boolean;
  /** What is left of a pause that Core asked of all that runs in the background. */
  coolDownMs?(): number;
  random?(): number;
  clock?: Clock;
}

/** One loop of polls that never overlap. It decides nothing itself: each next moment follows from the plan. */
export class DevicePollScheduler {
  #options: Required<DevicePollSchedulerOptions>;
  #cancelTimer: Cancel = () => {};
  #running = false;
  #stopped = true;
  #failures = 0;
  #failingSince = 0;
  #idleStreak = 0;
  #tier = 'normal';
  /** No poll before it: the planned wait. */
  #notBefore: Deadline | null = null;
  /** The part of that wait which Core asked for with a 429. */
  #retryAfter: Deadline | null = null;
  #inFlight: AbortController | null = null;

  constructor(options: DevicePollSchedulerOptions) {
    this.#options = {
      active: () => false,
      coolDownMs: () => coreUserCooldown.remainingMs(),
      random: Math.random,
      clock: systemClock,
      ...options,
    };
  }

  get state() {
    return {
      failures: this.#failures,
      tier: this.#tier,
      notBefore: this.#notBefore?.at ?? 0,
      running: this.#running,
      stopped: this.#stopped,
    };
  }

  start(initialDelayMs = DEVICE_POLL_BASE_MS): void {
    if (!this.#stopped) return;
    this.#stopped = false;
    const { clock } = this.#options;
    const delay = Math.max(0, initialDelayMs);
    // A window that comes up must not bring the first poll forward; a person at work may.
    if (delay > DEVICE_POLL_BASE_MS) this.#notBefore = laterDeadline(clock, this.#notBefore, deadlineIn(clock, delay));
    this.#schedule(delay);
  }

  stop(): void {
    this.#stopped = true;
    this.#cancelTimer();
    this.#inFlight?.abort();
  }

  /** Abandons the poll in flight. "paused" does so only while there is a reason to pause. */
  interrupt(reason: 'sleep' | 'paused'): boolean {
    if (!this.#inFlight || this.#inFlight.signal.aborted) return false;
    if (reason === 'paused' && this.#options.pauseReason() === null) return false;
    this.#inFlight.abort();
    return true;
  }

  /** Polls as soon as the plan allows. */
  wake(): void {
    if (!this.#running) this.#schedule(timeLeft(this.#options.clock, this.#notBefore));
  }

  /** Someone is at work: an idle wait ends. One after a failure does not. */
  accelerate(): void {
    this.#idleStreak = 0;
    if (this.#failures === 0) this.#notBefore = this.#retryAfter;
    this.wake();
  }

  /** Another account begins anew, but does not get round what Core asked for. Nobody waits for the answer to the last one. */
  resetBackoff(): void {
    this.#inFlight?.abort();
    this.#failures = 0;
    this.#idleStreak = 0;
    this.#tier = 'normal';
    this.#notBefore = this.#retryAfter;
    this.wake();
  }

  #schedule(ms: number) {
    this.#cancelTimer();
    if (this.#stopped) return;
    this.#cancelTimer = this.#options.clock.after(ms, () => {
      this.#tick().catch((error: unknown) => {
        this.#options.log.warn('A device poll could not be planned.', error);
        this.#schedule(DEVICE_POLL_BASE_MS);
      });
    });
  }

  async #tick() {
    const { clock, pauseReason, coolDownMs } = this.#options;
    if (this.#stopped || this.#running) return;
    if (pauseReason() !== null) return this.#schedule(DEVICE_POLL_BASE_MS);
    const wait = timeLeft(clock, this.#notBefore) || coolDownMs();
    if (wait > 0) return this.#schedule(wait);

    const startedAt = clock.now();
    const outcome = await this.#poll();
    if (this.#stopped) return;
    if (outcome.kind === 'skipped') return this.#schedule(DEVICE_POLL_BASE_MS);
    this.#schedule(this.#plan(outcome, startedAt));
  }

  async #poll(): Promise<DevicePollOutcome> {
    const controller = new AbortController();
    this.#running = true;
    this.#inFlight = controller;
    let outcome: DevicePollOutcome;
    try {
      outcome = await this.#options.poll(controller.signal);
    } catch (error) {
      outcome = failedPollOutcome(error);
    }
    this.#running = false;
    this.#inFlight = null;
    return controller.signal.aborted && outcome.kind !== 'rate-limited' ? SKIPPED : outcome;
  }

  /** Takes an outcome in, and gives the wait until the next poll. */
  #plan(outcome: DevicePollOutcome, startedAt: number): number {
    const { clock, random, active } = this.#options;
    const now = clock.now();
    if (outcome.kind !== 'ok' && this.#failures === 0) this.#failingSince = now;
    const plan = planNextDevicePoll(this.#failures, outcome, random, now - this.#failingSince);
    let { delayMs } = plan;
    if (outcome.kind === 'ok') {
      const elapsedMs = now - startedAt;
      const next = planAfterAnswer({ outcome, idleStreak: this.#idleStreak, active: active(), elapsedMs });
      this.#idleStreak = next.idleStreak;
      delayMs = next.delayMs;
    }
    delayMs = Math.round(delayMs);
    const retryAfter = retryAfterOf(outcome);
    this.#failures = plan.failures;
    this.#notBefore = deadlineIn(clock, delayMs);
    this.#retryAfter = retryAfter === null ? null : deadlineIn(clock, retryAfter);
    this.#logTier(plan.tier, outcome, Math.round(delayMs / 1000));
    return delayMs;
  }

  #logTier(tier: string, outcome: DevicePollOutcome, seconds: number) {
    if (tier === this.#tier) return;
    this.#tier = tier;
    const { log } = this.#options;
    if (outcome.kind === 'rate-limited') {
      const honoring = outcome.retryAfterMs === null ? '' : 'honoring Retry-After, ';
      log.warn(`Core desktop device poll rate-limited (${outcome.message}); ${honoring}next attempt in ${seconds}s.`);
    } else if (outcome.kind === 'failed') {
      log.warn(`Core desktop device poll failed (${outcome.message}); backing off, next attempt in ${seconds}s.`);
    } else {
      log.info(`Core desktop device poll recovered; polling every ${DEVICE_POLL_BASE_MS / 1000}s.`);
    }
  }
}
