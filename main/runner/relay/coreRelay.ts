/** Sends the Runner's requests on to Core, in the name of this device and its person. */
import { coreRequestMeter } from '../../../core-adapter/core-access/coreRequestMeter.ts';
import { LOCAL_RUNNER_CONTROL_PROTOCOL } from '../../../core-contracts/runner/controlRoutes.ts';
import { isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import {
  CORE_PROXY_RATE_PER_MINUTE,
  CORE_RELAY_REPLAY_WINDOW_MS,
  relayRuleOf,
} from '../../../core-contracts/runner/relay.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import type { Log } from '../../../shared/log.ts';
import { RateLimiter } from '../../../shared/rateLimiter.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import { parseRetryAfterMs } from '../../../shared/retryAfter.ts';
import {
  RUNNER_CLAIM_LONG_POLL_MARGIN_MS,
  RUNNER_CLAIM_PATH,
  RunnerClaimPacer,
} from '../../device-node/polling/runnerClaimPacer.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import type { RunnerConnection, RunnerLink } from '../connection/runnerLink.ts';
import { withRetryAfterHint } from './coreFailure.ts';
import { nodeHttpCoreFetch } from './coreFetch.ts';

export interface CoreRelayOptions {
  link: Pick<RunnerLink, 'current'>;
  coreUrl: string;
  /** Throws while nobody is signed in, or while Core does not know this device. */
  credentialHeaders(method: string, path: string, bodyText: string): Record<string, string>;
  /** Hears each request that Core answered: others live on what the Runner reports. */
  relayed?(path: string, body: unknown, answer: RelayAnswer): void;
  timings: { healthTimeoutMs: number };
  pacer?: RunnerClaimPacer;
  fetch?: typeof nodeHttpCoreFetch;
  clock?: Clock;
  log: Pick<Log, 'info'>;
}

export interface RelayAnswer {
  status: number;
  /** Null when it is no JSON. */
  body: unknown;
}
export type CoreRelay = ReturnType<typeof createCoreRelay>;

const MIN_CANCEL_ID = 8;
const pathOf = (target: string) => target.split('?', 1)[0] ?? '';
const isClaim = (target: string) => pathOf(target) === RUNNER_CLAIM_PATH;

export function createCoreRelay(options: CoreRelayOptions) {
  const { link, coreUrl, credentialHeaders, relayed, timings, log } = options;
  const { pacer = new RunnerClaimPacer(), fetch = nodeHttpCoreFetch, clock = systemClock } = options;
  const limiter = new RateLimiter(CORE_PROXY_RATE_PER_MINUTE);
  const relayAborts = new Map<string, { abort: AbortController; connection: RunnerConnection }>();
  const relayLongPolls = new Set<string>();
  /** An id may come again on another connection: the answer of the first was lost with its own. */
  const seen = new WeakMap<RunnerConnection, Map<string, number>>();

  function isReplay(connection: RunnerConnection, requestId: string): boolean {
    const ids = seen.get(connection) ?? new Map<string, number>();
    seen.set(connection, ids);
    const now = performance.now();
    for (const [id, at] of ids) {
      if (now - at < CORE_RELAY_REPLAY_WINDOW_MS) break;
      ids.delete(id);
    }
    if (ids.has(requestId)) return true;
    ids.set(requestId, now);
    return false;
  }

  /** One request, with all that shows Core who sends it. */
  async function send(method: string, path: string, bodyText: string | undefined, signal: AbortSignal) {
    const { header, current } = LOCAL_RUNNER_CONTROL_PROTOCOL;
    const headers = {
      accept: 'application/json',
      [header]: String(current),
      ...(bodyText !== undefined && { 'content-type': 'application/json' }),
      ...credentialHeaders(method, path, bodyText ?? ''),
    };
    coreRequestMeter.note('runner');
    return fetch(coreUrl + path, { method, headers, signal, ...(bodyText !== undefined && { body: bodyText }) });
  }

  async function relayDeviceRequest(connection: RunnerConnection, params: unknown): Promise<JsonRecord> {
    const asked = object(params) ?? {};
    const [requestId, method, path] = ['requestId', 'method', 'path'].map(key => String(own(asked, key) ?? ''));
    if (!isOpaqueRunnerId(requestId) || !method || !path) throw hostError('core_relay_request_invalid');
    const rule = relayRuleOf(method.toUpperCase(), path);
    if (typeof rule === 'string') throw hostError(rule);
    const body = own(asked, 'body') ?? undefined;
    const bodyText = body === undefined ? undefined : JSON.stringify(body);
    if (Buffer.byteLength(bodyText ?? '') > rule.maxBodyBytes) throw hostError('core_relay_body_too_large');
    const running = relayAborts.get(requestId);
    if (running?.connection === connection || isReplay(connection, requestId)) {
      throw hostError('core_relay_request_replayed');
    }
    if (!limiter.take()) throw hostError('core_relay_rate_limited');
    // Nobody is left who could take the answer to the first one.
    if (running) stop(requestId);

    const abort = new AbortController();
    relayAborts.set(requestId, { abort, connection });
    const waitMs = isClaim(path) ? RunnerClaimPacer.waitMsOf(body) : 0;
    if (waitMs > 0) relayLongPolls.add(requestId);
    try {
      const { status, body: answer } = await sendPaced(
        method.toUpperCase(),
        path,
        { body, bodyText, waitMs },
        abort,
        rule,
      );
      return { requestId, status, body: answer };
    } catch (error) {
      if (abort.signal.aborted) throw hostError(String(abort.signal.reason));
      const code = codeOfFailure(error, '');
      // The system's own codes are in capitals, and name a failed connection.
      throw hostError(/^[a-z]/.test(code) ? code : 'core_unreachable');
    } finally {
      if (relayAborts.get(requestId)?.abort === abort) {
        relayAborts.delete(requestId);
        relayLongPolls.delete(requestId);
      }
    }
  }

  async function sendPaced(
    method: string,
    path: string,
    { body, bodyText, waitMs }: { body: unknown; bodyText: string | undefined; waitMs: number },
    abort: AbortController,
    { timeoutMs }: { timeoutMs: number },
  ): Promise<RelayAnswer> {
    const lane = isClaim(path) ? RunnerClaimPacer.laneOf(body) : null;
    if (lane) await pacer.beforeClaim(lane, abort.signal, { longPoll: waitMs > 0 });
    else if (method !== 'GET') pacer.noteRunnerActivity();
    const limit = waitMs > 0 ? Math.max(timeoutMs, waitMs + RUNNER_CLAIM_LONG_POLL_MARGIN_MS) : timeoutMs;
    const stopTimer = clock.after(limit, () => abort.abort('core_request_timeout'));
    try {
      const { status, retryAfter, text } = await send(method, path, bodyText, abort.signal);
      const answer = withRetryAfterHint(parsedJson(text()) ?? null, retryAfter, clock.now());
      const error = isRecord(answer) ? own(answer, 'error') : null;
      const wait = isRecord(error) ? own(error, 'retryAfterMs') : null;
      // What stands between here and Core refuses without such a body.
      const retryAfterMs = typeof wait === 'number' ? wait : parseRetryAfterMs(retryAfter, clock.now());
      if (lane) pacer.afterClaim(lane, { status, body: answer, retryAfterMs });
      else if (status === 429) pacer.noteRateLimited(retryAfterMs);
      relayed?.(pathOf(path), body, { status, body: answer });
      return { status, body: answer };
    } finally {
      stopTimer();
    }
  }

  function stop(requestId: string, reason = 'core_request_aborted'): boolean {
    const { abort } = relayAborts.get(requestId) ?? {};
    relayAborts.delete(requestId);
    relayLongPolls.delete(requestId);
    if (!abort || abort.signal.aborted) return false;
    abort.abort(reason);
    return true;
  }

  function cancelRelayedRequest(params: unknown) {
    const requestId = own(object(params) ?? {}, 'requestId');
    if (!isOpaqueRunnerId(requestId) || requestId.length < MIN_CANCEL_ID) {
      throw hostError('core_relay_request_id_invalid');
    }
    const cancelled = stop(requestId);
    if (cancelled) log.info('Local Runner abandoned a relayed Core request; the host stopped it.');
    return { requestId, cancelled };
  }

  /** For a Runner that hears the answer as a request of its own. */
  async function relayAsNotification(connection: RunnerConnection, params: unknown): Promise<void> {
    const requestId = own(object(params) ?? {}, 'requestId');
    if (!isOpaqueRunnerId(requestId)) return;
    const outcome = await relayDeviceRequest(connection, params).catch((error: unknown) => {
      const code = codeOfFailure(error, 'core_relay_failed');
      return { requestId, status: 0, body: null, error: { code, message: code } };
    });
    if (connection.rpc.closed || link.current() !== connection) return;
    const timeoutMs = timings.healthTimeoutMs;
    const answer = await connection.rpc.request('core.deviceResponse', outcome, { timeoutMs }).catch(() => null);
    const wasAborted = codeOfFailure(own(outcome, 'error'), '') === 'core_request_aborted';
    if (own(object(answer) ?? {}, 'accepted') === false && !wasAborted) {
      log.info('Local Runner no longer waited for a relayed Core answer.');
    }
  }

  return {
    relayDeviceRequest,
    cancelRelayedRequest,
    relayAsNotification,

    /** Core then gives back at once what it had claimed for the Runner. */
    abortRelayedLongPolls(reason: string): number {
      const waiting = [...relayLongPolls];
      relayLongPolls.clear();
      const count = waiting.filter(requestId => stop(requestId)).length;
      if (count > 0) log.info(`Stopped ${count} waiting Core claim(s) (${reason}).`);
      return count;
    },

    /** The person sent or stopped something: claims that are held back go on. */
    wake: () => pacer.wake(),

    /** For pictures of the browser's pages, which this process sends itself. */
    async post(path: string, body: unknown, timeoutMs: number): Promise<RelayAnswer> {
      const { status, text } = await send('POST', path, JSON.stringify(body), AbortSignal.timeout(timeoutMs));
      return { status, body: parsedJson(text()) ?? null };
    },
  };
}
