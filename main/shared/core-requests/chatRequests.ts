/** Requests to Core about conversations and their runs, in the name of whoever began them. */
import type { Method } from '../../../core-contracts/routes.ts';
import { coreErrorCode, coreErrorMessage } from '../../../shared/coreErrorBody.ts';
import type { FetchJsonOptions, JsonAnswer } from './fetchJson.ts';

/** What belongs to the conversation of a named agent is asked for in that agent's name. */
export interface ConversationScopes {
  headersFor(sessionId: string): Record<string, string>;
  noteObjects(sessionId: string, facts: unknown): void;
}

export interface ChatRequest {
  token: string;
  method?: Method;
  body?: unknown;
  /** Asks in the name of the agent whose conversation it is, where it is one's. */
  scopeOf?: string;
  headers?: Record<string, string>;
  timeoutMs?: number;
  signal?: AbortSignal;
}
export type AskBff = (path: string, request: ChatRequest) => Promise<JsonAnswer>;

const TIMEOUT_MS = 12_000;

export function createChatRequests(options: {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  baseUrl: string;
  scopes: Pick<ConversationScopes, 'headersFor'>;
}): AskBff {
  const { fetchJson, baseUrl, scopes } = options;
  return (path, { token, method = 'GET', body, scopeOf, headers, timeoutMs = TIMEOUT_MS, signal }) =>
    fetchJson(baseUrl + path, {
      method,
      headers: {
        Accept: 'application/json',
        Authorization: `Bearer ${token}`,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
        ...(scopeOf !== undefined && scopes.headersFor(scopeOf)),
        ...headers,
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      timeoutMs,
      ...(signal && { signal }),
    });
}

/** Core has nothing of that name. What belongs to an agent it also hides from whoever asks in another's name: that is there. */
export const isGone = ({ status, data }: Pick<JsonAnswer, 'status' | 'data'>): boolean =>
  status === 404 && coreErrorCode(data) !== 'vesk_scope_not_found';

/** What a failed answer says, in words for the person. */
export const durableRunError = (data: unknown, status: number): string =>
  coreErrorMessage(data) ?? `VeskBrell returned HTTP ${status}`;
