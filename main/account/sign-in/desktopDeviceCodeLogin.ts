/** The one-time code of a browser sign-in: how it is announced to Core, exchanged for a session, and refused. */
import { createHash, randomBytes } from 'node:crypto';
import { baseAddress } from '../../../core-adapter/core-access/coreEndpoints.ts';
import { authRoutes } from '../../../core-contracts/account/routes.ts';
import {
  DEVICE_CODE,
  DEVICE_CODE_FAILURE_CODES,
  DEVICE_CODE_REQUEST_ID,
  DEVICE_MODEL,
  LOGIN_STATE,
} from '../../../core-contracts/account/values.ts';
import { DEVICE_MODEL_HEADER } from '../../../core-contracts/headers.ts';
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import { coreErrorCode } from '../../../shared/coreErrorBody.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { desktopAuthRealmHeaders } from '../../shared/core-requests/desktopAuthIdentity.ts';

/** @public */
export { DEVICE_CODE_FAILURE_CODES } from '../../../core-contracts/account/values.ts';

/** At Core's gateway. */
export const AUTH_DEVICE_CODE_ROUTES = {
  start: authRoutes.deviceCodeStart.path(),
  exchange: authRoutes.deviceCodeExchange.path(),
} as const;

const PKCE_VERIFIER = /^[A-Za-z0-9._~-]{43,128}$/;
const PKCE_CHALLENGE = /^[A-Za-z0-9_-]{43}$/;

const fits = (form: RegExp, value: unknown): value is string => typeof value === 'string' && form.test(value);
export const isDeviceCodeValue = (value: unknown): value is string => fits(DEVICE_CODE, value);

/** S256 of RFC 7636. */
export const pkceChallengeForVerifier = (verifier: string): string =>
  createHash('sha256').update(verifier, 'ascii').digest('base64url');

export function createPkcePair(random = () => randomBytes(48).toString('base64url')) {
  const verifier = random();
  need(PKCE_VERIFIER, verifier, 'PKCE verifier');
  return { verifier, challenge: pkceChallengeForVerifier(verifier) };
}

/** No message holds the value. */
function need(form: RegExp, value: unknown, name: string): void {
  if (!fits(form, value)) throw new Error(`${name} has an invalid shape.`);
}

interface DeviceCodeRequest {
  coreBaseUrl: string;
  state: string;
  deviceId: string;
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
}

export interface DeviceCodeStart extends DeviceCodeRequest {
  codeChallenge: string;
  provider?: string;
}

export function buildDeviceCodeStartRequest({ state, codeChallenge, deviceId, provider, ...of }: DeviceCodeStart) {
  need(LOGIN_STATE, state, 'Sign-in state');
  need(PKCE_CHALLENGE, codeChallenge, 'PKCE challenge');
  need(ID_FORMS.deviceId, deviceId, 'Device id');
  const body = { state, codeChallenge, codeChallengeMethod: 'S256', deviceId, ...(provider && { provider }) };
  return post(of, AUTH_DEVICE_CODE_ROUTES.start, body);
}

export interface DeviceCodeExchange extends DeviceCodeRequest {
  code: string;
  codeVerifier: string;
  deviceModel?: string | null;
}

export function buildDeviceCodeExchangeRequest(exchange: DeviceCodeExchange) {
  const { code, codeVerifier, deviceId, state, deviceModel, ...of } = exchange;
  need(DEVICE_CODE, code, 'Sign-in code');
  need(PKCE_VERIFIER, codeVerifier, 'PKCE verifier');
  need(ID_FORMS.deviceId, deviceId, 'Device id');
  need(LOGIN_STATE, state, 'Sign-in state');
  const model = deviceModel?.trim();
  const headers = fits(DEVICE_MODEL, model) ? { [DEVICE_MODEL_HEADER]: model } : {};
  return post(of, AUTH_DEVICE_CODE_ROUTES.exchange, { code, codeVerifier, deviceId, state }, headers);
}

