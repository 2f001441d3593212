/**
 * Paces the claims that the Local Runner sends to Core through this application. An idle Runner asks every few seconds,
 * and does not know what Core asked of others; held back, it only waits longer for its answer.
 */
import { coreActivity } from '../../../core-adapter/core-access/coreActivity.ts';
import {
  CORE_COOLDOWN_DEFAULT_MS,
  CORE_COOLDOWN_MAX_MS,
  coreUserCooldown,
} from '../../../core-adapter/core-access/coreUserCooldown.ts';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS } from '../../../core-contracts/device-node/values.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, laterDeadline, timeLeft } from '../../../shared/deadline.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { int } from '../../../shared/reading/values.ts';
import { coreIdleHintMs, LONG_POLL_IDLE_MIN_INTERVAL_MS } from './idlePollPolicy.ts';

export const RUNNER_CLAIM_PATH = signedDeviceRoutes.claim.path();
/** @public */
export const DESKTOP_CONTROL_CLAIM_PATH = signedDeviceRoutes.controlClaim.path();
export const DEVICE_CLAIM_WAIT_MS_MAX = DESKTOP_CLAIM_LONG_POLL_MAX_WAIT_MS;
/** A relayed long poll has at least this much longer than Core's wait. */
export const RUNNER_CLAIM_LONG_POLL_MARGIN_MS = 10_000;
export const RUNNER_CLAIM_IDLE_LADDER_MS: readonly number[] = Object.freeze([5_000, 10_000, 20_000]);
/** While the Runner or the person is at work. A stop reaches a running run through the control lane. */
export const RUNNER_CLAIM_ACTIVE_GAP_MS = Object.freeze({ control: 5_000, other: 10_000 });
/** Well within the 30 s that the Runner waits for the relay. */
export const RUNNER_CLAIM_MAX_HOLD_MS = 20_000;
export const RUNNER_BUSY_WINDOW_MS = 60_000;
export const RUNNER_CLAIM_IDLE_MIN_INTERVAL_MS = LONG_POLL_IDLE_MIN_INTERVAL_MS;

const HOLDS = 3;
/** A timer may end a moment early; more than that is left only of a pause that came meanwhile. */
const TIMER_SLACK_MS = 10;

export type RunnerClaimLane = 'control' | 'execution' | 'default';

/** Core's answer to a claim that was sent on. */
export interface RunnerClaimAnswer {
  status: number;
  body: unknown;
  retryAfterMs: number | null;
}

interface LaneState {
  lastForwardAt: number | null;
  /** Claims in a row that brought no work. */
  emptyStreak: number;
  /** Until when Core does not want to be asked. */
  hint: Deadline | null;
}

export class RunnerClaimRateLimitedError extends Error {
  override readonly name = 'RunnerClaimRateLimitedError';
  readonly code = 'core_rate_limited';
  readonly retryAfterMs: number;

  constructor(retryAfterMs: number) {
    super(`VeskBrell rate limit: retry after ${Math.ceil(retryAfterMs / 1000)}s.`);
    this.retryAfterMs = retryAfterMs;
  }
}

export interface RunnerClaimPacerOptions {
  clock?: Clock;
  maxHoldMs?: number;
  /** What is left of a pause that Core asked of all that runs in the background. */
  coolDownMs?(): number;
  /** Whether the person is at work on this computer. */
  externallyActive?(): boolean;
}

const readWaitMs = int(1, DEVICE_CLAIM_WAIT_MS_MAX);

export class RunnerClaimPacer {
  #options: Required<RunnerClaimPacerOptions>;
  #lanes = new Map<RunnerClaimLane, LaneState>();
  #busy: Deadline | null = null;
  #rateLimited: Deadline | null = null;
  #waiters = new Set<() => void>();

