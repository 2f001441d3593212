/** Requests in the signed-in user's name. A path outside the lists never leaves the process. */
import { RATE_LIMIT_DEFAULT_RETRY_MS } from '../../../core-adapter/core-access/rateLimitCircuit.ts';
import { knowledgeVeskHeaders } from '../../../core-adapter/knowledge/veskScope.ts';
import { NAMED_AGENT_HEADER } from '../../../core-contracts/headers.ts';
import { isBridgedBffUserPath } from '../../../core-contracts/hub/userRoutes.ts';
import { isCoreKnowledgeMemoryPath, isKnowledgeFoundationPath } from '../../../core-contracts/knowledge/routes.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { parseRetryAfterMs } from '../../../shared/retryAfter.ts';
import { CORE_REQUEST_BASES } from './coreAddresses.ts';
import type { FetchJsonOptions, JsonAnswer } from './fetchJson.ts';

const TIMEOUT_MS = 15_000;
/** A knowledge file travels inside its JSON body. */
const LARGE_BODY_CHARS = 1_000_000;
const LARGE_BODY_TIMEOUT_MS = 120_000;

export interface GatewayUserAnswer extends JsonAnswer {
  /** Of a refusal with a Retry-After; null when that does not read. */
  retryAfterMs?: number | null;
}

export interface BffUserAnswer {
  ok: boolean;
  status: number;
  data: unknown;
  /** As a Retry-After header; absent when the request was refused here. */
  retryAfter?: string | null;
}

export interface UserRequestsOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  /** Read for each request; the empty text when signed out. */
  userToken(): string;
  bases?: typeof CORE_REQUEST_BASES;
}

export type UserRequests = ReturnType<typeof createUserRequests>;

export function createUserRequests({ fetchJson, userToken, bases = CORE_REQUEST_BASES }: UserRequestsOptions) {
  /** Of the further headers only a well-formed named agent is taken. */
  async function coreUserJsonRequest(
    method: string,
    pathWithQuery: string,
    body?: unknown,
    extraHeaders: Readonly<Record<string, string>> = {},
  ): Promise<GatewayUserAnswer> {
    if (!isCoreKnowledgeMemoryPath(pathWithQuery) && !isKnowledgeFoundationPath(pathWithQuery)) {
      const message = 'Only VeskBrell memory, knowledge and personal Agent routes are bridged.';
      return { ok: false, status: 400, data: { ok: false, error: { code: 'core_path_invalid', message } } };
    }
    const token = userToken();
    if (token === '') {
      const error = { code: 'memory_auth_required', message: 'Sign in to VeskBrell first.' };
      return { ok: false, status: 401, data: { ok: false, error } };
    }
    const text = method === 'GET' || method === 'DELETE' ? undefined : JSON.stringify(body);
    const answer = await fetchJson(bases.gateway + pathWithQuery, {
      ...request(method, token, text, knowledgeVeskHeaders({ veskId: extraHeaders[NAMED_AGENT_HEADER] })),
      timeoutMs: (text?.length ?? 0) > LARGE_BODY_CHARS ? LARGE_BODY_TIMEOUT_MS : TIMEOUT_MS,
    });
    const retryAfter = answer.ok ? null : (answer.headers?.get('retry-after') ?? null);
    return retryAfter === null ? answer : { ...answer, retryAfterMs: parseRetryAfterMs(retryAfter) };
  }

  /** The path is tested, the method is the caller's: a page's own choice must have passed the relay's list. */
  async function bffUserJsonRequest(
    method: string,
    pathWithQuery: string,
    body?: unknown,
    extraHeaders: Readonly<Record<string, string>> = {},
  ): Promise<BffUserAnswer> {
    if (!isBridgedBffUserPath(pathWithQuery)) {
      const message = 'Only agent task, media facts, notification and Local Runner routes are bridged.';
      return { ok: false, status: 400, data: { ok: false, code: 'bff_path_invalid', message } };
    }
    const token = userToken();
    if (token === '') {
      const message = 'Sign in to VeskBrell first.';
      return { ok: false, status: 401, data: { ok: false, code: 'assistant_run_bff_auth_required', message } };
    }
    const text = method === 'POST' || method === 'PUT' ? JSON.stringify(body) : undefined;
    const answer = await fetchJson(bases.bff + pathWithQuery, {
      ...request(method, token, text, extraHeaders),
      allowNonJson: true,
      timeoutMs: TIMEOUT_MS,
    });
    const { ok, status, data } = answer;
    return { ok, status, data, retryAfter: retryAfterOf(answer) };
  }

  return { coreUserJsonRequest, bffUserJsonRequest };
}

function request(method: string, token: string, text: string | undefined, extra: Readonly<Record<string, string>>) {
  const headers = {
    ...extra,
    Accept: 'application/json',
    Authorization: `Bearer ${token}`,
    ...(text !== undefined && { 'Content-Type': 'application/json' }),
  };
  return { method, headers, ...(text !== undefined && { body: text }) };
}

/**
 * The pause that an answer asks for, as a Retry-After header: from the header, else from its body in whole seconds. That
 * of our own rest after a 429 stands nowhere else.
 */
export function retryAfterOf({ headers, data }: JsonAnswer): string | null {
  const ms = isRecord(data) ? own(data, 'retryAfterMs') : null;
  const named = typeof ms === 'number' && Number.isFinite(ms) ? String(Math.ceil(ms / 1000)) : null;
  return headers?.get('retry-after') ?? named;
}

/** After too many requests: from when the next one goes, in milliseconds since 1970. */
export function retryAtOf(answer: JsonAnswer, now = Date.now()): { retryAt?: number } {
  if (answer.status !== 429) return {};
  return { retryAt: now + (parseRetryAfterMs(retryAfterOf(answer), now) ?? RATE_LIMIT_DEFAULT_RETRY_MS) };
}
