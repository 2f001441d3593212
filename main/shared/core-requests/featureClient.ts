/** Requests of a feature that an older Core may not have: its routes, its codes, and what a missing route means. */
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { FetchJsonOptions, JsonAnswer } from './fetchJson.ts';

export interface FeatureRequest {
  method?: string;
  body?: unknown;
  headers?: Readonly<Record<string, string>>;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export type FeatureClient = (path: string, request?: FeatureRequest) => Promise<JsonAnswer>;

export interface FeatureClientOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  /** Read for each request; the empty text when signed out. */
  userToken(): string;
  baseUrl: string;
  /** The routes of this feature; nothing else is sent. */
  isPath(pathWithQuery: string): boolean;
  /** The feature's code for a request while nobody is signed in. */
  signInCode: string;
}

const refused = (status: number, code: string, message: string): JsonAnswer => ({
  ok: false,
  status,
  data: { ok: false, code, message },
});

/** Every status is an answer; a lost connection, a time-out and an abort reject. */
export function createFeatureClient(options: FeatureClientOptions): FeatureClient {
  const { fetchJson, userToken, baseUrl, isPath, signInCode } = options;
  return async (path, { method = 'GET', body, headers, timeoutMs, signal } = {}) => {
    if (!isPath(path)) return refused(400, 'bff_path_invalid', 'This route is not bridged.');
    const token = userToken();
    if (token === '') return refused(401, signInCode, 'Sign in to VeskBrell first.');
    return fetchJson(baseUrl + path, {
      method,
      headers: {
        ...headers,
        Accept: 'application/json',
        Authorization: `Bearer ${token}`,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      ...(timeoutMs !== undefined && { timeoutMs }),
      ...(signal && { signal }),
      redirect: 'error',
      allowNonJson: true,
    });
  };
}

export interface FailureCodes {
  /** For a Core or BFF that lacks the route. */
  absent: string;
  /** For a refusal without a readable code. */
  fallback: string;
  /** Whether a 404 `not_found` without an `error` record means the missing route too. */
  notFoundIsAbsent?: boolean;
}

const isCode = (value: unknown): value is string => typeof value === 'string' && /^[A-Za-z0-9_.:-]{1,120}$/.test(value);

const MISSING: ReadonlySet<number> = new Set([404, 405, 501]);

/** The code of a refusal. Its text may come from anywhere and is never passed on. */
export function featureFailure(
  { status, data }: Pick<JsonAnswer, 'status' | 'data'>,
  { absent, fallback, notFoundIsAbsent = false }: FailureCodes,
): string {
  const body = isRecord(data) ? data : {};
  const error = own(body, 'error');
  const code = own(body, 'code') ?? (isRecord(error) ? own(error, 'code') : null);
  if (MISSING.has(status) && (code ?? '') === '') return absent;
  if (notFoundIsAbsent && status === 404 && code === 'not_found' && !isRecord(error)) return absent;
  return isCode(code) ? code : fallback;
}

/** Core's closer reason for a refusal, where it names one. */
export function featureReason({ data }: Pick<JsonAnswer, 'data'>): string | null {
  const reasonOf = (value: unknown) => {
    const details = isRecord(value) ? own(value, 'details') : null;
    return isRecord(details) ? own(details, 'reason') : null;
  };
  const reason = reasonOf(data) ?? (isRecord(data) ? reasonOf(own(data, 'error')) : null);
  return isCode(reason) ? reason : null;
}
