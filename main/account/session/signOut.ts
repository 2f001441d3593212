/** Signing out, here or everywhere, and the devices on which the account is signed in. */
import {
  type AssistantRunCancelSettlement,
  requireSuccessfulAssistantRunCancellations,
} from '../../../core-adapter/run-stream/inFlightRuns.ts';
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import type { SessionRequestAnswer } from '../../../window-contract/requests/account.ts';
import {
  type AccountRoute,
  type AuthEndpoints,
  describeAuthFailurePayload,
  describeUnknownError,
  desktopAuthAccountUrl,
} from '../../shared/core-requests/desktopAuthIdentity.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { noteFound } from '../../shared/platform/lostAnswers.ts';
import type { PendingRemoteSignOut } from './pendingRemoteSignOut.ts';
import type { AccountSession, Decision } from './session.ts';
import { type AccountSessionEnd, type AccountView, closeAccountView } from './sessionEnd.ts';

/** For each step of a sign-out that needs Core. */
export const LOGOUT_REMOTE_STEP_TIMEOUT_MS = 4_000;
const TIMEOUT_MS = 10_000;
/** This Core does not offer the route yet. */
const UNAVAILABLE = new Set([404, 405, 501]);
const NOT_SIGNED_IN: SessionRequestAnswer = { success: false, status: 401, error: 'Not signed in' };

export interface SignOutOptions {
  session: AccountSession;
  sessionEnd: Pick<AccountSessionEnd, 'clearLocalAuthSession'>;
  pendingSignOut: Pick<PendingRemoteSignOut, 'enqueue' | 'flush'>;
  /** Stops the answers in every conversation. */
  cancelRuns(source: 'auth_logout' | 'auth_logout_all'): Promise<AssistantRunCancelSettlement>;
  unregisterDesktopDevice(token: string): Promise<void>;
  accountViews(): readonly AccountView[];
  /** Runs that began behind a hidden window need this computer no longer. */
  forgetHiddenStarts(): void;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  endpoints: AuthEndpoints;
  env: Readonly<Record<string, string | undefined>>;
  log: Log;
  clock?: Clock;
}

type Settled<T> = { ok: true; value: T } | { ok: false; error: unknown };

/** Waits no longer than `ms`. The work goes on, and nobody hears how it ends. */
export async function withinOrSkip<T>(work: Promise<T>, ms: number, clock: Clock = systemClock): Promise<Settled<T>> {
  const late = Promise.withResolvers<never>();
  const stopTimer = clock.after(ms, () => late.reject(new Error(`timed out after ${ms} ms`)));
  try {
    return { ok: true, value: await Promise.race([work, late.promise]) };
  } catch (error) {
    return { ok: false, error };
  } finally {
    stopTimer();
  }
}

/** Has Core end the session of a token. Every HTTP status is an answer. */
export function createSessionRevocation({
  fetchJson,
  endpoints,
  env,
}: Pick<SignOutOptions, 'fetchJson' | 'endpoints' | 'env'>) {
  const ask = (token: string) => askCore(fetchJson, desktopAuthAccountUrl('logout', endpoints, env), 'POST', token);
  return {
    /** Rejects unless the token is worth nothing any more. */
    async revokeCoreSession(token: string): Promise<void> {
      const { ok, status, data } = await ask(token);
      if (!ok && status !== 401) throw new Error(describeAuthFailurePayload(status, data, 'VeskBrell sign-out failed'));
    },
    /** For a sign-out that is owed: it stays owed until Core has looked at it. */
    async revokeQueued(token: string): Promise<'done' | 'retry'> {
      const { status } = await ask(token);
      return status === 408 || status === 429 || status >= 500 ? 'retry' : 'done';
    },
  };
}

const askCore = (fetchJson: SignOutOptions['fetchJson'], url: string, method: string, token: string) =>
  fetchJson(url, {
    method,
    headers: { Accept: 'application/json', Authorization: `Bearer ${token}` },
    allowNonJson: true,
    timeoutMs: TIMEOUT_MS,
  });

