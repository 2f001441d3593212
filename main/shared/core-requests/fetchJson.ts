/** The hub's two requests: for JSON, with all the care that Core asks for, and for plain text from elsewhere. */
import { coreRequestMeter, noteCoreUrl } from '../../../core-adapter/core-access/coreRequestMeter.ts';
import { coreUserCooldown } from '../../../core-adapter/core-access/coreUserCooldown.ts';
import { RateLimitCircuit } from '../../../core-adapter/core-access/rateLimitCircuit.ts';
import { boundedText } from '../../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import type { Log } from '../../../shared/log.ts';
import { parseRetryAfterMs } from '../../../shared/retryAfter.ts';
import { logger } from '../platform/logger.ts';
import { notingLoss } from '../platform/lostAnswers.ts';
import { CORE_REQUEST_BASES } from './coreAddresses.ts';
import { bearerTokenFromHeaders, describeUnknownError } from './desktopAuthIdentity.ts';

export interface FetchTextOptions extends RequestInit {
  /** For the whole exchange, its body included. A large body of its own is given more. */
  timeoutMs?: number;
}

export interface FetchJsonOptions extends FetchTextOptions {
  /** A body that is not JSON then reads as an empty record, except for a page that says that all went well. */
  allowNonJson?: boolean;
}

/** Every HTTP status is an answer. Only a time-out, a lost connection or a caller's abort rejects. */
export interface JsonAnswer {
  ok: boolean;
  status: number;
  data: unknown;
  /** Absent when the pause after a 429 answered in Core's place. */
  headers?: Headers;
}

export interface TextAnswer {
  ok: boolean;
  status: number;
  text: string;
  contentType: string | null;
}

export type AuthResponseObserver = (presentedToken: string, status: number, data: unknown) => void;

export interface HubRequestsOptions {
  log: Log;
  clock?: Clock;
  circuit?: RateLimitCircuit;
  cooldown?: typeof coreUserCooldown;
  meter?: typeof coreRequestMeter;
  bases?: typeof CORE_REQUEST_BASES;
}

/** The code of an answer to what was never sent: Core has had too many requests. */
export const OWN_PAUSE_CODE = 'client_rate_limit_backoff';
const DEFAULT_TIMEOUT_MS = 10_000;
/** What a slow line takes along: a photo of 3 MB needs a minute and a half there. */
const CHARS_PER_SECOND = 50_000;
const PAGE = /^\s*</;

export function createHubRequests(options: HubRequestsOptions) {
  const { log, clock = systemClock, cooldown = coreUserCooldown, meter = coreRequestMeter } = options;
  const { circuit = new RateLimitCircuit(log.warn, clock), bases = CORE_REQUEST_BASES } = options;
  let observer: AuthResponseObserver | null = null;

  /** Sends, and keeps the time limit running until `read` is done with the body. */
  async function exchange<T extends { status: number }>(
    url: string,
    { timeoutMs = DEFAULT_TIMEOUT_MS, signal, ...init }: FetchTextOptions,
    read: (response: Response) => Promise<T>,
  ): Promise<T> {
    // Looked up at each call: others wrap it.
    if (typeof globalThis.fetch !== 'function') {
      throw new Error("The runtime's request function is unavailable in this desktop build.");
    }
    const controller = new AbortController();
    const passOn = () => controller.abort(signal?.reason);
    if (signal?.aborted) passOn();
    else signal?.addEventListener('abort', passOn, { once: true });
    let timedOut = false;
    const seconds = typeof init.body === 'string' ? Math.floor(init.body.length / CHARS_PER_SECOND) : 0;
    const stopTimer = clock.after(timeoutMs + seconds * 1_000, () => {
      timedOut = true;
      controller.abort();
    });
    try {
      noteCoreUrl(url, bases, meter);
      // A redirect would take the token, or the body of a sign-in, to whatever host it names.
      return await notingLoss(init.method, async () =>
        read(await globalThis.fetch(url, { redirect: 'error', ...init, signal: controller.signal })),
      );
    } catch (error) {
      if (timedOut) throw new Error(`Request timed out after ${timeoutMs}ms`);
      throw error instanceof Error ? error : new Error(String(error));
    } finally {
      signal?.removeEventListener('abort', passOn);
      stopTimer();
    }
  }

  async function fetchJson(url: string, options: FetchJsonOptions = {}): Promise<JsonAnswer> {
    const { allowNonJson = false, ...init } = options;
    const pausedMs = circuit.blockedForMs(url);
    if (pausedMs > 0) return pausedAnswer(pausedMs);
    const { asksFor } = circuit;
    return exchange(url, init, async response => {
      const { ok, status, statusText, headers } = response;
      // Before the body, which may stall or be a proxy's page: the pause counts all the same.
      if (status === 429) {
        const retryAfter = headers.get('retry-after');
        if (asksFor === circuit.asksFor) circuit.trip(url, retryAfter);
        cooldown.trip(parseRetryAfterMs(retryAfter, clock.now()));
      }
      const text = await boundedText(response);
      const data = text === '' ? {} : parsedJson(text);
      // With a page in its place something on the way has answered, such as the sign-in of a network: nothing was done.
      if (data === undefined && (!allowNonJson || (ok && PAGE.test(text)))) {
        throw new Error(`Unexpected response from ${url}: expected JSON but received ${status} ${statusText}`);
      }
      const answer = { ok, status, data: data === undefined ? {} : data, headers };
      notifyAuthResponseObserver(init.headers, status, answer.data);
      return answer;
    });
  }

  const fetchText = (url: string, { signal: _, ...init }: FetchTextOptions = {}): Promise<TextAnswer> =>
    exchange(url, init, async response => ({
      ok: response.ok,
      status: response.status,
      text: await boundedText(response),
      contentType: response.headers.get('content-type'),
    }));

  /** One observer hears of every refused token; it decides what that means for the sign-in. */
  function setAuthResponseObserver(next: AuthResponseObserver | null): void {
    observer = next;
  }

  function notifyAuthResponseObserver(requestHeaders: unknown, status: number, data: unknown): void {
    const token = status === 401 && observer ? bearerTokenFromHeaders(requestHeaders) : '';
    if (token === '') return;
    try {
      observer?.(token, status, data);
    } catch (error) {
      log.warn(`Auth response observer failed: ${describeUnknownError(error)}`);
    }
  }

  return { fetchJson, fetchText, setAuthResponseObserver, notifyAuthResponseObserver };
}

function pausedAnswer(retryAfterMs: number): JsonAnswer {
  const error = `VeskBrell is rate limited; retrying in ${Math.ceil(retryAfterMs / 1000)}s.`;
  return {
    ok: false,
    status: 429,
    data: { ok: false, code: OWN_PAUSE_CODE, error, retryAfterMs },
  };
}

const log = logger.of('ipc');
/** One for the process: all its requests share the pauses. */
export const bffRateLimitCircuit = new RateLimitCircuit(log.warn);

export const { fetchJson, fetchText, setAuthResponseObserver, notifyAuthResponseObserver } = createHubRequests({
  log,
  circuit: bffRateLimitCircuit,
});
