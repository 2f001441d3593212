/** After each outcome of a poll: how long until the next. */
import { coreReconnectDelayMs } from '../../../core-adapter/core-access/coreReconnect.ts';
import type { DevicePollOutcome } from './devicePollOutcome.ts';
import { DEVICE_POLL_MAX_RETRY_AFTER_MS } from './devicePollRetryAfter.ts';
import { CORE_IDLE_HINT_MAX_MS, LONG_POLL_IDLE_MIN_INTERVAL_MS } from './idlePollPolicy.ts';

export const DEVICE_POLL_BASE_MS = 3_000;
/** Idle polls start at least this far apart. */
export const DEVICE_POLL_IDLE_MIN_INTERVAL_MS = LONG_POLL_IDLE_MIN_INTERVAL_MS;
export const DEVICE_POLL_MAX_IDLE_HINT_MS = CORE_IDLE_HINT_MAX_MS;
/** Core has waited already. */
export const DEVICE_POLL_LONG_POLL_GAP_MS = 250;
export const DEVICE_POLL_JITTER_RATIO = 0.2;

const MAX_SPREAD_MS = 2_000;
const MAX_BACKOFF_MS = 300_000;
const IDLE_LADDER_MS = [5_000, 10_000, 15_000];
const IDLE_LADDER_MAX_MS = 20_000;

export interface DevicePollPlan {
  delayMs: number;
  /** In a row, this outcome included. */
  failures: number;
  /** The cadence, for the log. */
  tier: string;
}

const backoffBaseMs = (failures: number) =>
  Math.min(DEVICE_POLL_BASE_MS * 2 ** Math.min(failures - 1, 16), MAX_BACKOFF_MS);

export function planNextDevicePoll(
  previousFailures: number,
  outcome: DevicePollOutcome,
  random: () => number = Math.random,
  outageMs = 0,
): DevicePollPlan {
  if (outcome.kind === 'ok') return { delayMs: DEVICE_POLL_BASE_MS, failures: 0, tier: 'normal' };
  if (outcome.kind === 'skipped') {
    const tier = previousFailures > 0 ? `backoff:${backoffBaseMs(previousFailures)}` : 'normal';
    return { delayMs: DEVICE_POLL_BASE_MS, failures: previousFailures, tier };
  }
  const draw = () => Math.min(Math.max(random(), 0), 1);
  const failures = previousFailures + 1;
  const base = backoffBaseMs(failures);
  const backoff = base * (1 + DEVICE_POLL_JITTER_RATIO * draw());
  if (outcome.kind === 'rate-limited') {
    const floor = retryAfterOf(outcome);
    const spread = floor === null ? 0 : Math.round(draw() * Math.min(MAX_SPREAD_MS, floor * DEVICE_POLL_JITTER_RATIO));
    return { delayMs: Math.max((floor ?? 0) + spread, backoff), failures, tier: `rate-limited:${base}` };
  }
  if (!outcome.reconnect) return { delayMs: backoff, failures, tier: `backoff:${base}` };
  const { retryAfterMs } = outcome.reconnect;
  const delayMs = coreReconnectDelayMs(failures, { retryAfterMs, outageMs, random: draw() });
  return { delayMs, failures, tier: `reconnect:${Math.min(failures, 6)}` };
}

/** The wait that a 429 asks for, within bounds; null when it names none. */
export function retryAfterOf(outcome: DevicePollOutcome): number | null {
  const asked = outcome.kind === 'rate-limited' ? outcome.retryAfterMs : null;
  return asked !== null && asked >= 0 ? Math.min(asked, DEVICE_POLL_MAX_RETRY_AFTER_MS) : null;
}

/** The wait after an answer. It grows while there is nothing to do and nobody needs this device soon. */
export function planAfterAnswer(of: {
  outcome: Extract<DevicePollOutcome, { kind: 'ok' }>;
  /** Idle answers in a row, without those that Core held. */
  idleStreak: number;
  active: boolean;
  /** How long ago the answered poll began. */
  elapsedMs: number;
}): { delayMs: number; idleStreak: number } {
  const { idle, longPolled, hintMs } = of.outcome;
  if (!idle) return { delayMs: DEVICE_POLL_BASE_MS, idleStreak: 0 };
  const hint = hintMs !== null && Number.isFinite(hintMs) ? Math.min(hintMs, DEVICE_POLL_MAX_IDLE_HINT_MS) : 0;
  if (longPolled) {
    const gap = DEVICE_POLL_LONG_POLL_GAP_MS;
    return { delayMs: of.active ? gap : Math.max(gap, hint), idleStreak: 0 };
  }
  const idleStreak = of.idleStreak + 1;
  if (of.active) return { delayMs: DEVICE_POLL_BASE_MS, idleStreak };
  const step = IDLE_LADDER_MS[idleStreak - 1] ?? IDLE_LADDER_MAX_MS;
  // A clock set back makes no wait longer.
  const floor = DEVICE_POLL_IDLE_MIN_INTERVAL_MS - Math.max(0, of.elapsedMs);
  return { delayMs: Math.max(step, floor, hint), idleStreak };
}
