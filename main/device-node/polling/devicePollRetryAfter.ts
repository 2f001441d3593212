import { parseRetryAfterMs as headerMs } from '../../../shared/retryAfter.ts';

/** No wait that Core asks a poll for counts for longer. */
export const DEVICE_POLL_MAX_RETRY_AFTER_MS = 900_000;

// Core words the limit of a user as "Too many requests on user. Retry after 15s."
const IN_WORDS =
  /retry[\s-]*after\D{0,8}?(\d+(?:\.\d+)?)\s*(ms|milliseconds?|s|sec|secs|seconds?|m|min|mins|minutes?)?\b/i;

/** How long Core asks a device to wait: by its Retry-After header, else by the words of its message. */
export function parseRetryAfterMs(of: {
  header?: string | null;
  message?: string | null;
  nowMs?: number;
}): number | null {
  const asked = headerMs(of.header, of.nowMs) ?? wordsMs(of.message ?? '');
  return asked === null ? null : Math.min(asked, DEVICE_POLL_MAX_RETRY_AFTER_MS);
}

function wordsMs(message: string): number | null {
  const [, amount, unit = 's'] = IN_WORDS.exec(message) ?? [];
  if (amount === undefined) return null;
  const factor = /^m(?:s|illi)/i.test(unit) ? 1 : /^m/i.test(unit) ? 60_000 : 1_000;
  const ms = Math.ceil(Number(amount) * factor);
  return Number.isFinite(ms) ? ms : null;
}
