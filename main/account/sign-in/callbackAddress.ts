/** The address with which the browser comes back from a sign-in. Anybody can make one up: it proves nothing by itself. */
import { ADMIN_GRANT, LOGIN_STATE, SIGN_IN_DEEP_LINK } from '../../../core-contracts/account/values.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { isDeviceCodeValue } from './desktopDeviceCodeLogin.ts';

const MAX_LENGTH = 16_384;
const TOKEN_KEYS = ['token', 'access_token', 'accessToken', 'auth_token', 'authToken'];
const USER_KEYS = ['user', 'user_info', 'userInfo'];
const SECRET_KEYS = new Set(
  [...TOKEN_KEYS, ...USER_KEYS, 'id_token', 'refresh_token', 'state', 'code', 'invite_code', 'admin_grant'].map(key =>
    key.toLowerCase(),
  ),
);

/** Stands for a state that no sign-in can have. */
const INVALID_STATE = '!invalid';

const SIGN_IN_PROVIDERS = ['google', 'microsoft', 'apple'] as const;
export type SignInProvider = (typeof SIGN_IN_PROVIDERS)[number];
export const isSignInProvider = (value: unknown): value is SignInProvider =>
  (SIGN_IN_PROVIDERS as readonly unknown[]).includes(value);

export interface DesktopAuthCallback {
  /** Only a sign-in in the older shape brings one. */
  token?: string;
  code?: string;
  /** A code was there, and can be none. */
  codeInvalid?: true;
  user?: JsonRecord;
  error?: string;
  provider?: SignInProvider;
  state?: string;
}

export function isAuthCallbackUrl({ protocol, host, pathname, username, password }: URL): boolean {
  return `${protocol}//${host}${pathname}` === SIGN_IN_DEEP_LINK && username === '' && password === '';
}

const fragmentOf = (url: URL) => new URLSearchParams(url.hash.slice(1));

/** Null for every address but the callback of a sign-in. */
export function parseDesktopAuthCallback(rawUrl: unknown): DesktopAuthCallback | null {
  const text = String(rawUrl ?? '').trim();
  const url = text.length <= MAX_LENGTH ? URL.parse(text) : null;
  if (!url || !isAuthCallbackUrl(url)) return null;
  const fragment = fragmentOf(url);
  const first = (...names: string[]) => {
    for (const name of names) {
      const value = url.searchParams.get(name) || fragment.get(name);
      if (value) return value;
    }
    return '';
  };
  const provider = first('provider');
  const token = first(...TOKEN_KEYS);
  const code = first('code');
  const user = decodeUser(first(...USER_KEYS));
  const error = first('error', 'oauth_error', 'auth_error').slice(0, 200);
  const state = first('state');
  return {
    ...(isSignInProvider(provider) && { provider }),
    ...(token && { token }),
    ...(code && (isDeviceCodeValue(code) ? { code } : { codeInvalid: true as const })),
    ...(user && { user }),
    ...(error && { error }),
    ...(state && { state: LOGIN_STATE.test(state) ? state : INVALID_STATE }),
  };
}

/** A user comes as JSON, also percent-encoded once more or in base64. */
export function decodeUser(raw: string): JsonRecord | undefined {
  for (const candidate of [raw, percentDecoded(raw)]) {
    const text = candidate.trim();
    const base64 = () => Buffer.from(text.replaceAll('-', '+').replaceAll('_', '/'), 'base64').toString('utf8').trim();
    for (const json of [text, base64()]) {
      const user = json.startsWith('{') ? parsedJson(json) : undefined;
      if (isRecord(user)) return user;
    }
  }
  return undefined;
}

function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

/** The address without its secrets: the only form for a log line or the window. */
export function sanitizeDesktopAuthCallbackSource(rawUrl: unknown): string {
  const url = URL.parse(String(rawUrl ?? '').trim());
  if (!url) return '';
  const fragment = fragmentOf(url);
  for (const values of [url.searchParams, fragment]) {
    for (const name of [...values.keys()]) if (SECRET_KEYS.has(name.toLowerCase())) values.delete(name);
  }
  url.hash = fragment.toString();
  return url.href;
}

/** Where the browser is to come back to, so that it brings the state of its sign-in. */
export function returnToWithState(returnTo: string, state: string): string {
  const url = new URL(returnTo);
  url.searchParams.set('state', state);
  return url.href;
}

/** What an administrator's sign-in brings besides: a grant to exchange once, or why there is none. */
export function readAdminSsoReturn(rawUrl: unknown): { grant: string; error: string } {
  const values = URL.parse(String(rawUrl ?? '').trim())?.searchParams;
  const grant = values?.get('admin_grant') ?? '';
  const error = values?.get('admin_grant_error') ?? '';
  return {
    grant: ADMIN_GRANT.test(grant) ? grant : '',
    error: /^[a-z][a-z0-9_]{1,63}$/.test(error) ? error : '',
  };
}
