/** Signing in, and opening an account, with an e-mail address and a password. */
import { classifySignInFailure } from '../../../core-adapter/account/signInFailureCode.ts';
import { userLabel, userRecordOf } from '../../../core-adapter/account/userRecord.ts';
import {
  type AssistantRunCancelSettlement,
  requireSuccessfulAssistantRunCancellations,
} from '../../../core-adapter/run-stream/inFlightRuns.ts';
import { DESKTOP_DEVICE_OWNER_CONFLICT_CODE } from '../../../core-contracts/device-node/values.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { type SignInAnswer, WORDLESS_REFUSALS } from '../../../window-contract/requests/account.ts';
import type { RegisterCredentials } from '../../../window-contract/requests/credentialInputs.ts';
import {
  type AuthEndpoints,
  buildDesktopPasswordAuthRequest,
  describeUnknownError,
} from '../../shared/core-requests/desktopAuthIdentity.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';
import type { ProductContextHolder } from '../session/productContext.ts';
import type { AccountSession } from '../session/session.ts';
import { passwordAuthRefusal, passwordAuthRefusalLog } from './desktopSignInOptions.ts';
import { type NewSession, type SessionAdoption, SignInOvertaken } from './sessionAdoption.ts';

const TIMEOUT_MS = 10_000;

export interface PasswordSignInOptions {
  session: AccountSession;
  adoption: SessionAdoption;
  productContext: ProductContextHolder;
  store: Pick<KeyValueStore, 'set'>;
  /** Stops the answers in every conversation. */
  cancelRuns(source: 'auth_login' | 'auth_register'): Promise<AssistantRunCancelSettlement>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  endpoints: AuthEndpoints;
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
  log: Log;
}

const ACTIONS = {
  login: { source: 'auth_login', done: 'User logged in' },
  register: { source: 'auth_register', done: 'User registered' },
} as const;

export function createPasswordSignIn(options: PasswordSignInOptions) {
  const { session, adoption, productContext, log } = options;

  async function enter(action: keyof typeof ACTIONS, body: object): Promise<SignInAnswer> {
    const { source, done } = ACTIONS[action];
    const decision = session.decide();
    let signIn: NewSession;
    try {
      if (session.token() !== '') requireSuccessfulAssistantRunCancellations(await options.cancelRuns(source));
      const { url, init } = buildDesktopPasswordAuthRequest({ ...options, action, body });
      const { ok, status, data } = await options.fetchJson(url, { ...init, timeoutMs: TIMEOUT_MS });
      const answer = isRecord(data) ? data : {};
      const token = own(answer, 'token');
      if (!ok || typeof token !== 'string' || token.trim() === '') {
        log.warn(passwordAuthRefusalLog(action, status, data));
        return passwordAuthRefusal(status, data, WORDLESS_REFUSALS[action]);
      }
      signIn = { token: token.trim(), user: userRecordOf(own(answer, 'user')), decision };
      await adoption.store(signIn);
    } catch (error) {
      if (error instanceof SignInOvertaken) return overtaken(error);
      const message = describeUnknownError(error);
      if (action === 'login') log.error(`Auth login failed: ${message}`);
      const { afterCoreAccepted: _, ...failure } = classifySignInFailure(error, false);
      return { success: false, error: message, ...failure };
    }

    options.store.set('agentId', 'default');
    try {
      const user = await adoption.complete(signIn);
      productContext.tellWindow(user, { productContext: productContext.currentProductContext() });
      log.info(`${done}: ${userLabel(user)}`);
      return { success: true, ...(user && { user }) };
    } catch (error) {
      if (error instanceof SignInOvertaken) return overtaken(error);
      await adoption.rollBack(signIn, { productContext: null });
      return notCompleted(action, error);
    }
  }

  function notCompleted(action: string, error: unknown): SignInAnswer {
    const message = describeUnknownError(error);
    if (isRecord(error) && error['code'] === DESKTOP_DEVICE_OWNER_CONFLICT_CODE) {
      return { success: false, error: message, code: DESKTOP_DEVICE_OWNER_CONFLICT_CODE };
    }
    const { code, status } = classifySignInFailure(error, true);
    const http = status === undefined ? '' : ` (HTTP ${status})`;
    log.warn(`Sign-in (${action}) accepted by Core but not completed: ${code}${http}; local session cleared.`);
    return { success: false, error: message, code, ...(status !== undefined && { status }), afterCoreAccepted: true };
  }

  const overtaken = ({ message, code }: SignInOvertaken): SignInAnswer => ({ success: false, error: message, code });

  return {
    /** The one field takes an e-mail address or a user name. */
    handleAuthLogin: (username: string, password: string) => enter('login', { email: username.trim(), password }),
    handleAuthRegister({ email, password, name = '', emailCode, inviteCode }: RegisterCredentials) {
      const address = email.trim();
      return enter('register', {
        email: address,
        password,
        name: name.trim() || address.split('@', 1)[0] || address,
        ...(emailCode && { emailCode }),
        ...(inviteCode && { inviteCode }),
      });
    },
  };
}
