import { isRecord, own } from '../../../shared/reading/read.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { durableRunError } from './chatRequests.ts';
import type { FetchJsonOptions, JsonAnswer } from './fetchJson.ts';

/** A request that passed the route table of its subject. It has a `body` only when one is sent. */
export interface RoutedRequest {
  method: string;
  /** With its query. */
  path: string;
  body?: unknown;
}

/** One request to Core in the signed-in user's name. Every status is an answer. */
export type RoutePort = (
  method: string,
  path: string,
  body?: unknown,
) => Promise<Pick<JsonAnswer, 'ok' | 'status' | 'data'>>;

export interface RouteBridgeOptions {
  /** What the page asked for, rebuilt from what is allowed; throws the code of a refusal. */
  normalise(path: unknown, init: unknown): RoutedRequest;
  request: RoutePort;
  /** Hears of what Core did, with its whole body. */
  onSuccess?(request: RoutedRequest, data: unknown): void;
}

/** The bridge by which a page reaches the routes of one subject at Core. It never throws. */
export function routeBridge({ normalise, request, onSuccess }: RouteBridgeOptions) {
  return async (path: unknown, init: unknown): Promise<IpcAnswer> => {
    try {
      const routed = normalise(path, init);
      const { method, path: target, body } = routed;
      const { ok, status, data } = await ('body' in routed ? request(method, target, body) : request(method, target));
      // Core may refuse with a 2xx: the page finds the reason in the body then.
      const success = ok && !(isRecord(data) && own(data, 'ok') === false);
      if (success) onSuccess?.(routed, data);
      return { success, status, payload: data, ...(!ok && { error: durableRunError(data, status) }) };
    } catch (error) {
      return { success: false, error: error instanceof Error ? error.message : String(error) };
    }
  };
}

export interface RoutePortOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  userToken(): string;
  baseUrl: string;
  timeoutMs: number;
}

/** The port of a bridge. The token goes to Core and nowhere else, so a redirect is a failure. */
export const createRoutePort =
  ({ fetchJson, userToken, baseUrl, timeoutMs }: RoutePortOptions): RoutePort =>
  async (method, path, ...body) => {
    const token = userToken();
    if (token === '') throw new Error('Sign in to VeskBrell first.');
    const text = body.length > 0 ? JSON.stringify(body[0]) : undefined;
    return fetchJson(baseUrl + path, {
      method,
      headers: {
        Accept: 'application/json',
        Authorization: `Bearer ${token}`,
        ...(text !== undefined && { 'Content-Type': 'application/json' }),
      },
      ...(text !== undefined && { body: text }),
      redirect: 'error',
      timeoutMs,
    });
  };