function post(
  { coreBaseUrl, platform, env }: Pick<DeviceCodeRequest, 'coreBaseUrl' | 'platform' | 'env'>,
  route: string,
  body: object,
  more: Record<string, string> = {},
) {
  const headers: Record<string, string> = {
    Accept: 'application/json',
    'Content-Type': 'application/json',
    ...desktopAuthRealmHeaders(platform, env),
    ...more,
  };
  return {
    url: baseAddress(coreBaseUrl) + route,
    init: { method: 'POST', headers, body: JSON.stringify(body) },
  };
}

export const deviceCodeErrorCode = (data: unknown): string => coreErrorCode(data) ?? '';

const knownFailures = new Set<string>(DEVICE_CODE_FAILURE_CODES);
export const isDeviceCodeFailure = (code: string): boolean => knownFailures.has(code);

export interface DeviceCodeFailure {
  kind: 'failed';
  status: number;
  code: string;
}

function failed(ok: boolean, status: number, data: unknown, malformed: string): DeviceCodeFailure {
  return { kind: 'failed', status, code: deviceCodeErrorCode(data) || (ok ? malformed : '') };
}

export function interpretDeviceCodeStart(
  ok: boolean,
  status: number,
  data: unknown,
): { kind: 'started'; requestId: string } | { kind: 'legacy' } | DeviceCodeFailure {
  const answer = isRecord(data) ? data : {};
  const requestId = own(answer, 'requestId');
  if (ok && own(answer, 'ok') === true && fits(DEVICE_CODE_REQUEST_ID, requestId))
    return { kind: 'started', requestId };
  // A Core without this way answers as for any route that it does not have.
  if (status === 404 && !isDeviceCodeFailure(deviceCodeErrorCode(data))) return { kind: 'legacy' };
  return failed(ok, status, data, 'auth_device_code_start_malformed');
}

export function interpretDeviceCodeExchange(
  ok: boolean,
  status: number,
  data: unknown,
): { kind: 'session'; token: string; user: JsonRecord | null } | DeviceCodeFailure {
  const answer = isRecord(data) ? data : {};
  const [token, user] = [own(answer, 'token'), own(answer, 'user')];
  if (ok && own(answer, 'authenticated') === true && typeof token === 'string' && token.trim() !== '') {
    return { kind: 'session', token: token.trim(), user: isRecord(user) ? user : null };
  }
  return failed(ok, status, data, 'auth_device_code_exchange_malformed');
}

type Words = readonly [zh: string, en: string];

const NOT_OURS: Words = [
  '这次登录不是本应用发起的或已失效，请从应用内重新登录。',
  'This sign-in was not started by this app or is no longer valid. Please sign in again from the app.',
];
const WORDS: Readonly<Record<string, Words>> = {
  auth_code_expired: ['登录超时，请重新登录。', 'The sign-in timed out. Please sign in again.'],
  auth_code_used: NOT_OURS,
  auth_code_mismatch: NOT_OURS,
  auth_device_code_required: NOT_OURS,
  auth_device_login_invalid: NOT_OURS,
  auth_device_login_conflict: [
    '这次登录已经在进行中，请从应用内重新登录。',
    'This sign-in is already in progress. Please sign in again from the app.',
  ],
  auth_device_login_realm_required: [
    '这个登录只能由 VeskBrell 桌面端完成。',
    'This sign-in can only be completed by the VeskBrell desktop app.',
  ],
};
const TOO_MANY: Words = ['登录尝试过于频繁，请稍后再试。', 'Too many sign-in attempts. Please try again shortly.'];
const NOT_COMPLETED: Words = [
  '登录没有完成，请从应用内重新登录。',
  'The sign-in did not complete. Please sign in again from the app.',
];

export const isChinese = (locale: string): boolean => locale.toLowerCase().startsWith('zh');

/** Without a known code: that the sign-in did not complete. */
export function deviceCodeFailureMessage(code: string, locale: string, status = 0): string {
  const words = Object.hasOwn(WORDS, code) ? WORDS[code] : undefined;
  const [zh, en] = words ?? (status === 429 ? TOO_MANY : NOT_COMPLETED);
  return isChinese(locale) ? zh : en;
}
