/** What the end of a line to a run's stream means: when to try again, whom to tell, or that it is over. */
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { coreErrorCode, coreErrorMessage } from '../../shared/coreErrorBody.ts';
import { retryAfterMsFromCoreBody } from '../../shared/retryAfter.ts';
import { CORE_RECONNECT, coreReconnectDelayMs, readCoreUnavailable } from '../core-access/coreReconnect.ts';
import type { EventStreamEnd } from '../core-access/eventStream.ts';

const TOLD_AFTER_MS = 2_000;
const TOO_MANY_REQUESTS_MS = 15_000;
const RETRIED: ReadonlySet<number> = new Set([408, 425]);

/** Core refuses to let this run be followed. */
export class AssistantRunStreamError extends Error {
  override readonly name = 'AssistantRunStreamError';
  readonly status: number;
  readonly code: string | null;

  constructor(status: number, body: unknown) {
    super(coreErrorMessage(body) ?? `Assistant run stream answered ${status}.`);
    this.status = status;
    this.code = coreErrorCode(body);
  }
}

export interface StreamOutageOptions {
  /** Hears when the line has been away for more than two seconds, and when it is back. */
  onLine?: (line: { reconnecting: boolean; code: string }) => void;
  clock?: Clock;
  random?: () => number;
}

export function watchOutages({ onLine, clock = systemClock, random = Math.random }: StreamOutageOptions) {
  let attempts = 0;
  let since: number | null = null;
  let cancelTelling: Cancel | null = null;
  let told: string | null = null;

  function lostWith(code: string) {
    cancelTelling ??= clock.after(TOLD_AFTER_MS, () => {
      told = code;
      onLine?.({ reconnecting: true, code });
    });
  }

  function nextDelay(retryAfterMs: number | null = null): number {
    since ??= clock.now();
    return coreReconnectDelayMs(++attempts, { retryAfterMs, outageMs: clock.now() - since, random: random() });
  }

  /** The line is back, or nobody needs it any more. */
  function over() {
    cancelTelling?.();
    cancelTelling = null;
    if (told !== null) onLine?.({ reconnecting: false, code: told });
    told = null;
  }

  return {
    /** How often a line was lost since Core last said something. */
    attempts: () => attempts,
    heard() {
      attempts = 0;
      since = null;
    },
    over,
    /**
     * How long to wait before the next line. Throws when Core will not answer otherwise. Nobody is told of a line without
     * which Core could be read.
     */
    lost(end: EventStreamEnd, isRead = false): number {
      if (end.end !== 'refused') {
        if (isRead) over();
        else lostWith('core_unreachable');
        return nextDelay();
      }
      const { status, body, retryAfter } = end;
      if (status < 500 && status !== 429 && !RETRIED.has(status)) throw new AssistantRunStreamError(status, body);
      lostWith(coreErrorCode(body) ?? `http_${status}`);
      if (status !== 429) return nextDelay(readCoreUnavailable(status, body, retryAfter)?.retryAfterMs);
      // "0" would ask again and again without a breath.
      return Math.max(CORE_RECONNECT.minMs, end.retryAfterMs ?? retryAfterMsFromCoreBody(body) ?? TOO_MANY_REQUESTS_MS);
    },
  };
}
