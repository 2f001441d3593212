import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, laterDeadline, timeLeft } from '../../shared/deadline.ts';
import { type Log, silentLog } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { parseRetryAfterMs } from '../../shared/retryAfter.ts';
import { RATE_LIMIT_DEFAULT_RETRY_MS } from './rateLimitCircuit.ts';

export const HEARTBEAT_MIN_INTERVAL_MS = 60_000;
export const HEARTBEAT_MAX_BACKOFF_MS = 600_000;

export type HeartbeatResult = 'sent' | 'skipped' | 'rate-limited' | 'failed';

export interface HeartbeatAnswer {
  ok: boolean;
  status: number;
  /** The answer's Retry-After, as it came. */
  retryAfter?: string | null;
  error?: string;
}

interface Schedule {
  next: Deadline | null;
  lastSentAt: number;
  failures: number;
  warned: Set<HeartbeatResult>;
  inFlight: Promise<HeartbeatResult> | null;
}

const newSchedule = (): Schedule => ({ next: null, lastSentAt: 0, failures: 0, warned: new Set(), inFlight: null });

/** One device heartbeat a minute for each signed-in token, however many callers want one. */
export class DeviceHeartbeatThrottle {
  #sha256Hex: (text: string) => string;
  #clock: Clock;
  #log: Log;
  #identity: string | null = null;
  /** A new object for each identity: an answer that belongs to an old one finds that it no longer matters. */
  #schedule = newSchedule();

  constructor(options: { sha256Hex: (text: string) => string; clock?: Clock; log?: Log }) {
    this.#sha256Hex = options.sha256Hex;
    this.#clock = options.clock ?? systemClock;
    this.#log = options.log ?? silentLog;
  }

  async run(token: string | null | undefined, send: () => Promise<HeartbeatAnswer>): Promise<HeartbeatResult> {
    if (!token) return 'skipped';
    const identity = this.#sha256Hex(token).slice(0, 16);
    if (this.#identity !== null && this.#identity !== identity) this.reset();
    this.#identity = identity;
    const schedule = this.#schedule;
    if (schedule.inFlight) return schedule.inFlight;
    if (timeLeft(this.#clock, schedule.next) > 0) return 'skipped';
    schedule.inFlight = this.#send(schedule, send);
    return schedule.inFlight;
  }

  /** When a heartbeat last reached Core; 0 for never. */
  lastSentAt(): number {
    return this.#schedule.lastSentAt;
  }

  /** The device's own poll sent one. */
  noteSentElsewhere(): void {
    this.#sent(this.#schedule);
  }

  /** Forgets everything: someone signed out, or another account signed in. */
  reset(): void {
    this.#identity = null;
    this.#schedule = newSchedule();
  }

  async #send(schedule: Schedule, send: () => Promise<HeartbeatAnswer>): Promise<HeartbeatResult> {
    let answer: HeartbeatAnswer;
    try {
      answer = await send();
    } catch (error) {
      answer = { ok: false, status: 0, error: messageOf(error) };
    }
    schedule.inFlight = null;
    if (schedule !== this.#schedule) return 'skipped';
    if (answer.ok) {
      this.#sent(schedule);
      schedule.failures = 0;
      if (schedule.warned.size > 0) this.#log.info('Desktop device heartbeat recovered.');
      schedule.warned.clear();
      return 'sent';
    }
    if (answer.status === 429) {
      const asked = parseRetryAfterMs(answer.retryAfter, this.#clock.now()) ?? RATE_LIMIT_DEFAULT_RETRY_MS;
      const wait = Math.max(HEARTBEAT_MIN_INTERVAL_MS, asked);
      return this.#pause('rate-limited', wait, `rate limited (HTTP 429); pausing ${seconds(wait)}s.`);
    }
    schedule.failures++;
    const wait = Math.min(HEARTBEAT_MIN_INTERVAL_MS * 2 ** (schedule.failures - 1), HEARTBEAT_MAX_BACKOFF_MS);
    const why = answer.error || `HTTP ${answer.status}`;
    return this.#pause('failed', wait, `skipped: ${why}; retrying in ${seconds(wait)}s.`);
  }

  #sent(schedule: Schedule) {
    schedule.lastSentAt = this.#clock.now();
    schedule.next = laterDeadline(this.#clock, schedule.next, deadlineIn(this.#clock, HEARTBEAT_MIN_INTERVAL_MS));
  }

  #pause(result: HeartbeatResult, wait: number, words: string) {
    this.#schedule.next = deadlineIn(this.#clock, wait);
    if (!this.#schedule.warned.has(result)) this.#log.warn(`Desktop device heartbeat ${words}`);
    this.#schedule.warned.add(result);
    return result;
  }
}

const seconds = (ms: number) => Math.ceil(ms / 1000);
