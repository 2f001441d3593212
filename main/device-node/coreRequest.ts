/** One request of this device to Core's gateway. Every failure is a `NativeArtifactError`. */

import { readCoreUnavailable } from '../../core-adapter/core-access/coreReconnect.ts';
import { coreRequestMeter } from '../../core-adapter/core-access/coreRequestMeter.ts';
import { coreUserCooldown } from '../../core-adapter/core-access/coreUserCooldown.ts';
import { boundedText } from '../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { parsedJson } from '../../shared/json.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { notingLoss } from '../shared/platform/lostAnswers.ts';
import type { DeviceNodeOptions } from './deviceNode.ts';
import { signDeviceRequest } from './keys/deviceRequestSigning.ts';
import { isDeviceCredentialFailure, NativeArtifactError } from './keys/nativeArtifactError.ts';
import { parseRetryAfterMs } from './polling/devicePollRetryAfter.ts';

export interface CoreRequestOptions {
  /** Sent as JSON. */
  body?: unknown;
  /** A body that is text already: sent and signed byte for byte, in place of `body`. */
  bodyText?: string;
  signed?: boolean;
  /** They win over the request's own. */
  headers?: Readonly<Record<string, string>>;
  /** Hands back a successful answer with its body unread. Read it or cancel it. */
  raw?: boolean;
  /** For the whole request; of a raw body, for each of its pieces. */
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
  /** Core's error may stand at the top of the body. */
  topLevelError?: boolean;
}

export interface CoreAnswer {
  status: number;
  /** Null for an empty body, for one that is no JSON, and for a raw answer. */
  data: unknown;
  response: Response;
}

export type CoreRequest = (method: string, path: string, options?: CoreRequestOptions) => Promise<CoreAnswer>;

const TIMEOUT_MS = 15_000;

export function createCoreRequest(
  node: DeviceNodeOptions,
  /** Called with the device token that the refused request carried. */
  credentialRejected: (code: string, presentedToken: string) => void,
): CoreRequest {
  const { clock = systemClock, meter = coreRequestMeter, cooldown = coreUserCooldown } = node;

  return async (method, path, options = {}) => {
    const { signed = false, raw = false, timeoutMs = TIMEOUT_MS, signal } = options;
    const userToken = node.getUserToken();
    if (userToken === '') throw new NativeArtifactError('not_signed_in', 'Sign in to VeskBrell first.');
    const abandoned = () => new NativeArtifactError('core_request_aborted', 'The request was abandoned.');
    if (signal?.aborted) throw abandoned();
    const bodyText = options.bodyText ?? (options.body === undefined ? undefined : JSON.stringify(options.body));
    const deviceToken = signed ? node.getDeviceToken() : '';
    const headers = {
      Accept: raw ? 'application/octet-stream' : 'application/json',
      Authorization: `Bearer ${userToken}`,
      ...(bodyText !== undefined && { 'Content-Type': 'application/json' }),
      ...(signed &&
        signDeviceRequest({
          identity: node.getIdentity(),
          deviceToken,
          method,
          path,
          bodyText: bodyText ?? '',
          signedAtMs: clock.now(),
        })),
      ...options.headers,
    };

    const limit = startLimit(clock, timeoutMs, signal);
    const failure = (error: unknown) => {
      if (error instanceof NativeArtifactError) return error;
      if (signal?.aborted) return abandoned();
      return new NativeArtifactError('core_unreachable', messageOf(error));
    };
    let unread = false;
    try {
      meter.note('device');
      // Looked up at each call: others wrap it.
      const { status, response, data } = await notingLoss(method, async () => {
        const response = await (node.fetch ?? globalThis.fetch)(node.coreBaseUrl + path, {
          method,
          headers,
          redirect: 'error',
          signal: limit.signal,
          ...(bodyText !== undefined && { body: bodyText }),
        });
        const isStream = raw && response.ok && response.body;
        const data = isStream ? null : (parsedJson(await boundedText(response)) ?? null);
        return { status: response.status, response, data };
      });
      if (raw && response.ok && response.body) {
        unread = true;
        return { status, data: null, response: watched(response, response.body, limit, failure) };
      }
      const refusal = refusalOf(response, data, options.topLevelError ?? false, clock.now());
      if (!refusal) return { status, data, response };
      // Core limits a user, not a route: all that runs in the background keeps still.
      if (status === 429) cooldown.trip(refusal.retryAfterMs);
      if (signed && isDeviceCredentialFailure(refusal)) credentialRejected(refusal.code, deviceToken);
      throw refusal;
    } catch (error) {
      throw failure(error);
    } finally {
      if (!unread) limit.end();
    }
  };
}

function refusalOf(response: Response, data: unknown, topLevelError: boolean, nowMs: number) {
  const { status } = response;
  const body = isRecord(data) ? data : {};
  if (response.ok && own(body, 'ok') !== false) return null;
  const error = own(body, 'error');
  const detail = isRecord(error) ? error : topLevelError && typeof own(body, 'code') === 'string' ? body : null;
  const texts = [detail && own(detail, 'message'), own(body, 'message')];
  const message = texts.find(text => typeof text === 'string' && text !== '') ?? `VeskBrell returned HTTP ${status}.`;
  const header = response.headers.get('retry-after');
  const retryAfterMs =
    status === 429 || status === 503
      ? (parseRetryAfterMs({ header, message: String(message), nowMs }) ??
        readCoreUnavailable(status, data)?.retryAfterMs ??
        null)
      : null;
  const code = String((detail && own(detail, 'code')) || `core_http_${status}`);
  return new NativeArtifactError(code, String(message), { status, detail, retryAfterMs });
}

/** Aborts when the time is over, or with the caller's signal. */
function startLimit(clock: Clock, ms: number, signal: AbortSignal | undefined) {
  const controller = new AbortController();
  const passOn = () => controller.abort(signal?.reason);
  signal?.addEventListener('abort', passOn, { once: true });
  let stopTimer = () => {};
  const limit = {
    signal: controller.signal,
    restart() {
      stopTimer();
      stopTimer = clock.after(ms, () => controller.abort(new Error(`Request timed out after ${ms}ms`)));
    },
    pause: () => stopTimer(),
    end() {
      stopTimer();
      signal?.removeEventListener('abort', passOn);
    },
  };
  limit.restart();
  return limit;
}

/** The same answer, whose body fails when no piece of it comes for as long as the limit: a slow download goes on. */
function watched(
  response: Response,
  source: ReadableStream<Uint8Array>,
  limit: ReturnType<typeof startLimit>,
  failure: (error: unknown) => NativeArtifactError,
): Response {
  const reader = source.getReader();
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        limit.restart();
        try {
          const { done, value } = await reader.read();
          limit.pause();
          if (!done) return controller.enqueue(value);
          limit.end();
          controller.close();
        } catch (error) {
          limit.end();
          controller.error(failure(error));
        }
      },
      async cancel(reason) {
        limit.end();
        await reader.cancel(reason);
      },
    },
    { highWaterMark: 0 },
  );
  const { status, statusText, headers } = response;
  return new Response(body, { status, statusText, headers });
}
