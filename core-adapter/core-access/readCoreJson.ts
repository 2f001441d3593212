import { boundedText } from '../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { parsedJson } from '../../shared/json.ts';
import type { Fetch } from './clientContractFetch.ts';

export interface CoreReadOptions {
  headers?: Record<string, string>;
  signal?: AbortSignal;
  clock?: Clock;
  fetch?: Fetch;
  /** For the whole exchange. */
  timeoutMs?: number;
}

const TIMEOUT_MS = 12_000;

/** What Core answers to a GET, with a body that is undefined when it is no JSON; null when no answer came in time. */
export async function readCoreJson(
  url: string,
  { headers, signal, clock = systemClock, fetch, timeoutMs = TIMEOUT_MS }: CoreReadOptions,
): Promise<{ ok: boolean; status: number; body: unknown } | null> {
  // Looked up at each call, since others add headers of their own to the global one.
  const send: Fetch = fetch ?? ((input, init) => globalThis.fetch(input, init));
  const late = new AbortController();
  const stopTimer = clock.after(timeoutMs, () => late.abort());
  try {
    const answer = await send(url, {
      headers: { Accept: 'application/json', ...headers },
      redirect: 'error',
      cache: 'no-store',
      signal: signal ? AbortSignal.any([signal, late.signal]) : late.signal,
    });
    return { ok: answer.ok, status: answer.status, body: parsedJson(await boundedText(answer)) };
  } catch {
    return null;
  } finally {
    stopTimer();
  }
}