export function createSignOut(options: SignOutOptions) {
  const { session, sessionEnd, pendingSignOut, unregisterDesktopDevice, accountViews, forgetHiddenStarts } = options;
  const { fetchJson, endpoints, env, log, clock = systemClock } = options;
  const { revokeCoreSession } = createSessionRevocation(options);

  const within = <T>(work: Promise<T>) => withinOrSkip(work, LOGOUT_REMOTE_STEP_TIMEOUT_MS, clock);

  async function cancelRuns(source: 'auth_logout' | 'auth_logout_all'): Promise<void> {
    requireSuccessfulAssistantRunCancellations(await options.cancelRuns(source));
  }

  async function closeViews(): Promise<void> {
    for (const view of accountViews()) await within(closeAccountView(view));
  }

  /** Whether Core took part in time. */
  async function remoteStep(work: Promise<void>, otherwise: string): Promise<boolean> {
    const settled = await within(work);
    if (!settled.ok) log.warn(`${otherwise}: ${describeUnknownError(settled.error)}`);
    return settled.ok;
  }

  async function leaveCore(token: string, decision: Decision): Promise<void> {
    await remoteStep(
      cancelRuns('auth_logout'),
      'Logout continues without Assistant Run reconciliation (Core unreachable?)',
    );
    // Whoever has signed in again by now keeps their views, and this computer as their device.
    if (decision.stands()) await closeViews();
    if (decision.stands()) {
      await remoteStep(unregisterDesktopDevice(token), 'Desktop device unlink skipped during logout');
    }
    const revoked = await remoteStep(revokeCoreSession(token), 'Core session revocation deferred during logout');
    if (!revoked) pendingSignOut.enqueue(token);
  }

  function handleAuthLogout(): Promise<{ success: true }> {
    forgetHiddenStarts();
    const decision = session.decide();
    session.leave(decision);
    return session.whileSigningOut(async () => {
      const token = session.token();
      if (token !== '') await leaveCore(token, decision);
      if (decision.stands()) sessionEnd.clearLocalAuthSession();
      log.info('User logged out');
      return { success: true };
    });
  }

  async function authSessionsRequest(
    route: AccountRoute,
    method: 'GET' | 'POST' | 'DELETE',
    fallback: string,
  ): Promise<SessionRequestAnswer> {
    const token = session.token();
    if (token === '') return NOT_SIGNED_IN;
    try {
      const url = desktopAuthAccountUrl(route, endpoints, env);
      const { ok, status, data } = await askCore(fetchJson, url, method, token);
      if (ok) return { success: true, status, payload: data };
      const error = describeAuthFailurePayload(status, data, fallback);
      return { success: false, status, unavailable: UNAVAILABLE.has(status), error };
    } catch (error) {
      return { success: false, status: 0, error: describeUnknownError(error) };
    }
  }

  async function handleAuthRevokeSession(sessionId: unknown): Promise<SessionRequestAnswer> {
    const id = String(sessionId ?? '').trim();
    if (!ID_FORMS.productSessionId.test(id)) return { success: false, status: 400, error: 'Invalid session id' };
    return authSessionsRequest({ session: id }, 'DELETE', 'Could not sign out that device');
  }

  /** Only Core can do that: without its word everything stays as it was. */
  async function handleAuthLogoutAllSessions(): Promise<SessionRequestAnswer> {
    forgetHiddenStarts();
    const token = session.token();
    if (token === '') return NOT_SIGNED_IN;
    const decision = session.decide();
    return session.whileSigningOut(async () => {
      try {
        await cancelRuns('auth_logout_all');
      } catch (error) {
        return { success: false, status: 0, error: describeUnknownError(error) };
      }
      // Another account's devices are not meant.
      if (!session.holds(token)) return NOT_SIGNED_IN;
      const answer = await authSessionsRequest('logout-all', 'POST', 'Could not sign out all devices');
      if (!answer.success && !(await hasEnded(answer))) return answer;
      if (session.leave(decision)) await closeViews();
      if (decision.stands()) sessionEnd.clearLocalAuthSession();
      log.info('User signed out on all devices');
      return answer.success ? answer : { success: true, status: 200 };
    });
  }

  /** Where the answer was lost: a session that ended with all others is refused. */
  async function hasEnded({ status = 0 }: SessionRequestAnswer): Promise<boolean> {
    if (status > 0 && status < 500) return false;
    const now = await authSessionsRequest('sessions', 'GET', '');
    if (now.success || now.status === 401) noteFound();
    return now.status === 401;
  }

  return {
    handleAuthLogout,
    handleAuthSessions: () => authSessionsRequest('sessions', 'GET', 'Could not read your signed-in devices'),
    handleAuthRevokeSession,
    handleAuthLogoutAllSessions,
    /** For who clears all that is kept here: Core hears now of this session's end, and of those that are owed. */
    endAtCore() {
      pendingSignOut.enqueue(session.token());
      return within(pendingSignOut.flush());
    },
    /** The last run ended before a sign-out did: it ends now. False when there was none. */
    finishInterrupted(): boolean {
      if (!session.wasLeaving()) return false;
      pendingSignOut.enqueue(session.token());
      session.forget();
      log.info('User logged out');
      return true;
    },
  };
}