  constructor(options: RunnerClaimPacerOptions = {}) {
    this.#options = {
      clock: systemClock,
      maxHoldMs: RUNNER_CLAIM_MAX_HOLD_MS,
      coolDownMs: () => coreUserCooldown.remainingMs(),
      externallyActive: () => coreActivity.active(),
      ...options,
    };
  }

  static laneOf(body: unknown): RunnerClaimLane {
    const lane = isRecord(body) ? own(body, 'runnerLane') : null;
    return lane === 'control' || lane === 'execution' ? lane : 'default';
  }

  /** How long Core is asked to hold the claim; 0 for a short one. */
  static waitMsOf(body: unknown): number {
    return (isRecord(body) && readWaitMs(own(body, 'waitMs'))) || 0;
  }

  get state() {
    const lanes = [...this.#lanes].map(([name, { lastForwardAt, emptyStreak, hint }]) => {
      return [name, { lastForwardAt, emptyStreak, hintUntil: hint?.at ?? 0 }] as const;
    });
    return {
      lanes: Object.fromEntries(lanes),
      busy: this.#isBusy(),
      rateLimitedUntil: this.#rateLimited?.at ?? 0,
      waiting: this.#waiters.size,
    };
  }

  /** The least time between two claims of a lane that are sent on. */
  gapMs(lane: RunnerClaimLane): number {
    const { emptyStreak } = this.#lane(lane);
    if (emptyStreak === 0) return 0;
    const ladder = RUNNER_CLAIM_IDLE_LADDER_MS;
    const step = ladder[Math.min(emptyStreak, ladder.length) - 1]!;
    const { control, other } = RUNNER_CLAIM_ACTIVE_GAP_MS;
    return this.#isBusy() ? Math.min(step, lane === 'control' ? control : other) : step;
  }

  /** How long a claim would be held now, or for how long it is refused. */
  plan(
    lane: RunnerClaimLane,
    { longPoll = false, maxHoldMs = this.#options.maxHoldMs }: { longPoll?: boolean; maxHoldMs?: number } = {},
  ): { holdMs: number; refuseMs: number | null } {
    const coolDown = this.#coolDownMs();
    if (coolDown > maxHoldMs) return { holdMs: 0, refuseMs: coolDown };
    const { emptyStreak, hint } = this.#lane(lane);
    const idle = emptyStreak > 0 && !this.#isBusy();
    const gap = Math.max(longPoll ? 0 : this.gapMs(lane), idle ? RUNNER_CLAIM_IDLE_MIN_INTERVAL_MS : 0);
    const asked = idle ? timeLeft(this.#options.clock, hint) : 0;
    return { holdMs: Math.min(Math.max(coolDown, this.#leftOf(lane, gap), asked), maxHoldMs), refuseMs: null };
  }

  /** Resolves when the claim may be sent on. Throws `RunnerClaimRateLimitedError` when Core's pause would be broken. */
  async beforeClaim(
    lane: RunnerClaimLane,
    signal?: AbortSignal,
    { longPoll = false }: { longPoll?: boolean } = {},
  ): Promise<void> {
    const { clock } = this.#options;
    let maxHoldMs = this.#options.maxHoldMs;
    for (let holds = 0; !signal?.aborted; holds++) {
      const { holdMs, refuseMs } = this.plan(lane, { longPoll, maxHoldMs });
      if (refuseMs !== null) throw new RunnerClaimRateLimitedError(refuseMs);
      if (holdMs <= 0) break;
      if (holds === HOLDS) {
        this.#keepPause(0);
        break;
      }
      const startedAt = clock.now();
      const end = await this.#hold(holdMs, signal);
      if (end === 'aborted') break;
      if (end === 'over') {
        this.#keepPause(TIMER_SLACK_MS);
        break;
      }
      maxHoldMs -= Math.min(Math.max(clock.now() - startedAt, 0), holdMs);
    }
    this.#lane(lane).lastForwardAt = clock.now();
  }

  afterClaim(lane: RunnerClaimLane, { status, body, retryAfterMs }: RunnerClaimAnswer): void {
    if (status === 429) {
      this.noteRateLimited(retryAfterMs);
      return;
    }
    const { clock } = this.#options;
    const state = this.#lane(lane);
    const answered = status >= 200 && status < 300;
    if (answered && isRecord(body) && isRecord(own(body, 'work'))) {
      state.emptyStreak = 0;
      state.hint = null;
      this.noteRunnerActivity();
      return;
    }
    const hintMs = answered ? coreIdleHintMs(body) : null;
    state.emptyStreak++;
    state.hint = hintMs === null ? null : deadlineIn(clock, hintMs);
  }

  /** Core refused this user on any relayed route. */
  noteRateLimited(retryAfterMs: number | null): void {
    const { clock } = this.#options;
    const asked = retryAfterMs !== null && Number.isFinite(retryAfterMs) && retryAfterMs >= 0;
    const wait = Math.min(asked ? retryAfterMs : CORE_COOLDOWN_DEFAULT_MS, CORE_COOLDOWN_MAX_MS);
    this.#rateLimited = laterDeadline(clock, this.#rateLimited, deadlineIn(clock, wait));
  }

  /** The Runner works: it sends events or receipts, or calls the model. */
  noteRunnerActivity(): void {
    this.#busy = deadlineIn(this.#options.clock, RUNNER_BUSY_WINDOW_MS);
  }

  /** The person sent or stopped something: held claims go on at once, unless Core asked for a pause. */
  wake(): void {
    for (const lane of this.#lanes.values()) {
      lane.emptyStreak = 0;
      lane.hint = null;
    }
    for (const release of [...this.#waiters]) release();
  }

  #lane(name: RunnerClaimLane): LaneState {
    let lane = this.#lanes.get(name);
    if (!lane) {
      lane = { lastForwardAt: null, emptyStreak: 0, hint: null };
      this.#lanes.set(name, lane);
    }
    return lane;
  }

  #isBusy() {
    const { clock, externallyActive } = this.#options;
    return timeLeft(clock, this.#busy) > 0 || externallyActive();
  }

  #coolDownMs() {
    const { clock, coolDownMs } = this.#options;
    return Math.max(timeLeft(clock, this.#rateLimited), coolDownMs(), 0);
  }

  /** What is left of the gap after the lane's last claim. */
  #leftOf(lane: RunnerClaimLane, gap: number) {
    const { lastForwardAt } = this.#lane(lane);
    return lastForwardAt === null ? 0 : timeLeft(this.#options.clock, { at: lastForwardAt + gap, wait: gap });
  }

  /** Whatever was waited for, nothing reaches Core in its pause. */
  #keepPause(slackMs: number) {
    const left = this.#coolDownMs();
    if (left > slackMs) throw new RunnerClaimRateLimitedError(left);
  }

  #hold(ms: number, signal?: AbortSignal): Promise<'over' | 'released' | 'aborted'> {
    return new Promise(resolve => {
      const end = (how: 'over' | 'released' | 'aborted') => {
        cancel();
        signal?.removeEventListener('abort', abort);
        this.#waiters.delete(release);
        resolve(how);
      };
      const release = () => end('released');
      const abort = () => end('aborted');
      const cancel = this.#options.clock.after(ms, () => end('over'));
      signal?.addEventListener('abort', abort);
      this.#waiters.add(release);
    });
  }
}
