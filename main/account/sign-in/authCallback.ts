/**
 * What becomes of a browser that comes back. A callback counts only with the state of a sign-in that this process started
 * and still waits for; all others change nothing.
 */
import { type UserRecord, userLabel, userRecordOf } from '../../../core-adapter/account/userRecord.ts';
import {
  type AssistantRunCancelSettlement,
  requireSuccessfulAssistantRunCancellations,
} from '../../../core-adapter/run-stream/inFlightRuns.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../../shared/deadline.ts';
import type { Log } from '../../../shared/log.ts';
import { describeUnknownError } from '../../shared/core-requests/desktopAuthIdentity.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { createFloodGuard } from '../../shared/platform/floodGuard.ts';
import type { ProductContextHolder } from '../session/productContext.ts';
import type { AccountSession, Decision } from '../session/session.ts';
import { accountSwitchDialogOptions, adoptAuthCallbackToken } from './accountSwitch.ts';
import {
  parseDesktopAuthCallback,
  readAdminSsoReturn,
  type SignInProvider,
  sanitizeDesktopAuthCallbackSource,
} from './callbackAddress.ts';
import type { CallbackListener } from './callbackListener.ts';
import {
  buildDeviceCodeExchangeRequest,
  deviceCodeFailureMessage,
  interpretDeviceCodeExchange,
  isDeviceCodeFailure,
} from './desktopDeviceCodeLogin.ts';
import {
  authCallbackAction,
  authCallbackRejectionMessage,
  type DesktopLoginStates,
  type StateRefusal,
} from './desktopLoginStates.ts';
import { type NewSession, type SessionAdoption, SignInOvertaken } from './sessionAdoption.ts';

const EXCHANGE_TIMEOUT_MS = 15_000;
const NOTICE_EVERY_MS = 30_000;

export interface MessageBox {
  type: 'info' | 'warning';
  title?: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  cancelId?: number;
  noLink?: boolean;
}

export interface AuthCallbackOptions {
  session: AccountSession;
  adoption: SessionAdoption;
  productContext: ProductContextHolder;
  loginStates: DesktopLoginStates;
  adminSsoStates: Set<string>;
  listener: Pick<CallbackListener, 'scheduleOAuthCallbackServerClose'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  fetchUserProfile(token: string): Promise<UserRecord | null>;
  cancelRuns(source: 'auth_login'): Promise<AssistantRunCancelSettlement>;
  /**
   * Turns an administrator's grant into their second sign-in. `adopted` tells whether the token became this computer's
   * session; when it did not, the second sign-in is void, whichever of the two ends first.
   */
  completeAdminSso(token: string, grant: string, error: string, adopted: Promise<boolean>): Promise<unknown>;
  /** For the console, which waits for the browser too. */
  adminSsoFailed(code: string): void;
  window: {
    bringToFront(): void;
    /** Answers the index of the button. */
    ask(box: MessageBox): Promise<number>;
    /** Shows a box without bringing the window forward: any page can cause one. */
    notify(box: MessageBox): Promise<unknown>;
  };
  deviceId(): string;
  deviceModel(): string | null;
  locale(): string;
  coreBaseUrl: string;
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
  log: Log;
  clock?: Clock;
}

export interface CallbackAnswer {
  success: boolean;
  error?: string;
}

/** What a callback's work needs to know of it. */
interface Returned {
  provider: SignInProvider;
  /** The address without its secrets. */
  source: string;
  decision: Decision;
  /** Of an administrator who came to prove who they are. */
  adminReturn: ReturnType<typeof readAdminSsoReturn> | null;
}

