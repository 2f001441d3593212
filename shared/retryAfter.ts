import { isRecord, own } from './reading/read.ts';

const SECONDS = /^\d+(?:\.\d+)?$/;
// The three forms of RFC 9110. Others, such as "-5", would be dates to the platform's parser too.
const HTTP_DATE = /^(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun)[a-z]*,? [\w: -]{11,24}(?: GMT)?$/;
const MAX_BODY_HINT_MS = 900_000;

/** A Retry-After header in milliseconds: seconds, or a date, which counts from `now`. */
export function parseRetryAfterMs(value: unknown, now = Date.now()): number | null {
  const text = typeof value === 'number' ? String(value) : typeof value === 'string' ? value.trim() : '';
  if (SECONDS.test(text)) {
    const ms = Math.round(Number(text) * 1000);
    return Number.isFinite(ms) ? ms : null;
  }
  if (!HTTP_DATE.test(text)) return null;
  const at = Date.parse(text.endsWith(' GMT') ? text : `${text} GMT`);
  return Number.isNaN(at) ? null : Math.max(0, at - now);
}

/** The wait that Core names in a body, as a number or in words. */
export function retryAfterMsFromCoreBody(body: unknown): number | null {
  if (!isRecord(body)) return null;
  const error = own(body, 'error');
  const inner = isRecord(error) ? error : {};
  for (const value of [own(body, 'retryAfterMs'), own(inner, 'retryAfterMs')]) {
    if (typeof value === 'number' && Number.isFinite(value) && value >= 0) return Math.min(value, MAX_BODY_HINT_MS);
  }
  for (const words of [own(inner, 'message'), own(body, 'message'), error]) {
    if (typeof words !== 'string') continue;
    const [, amount, unit = 's'] =
      /\bretry after (\d{1,15}(?:\.\d{1,9})?)\s*(ms|s|secs?|seconds?)?\b/i.exec(words) ?? [];
    if (amount === undefined) continue;
    const ms = Number(amount) * (unit.toLowerCase() === 'ms' ? 1 : 1000);
    return Math.min(Math.round(ms), MAX_BODY_HINT_MS);
  }
  return null;
}
