/** The browser sign-ins that this process has started and waits for. In memory only: a restart forgets them. */
import { randomBytes } from 'node:crypto';
import type { DesktopAuthCallback, SignInProvider } from './callbackAddress.ts';
import { createPkcePair, isChinese } from './desktopDeviceCodeLogin.ts';

export const AUTH_CALLBACK_STATE_TTL_MS = 600_000;
export const AUTH_CALLBACK_MAX_PENDING = 8;
/** Consumed states, to tell a repeated callback from a foreign one. */
export const CONSUMED_MEMORY = 32;

/** `legacy`: Core has no one-time codes, and the callback brings the token itself. */
export type LoginMode = 'device_code' | 'legacy';

export interface PendingDesktopLogin {
  provider: SignInProvider;
  expiresAt: number;
  codeVerifier: string;
  mode: LoginMode;
}

export type StateRefusal = 'state_missing' | 'no_pending_login' | 'state_expired' | 'state_used' | 'state_unknown';

export type DesktopLoginStateVerdict =
  | ({
      ok: true;
      /** The person has tried again since, and that sign-in is still awaited. */
      isOvertaken: boolean;
    } & Omit<PendingDesktopLogin, 'expiresAt'>)
  | { ok: false; reason: StateRefusal };

export interface DesktopLoginStatesOptions {
  now?: () => number;
  random?: () => string;
  randomVerifier?: () => string;
  ttlMs?: number;
}

export class DesktopLoginStates {
  readonly #now: () => number;
  readonly #random: () => string;
  readonly #randomVerifier: (() => string) | undefined;
  readonly #ttlMs: number;
  /** The oldest first. */
  readonly #pending = new Map<string, PendingDesktopLogin>();
  #consumed: string[] = [];

  constructor(options: DesktopLoginStatesOptions = {}) {
    this.#now = options.now ?? Date.now;
    this.#random = options.random ?? (() => randomBytes(32).toString('base64url'));
    this.#randomVerifier = options.randomVerifier;
    this.#ttlMs = options.ttlMs ?? AUTH_CALLBACK_STATE_TTL_MS;
  }

  /** The verifier stays here until the callback of this very login comes. */
  begin(provider: SignInProvider, { mode = 'device_code' }: { mode?: LoginMode } = {}) {
    this.#prune();
    for (const oldest of this.#pending.keys()) {
      if (this.#pending.size < AUTH_CALLBACK_MAX_PENDING) break;
      this.#pending.delete(oldest);
    }
    const state = this.#random();
    const expiresAt = this.#now() + this.#ttlMs;
    const { verifier, challenge } = createPkcePair(this.#randomVerifier);
    this.#pending.set(state, { provider, expiresAt, codeVerifier: verifier, mode });
    return { state, expiresAt, codeChallenge: challenge };
  }

  markLegacy(state: string): void {
    const login = this.#pending.get(state);
    if (login) this.#pending.set(state, { ...login, mode: 'legacy' });
  }

  /** Takes nothing: a forged callback must leave the real one working. */
  modeOf(state: string | undefined): LoginMode | null {
    const login = this.#pending.get(state ?? '');
    return login && login.expiresAt > this.#now() ? login.mode : null;
  }

  cancel(state: string): void {
    this.#pending.delete(state);
  }

  hasPending(): boolean {
    this.#prune();
    return this.#pending.size > 0;
  }

  nextExpiry(): number | null {
    this.#prune();
    return this.#pending.size > 0 ? Math.min(...[...this.#pending.values()].map(login => login.expiresAt)) : null;
  }

  /** A state is taken once. */
  consume(state: string | undefined): DesktopLoginStateVerdict {
    const refused = (reason: StateRefusal) => ({ ok: false as const, reason });
    const login = this.#pending.get(state ?? '');
    const expired = login !== undefined && login.expiresAt <= this.#now();
    const others = this.hasPending();
    if (!state) return refused(others ? 'state_missing' : 'no_pending_login');
    if (expired) return refused('state_expired');
    if (!login) {
      if (this.#consumed.includes(state)) return refused('state_used');
      return refused(others ? 'state_unknown' : 'no_pending_login');
    }
    const isOvertaken = [...this.#pending.keys()].at(-1) !== state;
    this.#pending.delete(state);
    this.#consumed = [...this.#consumed, state].slice(-CONSUMED_MEMORY);
    const { provider, mode, codeVerifier } = login;
    return { ok: true, isOvertaken, provider, mode, codeVerifier };
  }

  #prune() {
    const now = this.#now();
    for (const [state, { expiresAt }] of this.#pending) if (expiresAt <= now) this.#pending.delete(state);
  }
}

export type AuthCallbackAction =
  | { kind: 'exchange'; code: string }
  | { kind: 'legacy_token'; token: string }
  | { kind: 'error'; error: string }
  | {
      kind: 'drop';
      reason: 'token_in_code_callback' | 'code_missing' | 'code_in_legacy_callback' | 'token_missing';
    };

/** What a callback asks for, under the mode of its login. */
export function authCallbackAction(parsed: DesktopAuthCallback, mode: LoginMode): AuthCallbackAction {
  const { token, user, error, code, codeInvalid } = parsed;
  if (mode === 'device_code') {
    if (token || user) return { kind: 'drop', reason: 'token_in_code_callback' };
    if (error) return { kind: 'error', error };
    return code ? { kind: 'exchange', code } : { kind: 'drop', reason: 'code_missing' };
  }
  if (error) return { kind: 'error', error };
  if (code || codeInvalid) return { kind: 'drop', reason: 'code_in_legacy_callback' };
  return token ? { kind: 'legacy_token', token } : { kind: 'drop', reason: 'token_missing' };
}

type Words = readonly [zh: string, en: string];

const REFUSED: Words = ['登录没有生效', 'This sign-in was not accepted'];
const NOT_STARTED_HERE: Words = [
  '浏览器带回的登录不是从这个应用发起的。你的账号没有变化。要登录的话，请从应用内开始。',
  'The browser brought back a sign-in that this app did not start. Your account has not changed. To sign in, start from the app.',
];
const DETAILS: Readonly<Record<StateRefusal, Words>> = {
  state_missing: NOT_STARTED_HERE,
  state_unknown: NOT_STARTED_HERE,
  no_pending_login: [
    '应用没有在等待登录。你的账号没有变化。要登录的话，请从应用内重新开始。',
    'The app is not waiting for a sign-in. Your account has not changed. To sign in, start again from the app.',
  ],
  state_expired: [
    '这次登录用时过长，已失效。请从应用内重新登录。',
    'This sign-in took too long and has expired. Please sign in again from the app.',
  ],
  state_used: [
    '这次登录已经使用过一次。如果还没有登录，请从应用内重新开始。',
    'This sign-in was already used once. If you are not signed in, start again from the app.',
  ],
};

export function authCallbackRejectionMessage(reason: StateRefusal, locale: string) {
  const at = isChinese(locale) ? 0 : 1;
  return { message: REFUSED[at], detail: DETAILS[reason][at] };
}