export function createAuthCallback(options: AuthCallbackOptions) {
  const { session, adoption, productContext, loginStates, adminSsoStates, listener, fetchJson, log } = options;
  const { fetchUserProfile, completeAdminSso, window, locale, clock = systemClock } = options;
  let nextNotice: Deadline | null = null;
  // Any page can make up callbacks, as many as it likes.
  const mayLog = createFloodGuard({
    perMinute: 20,
    note: more => log.warn(`${more} more auth callback(s) were dropped.`),
    clock,
  });
  const dropped = (line: string) => void (mayLog() && log.warn(line));
  /** Callbacks that came before there was a window to ask the person in. */
  let pendingAuthCallbacks: string[] | null = [];

  function handleDeepLink(link: unknown): CallbackAnswer {
    const address = String(link ?? '').trim();
    if (address === '') return refused('Empty callback URL');
    if (!pendingAuthCallbacks) return handleAuthCallback(address);
    pendingAuthCallbacks.push(address);
    return { success: true };
  }

  /** The window is there: callbacks that waited for it are handled now. */
  function windowAttached(): void {
    const waiting = pendingAuthCallbacks ?? [];
    pendingAuthCallbacks = null;
    for (const address of waiting) handleAuthCallback(address);
  }

  /** Synchronous up to the answer, so that a state is taken once however often its callback comes. */
  function handleAuthCallback(address: string): CallbackAnswer {
    const parsed = parseDesktopAuthCallback(address);
    if (!parsed) {
      dropped('Deep link ignored: not veskbrell://auth/callback (no other veskbrell:// action exists).');
      return refused('Unsupported VeskBrell link');
    }
    const source = sanitizeDesktopAuthCallbackSource(address);
    const { state = '' } = parsed;
    if (loginStates.modeOf(state) === 'device_code' && (parsed.token || parsed.user)) {
      dropped(
        `Auth callback dropped (token_in_code_callback): a device-code sign-in never accepts a token in the callback: ${source}`,
      );
      return refused('This sign-in callback carried a token and was dropped. VeskBrell only accepts a one-time code.');
    }
    const adminReturn = adminSsoStates.delete(state) ? readAdminSsoReturn(address) : null;
    const verdict = loginStates.consume(state);
    listener.scheduleOAuthCallbackServerClose();
    if (!verdict.ok) {
      dropped(`Auth callback dropped (${verdict.reason}): ${source}`);
      noticeAuthCallbackRejected(verdict.reason);
      return refused(authCallbackRejectionMessage(verdict.reason, 'en').detail);
    }

    const provider = parsed.provider ?? verdict.provider;
    const returned = { provider, source, decision: session.decide(), adminReturn };
    const action = authCallbackAction(parsed, verdict.mode);
    switch (action.kind) {
      case 'error': {
        const { error } = action;
        const message = isDeviceCodeFailure(error) ? deviceCodeFailureMessage(error, locale()) : error;
        // A tab of an earlier try that is closed now says nothing of the one that the person is at.
        if (!verdict.isOvertaken || adminReturn) sendAuthCallbackError(message, returned);
        log.warn(`Auth callback returned error: ${returned.provider} ${describeUnknownError(error)}`);
        return refused(message);
      }
      case 'drop': {
        log.warn(`Auth callback dropped (${action.reason}): ${source}`);
        const message = deviceCodeFailureMessage('', locale());
        sendAuthCallbackError(message, returned);
        return refused(action.reason === 'token_missing' ? 'Missing auth token in callback URL' : message);
      }
      case 'exchange':
        exchangeDeviceCode({ code: action.code, codeVerifier: verdict.codeVerifier, state }, returned).catch(error =>
          log.warn(`Device-code sign-in failed: ${describeUnknownError(error)}`),
        );
        return { success: true };
      case 'legacy_token':
        log.warn(
          `Auth callback in the legacy shape (token in the callback URL; Core device-code sign-in is off): ${source}`,
        );
        void adoptSignInToken(action.token, userRecordOf(parsed.user), returned);
        return { success: true };
    }
  }

  async function exchangeDeviceCode(
    login: { code: string; codeVerifier: string; state: string },
    returned: Returned,
  ): Promise<void> {
    const { adminReturn } = returned;
    const { coreBaseUrl, platform, env } = options;
    const failed = (code = '', status = 0) => {
      // Of a sign-in that the person has given up for another they need not hear.
      if (returned.decision.stands()) sendAuthCallbackError(deviceCodeFailureMessage(code, locale(), status), returned);
    };
    let answer: JsonAnswer;
    try {
      const device = { deviceId: options.deviceId(), deviceModel: options.deviceModel() };
      const { url, init } = buildDeviceCodeExchangeRequest({ ...login, ...device, coreBaseUrl, platform, env });
      answer = await fetchJson(url, { ...init, timeoutMs: EXCHANGE_TIMEOUT_MS });
    } catch (error) {
      log.warn(`Device-code exchange failed: ${describeUnknownError(error)}`);
      failed();
      return;
    }
    const outcome = interpretDeviceCodeExchange(answer.ok, answer.status, answer.data);
    if (outcome.kind === 'failed') {
      const { code, status } = outcome;
      log.warn(`Device-code exchange refused: ${code || 'unknown'} (HTTP ${status})`);
      failed(code, status);
      return;
    }
    const adopted = adoptSignInToken(outcome.token, userRecordOf(outcome.user), returned);
    if (adminReturn) await completeAdminSso(outcome.token, adminReturn.grant, adminReturn.error, adopted);
  }

  /** Whether the token became the session. Never rejects. */
  async function adoptSignInToken(
    token: string,
    callbackUser: UserRecord | null,
    returned: Returned,
  ): Promise<boolean> {
    let adopted = false;
    try {
      // Another decision has taken effect: who is signed in by now is not to be asked about this one.
      if (!returned.decision.stands()) throw adoption.discard(token);
      const outcome = await adoptAuthCallbackToken(token, callbackUser, {
        current: () => ({ signedIn: session.token() !== '', user: session.user() }),
        fetchProfile: fetchUserProfile,
        confirmSwitch: confirmAccountSwitch,
        async adopt(token, user, { switching }) {
          // To switch is a decision of its own, made just now.
          const decision = switching ? session.decide() : returned.decision;
          adopted = await adoptCallbackSession({ token, user, decision }, returned.source, switching);
        },
        log,
      });
      // Nobody wants the session that Core has opened.
      if (outcome === 'switch_cancelled') adoption.discard(token);
    } catch (error) {
      log.warn(`Auth callback adoption failed: ${describeUnknownError(error)}`);
    }
    return adopted;
  }

  async function confirmAccountSwitch(current: UserRecord | null, next: UserRecord | null): Promise<boolean> {
    window.bringToFront();
    return (await window.ask(accountSwitchDialogOptions(current, next, locale()))) === 1;
  }

  async function adoptCallbackSession(signIn: NewSession, source: string, switching: boolean): Promise<boolean> {
    if (switching && session.token() !== '') {
      requireSuccessfulAssistantRunCancellations(await options.cancelRuns('auth_login'));
    }
    await adoption.store(signIn);
    try {
      const user = await adoption.complete(signIn, fetchUserProfile);
      productContext.tellWindow(user, { source, productContext: productContext.currentProductContext() });
      window.bringToFront();
      log.info(`Auth callback ${switching ? 'switched account' : 'signed in'}: ${userLabel(user)}`);
      return true;
    } catch (error) {
      if (error instanceof SignInOvertaken) throw error;
      const message = describeUnknownError(error);
      log.warn(`Auth callback device registration failed: ${message}`);
      await adoption.rollBack(signIn, { error: message, source });
      return false;
    }
  }

  /** On the sign-in screen. Who is signed in stays signed in. */
  function sendAuthCallbackError(error: string, { provider, source, adminReturn }: Returned): void {
    productContext.tellWindow(session.token() === '' ? null : session.user(), { error, provider, source });
    if (adminReturn) options.adminSsoFailed(adminReturn.error);
  }

  function noticeAuthCallbackRejected(reason: StateRefusal): void {
    if (timeLeft(clock, nextNotice) > 0) return;
    nextNotice = deadlineIn(clock, NOTICE_EVERY_MS);
    const words = authCallbackRejectionMessage(reason, locale());
    window.notify({ type: 'info', ...words, buttons: ['OK'], defaultId: 0 }).catch(() => {});
  }

  return { handleDeepLink, handleAuthCallback, windowAttached };
}

const refused = (error: string): CallbackAnswer => ({ success: false, error });
