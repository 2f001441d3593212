/** Starts a sign-in with Google, Microsoft or Apple in the system's browser. */
import { coreTargetOfUrl } from '../../../core-adapter/core-access/coreEndpoints.ts';
import { webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import { SIGN_IN_DEEP_LINK } from '../../../core-contracts/account/values.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { coreErrorMessage } from '../../../shared/coreErrorBody.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { https } from '../../../shared/reading/values.ts';
import type { SignInOptions } from '../../../window-contract/requests/account.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import {
  type AuthEndpoints,
  describeUnknownError,
  resolveDesktopAuthRealmMode,
} from '../../shared/core-requests/desktopAuthIdentity.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { isSignInProvider, returnToWithState, type SignInProvider } from './callbackAddress.ts';
import type { CallbackListener } from './callbackListener.ts';
import {
  buildDeviceCodeStartRequest,
  deviceCodeFailureMessage,
  interpretDeviceCodeStart,
} from './desktopDeviceCodeLogin.ts';
import type { DesktopLoginStates } from './desktopLoginStates.ts';
import { resolveDesktopSignInOptions, THIRD_PARTY_SIGN_IN_WEB_ONLY_ERROR } from './desktopSignInOptions.ts';

const OPTIONS_KEPT_MS = 30_000;
const TIMEOUT_MS = 10_000;
const ADDRESS_MAX = 16_384;

export interface BrowserSignInOptions {
  loginStates: DesktopLoginStates;
  /** The states of sign-ins that an administrator started to prove who they are. */
  adminSsoStates: Set<string>;
  listener: CallbackListener;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  openInBrowser(url: string): Promise<void>;
  deviceId(): string;
  locale(): string;
  endpoints: AuthEndpoints;
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
  log: Log;
  clock?: Clock;
}

const NAMES: Readonly<Record<SignInProvider, string>> = { google: 'Google', microsoft: 'Microsoft', apple: 'Apple' };

export function createBrowserSignIn(options: BrowserSignInOptions) {
  const { loginStates, adminSsoStates, listener, fetchJson, endpoints, platform, env, log } = options;
  const { clock = systemClock } = options;
  const { coreBaseUrl, bffBaseUrl } = endpoints;
  let loginOptionsCache: { at: number; options: SignInOptions } | null = null;

  async function handleAuthLoginOptions(): Promise<SignInOptions> {
    if (loginOptionsCache && Math.abs(clock.now() - loginOptionsCache.at) < OPTIONS_KEPT_MS)
      return loginOptionsCache.options;
    const resolved = await resolveDesktopSignInOptions({ coreBaseUrl, fetchJson });
    loginOptionsCache = { at: clock.now(), options: resolved };
    return resolved;
  }

  /** Answers once the browser was asked to open. Never throws. */
  async function handleAuthStartOAuth(
    provider: unknown,
    inviteCode: string | null = null,
    adminStepUp = false,
  ): Promise<IpcAnswer> {
    if (!isSignInProvider(provider)) return refused('Unsupported sign-in provider');
    if ((await handleAuthLoginOptions()).thirdPartySignIn === 'web_only')
      return refused(THIRD_PARTY_SIGN_IN_WEB_ONLY_ERROR);
    let state = '';
    try {
      const login = loginStates.begin(provider);
      state = login.state;
      const error =
        (await startDeviceCodeLogin(provider, state, login.codeChallenge)) ??
        (await openAtProvider(provider, state, inviteCode, adminStepUp));
      if (error === null) return { success: true };
      cancelLoginState(state);
      return refused(error);
    } catch (error) {
      cancelLoginState(state);
      const message = withoutQueries(describeUnknownError(error));
      log.error(`OAuth start failed for ${provider}: ${message}`);
      const isWordless = error instanceof Error && error.message.trim() === '';
      return refused(isWordless ? 'Failed to open browser sign-in flow' : message);
    }
  }

  /** Tells Core of the sign-in that is to come. Answers why it may not, or null. */
  async function startDeviceCodeLogin(
    provider: SignInProvider,
    state: string,
    codeChallenge: string,
  ): Promise<string | null> {
    if (resolveDesktopAuthRealmMode(env) !== 'desktop') {
      loginStates.markLegacy(state);
      log.info('Browser sign-in uses the legacy callback shape (VESKBRELL_DESKTOP_AUTH_REALM=web).');
      return null;
    }
    const failure = (code = '', status = 0) => deviceCodeFailureMessage(code, options.locale(), status);
    let request: ReturnType<typeof buildDeviceCodeStartRequest>;
    try {
      const deviceId = options.deviceId();
      request = buildDeviceCodeStartRequest({ coreBaseUrl, state, codeChallenge, deviceId, provider, platform, env });
    } catch (error) {
      log.warn(`Device-code sign-in could not start: ${describeUnknownError(error)}`);
      return failure();
    }
    let answer: JsonAnswer;
    try {
      answer = await fetchJson(request.url, { ...request.init, timeoutMs: TIMEOUT_MS });
    } catch (error) {
      log.warn(`Device-code sign-in start failed: ${describeUnknownError(error)}`);
      return failure();
    }
    const outcome = interpretDeviceCodeStart(answer.ok, answer.status, answer.data);
    if (outcome.kind === 'started') return null;
    if (outcome.kind === 'legacy') {
      loginStates.markLegacy(state);
      log.info(
        'Core has no device-code sign-in route (VESK_CORE_AUTH_DEVICE_CODE off): this sign-in uses the legacy callback shape.',
      );
      return null;
    }
    const { code, status } = outcome;
    log.warn(`Device-code sign-in start refused: ${code || 'unknown'} (HTTP ${status})`);
    return failure(code, status);
  }

  async function openAtProvider(
    provider: SignInProvider,
    state: string,
    inviteCode: string | null,
    adminStepUp: boolean,
  ): Promise<string | null> {
    const returnTo = returnToWithState(await returnAddress(), state);
    if (adminStepUp) {
      for (const old of adminSsoStates) if (loginStates.modeOf(old) === null) adminSsoStates.delete(old);
      adminSsoStates.add(state);
    }
    const path = webAuthRoutes.providerConfig.path({
      provider,
      return_to: returnTo,
      ...(inviteCode && { invite_code: inviteCode }),
      ...(adminStepUp && { admin_step_up: '1' }),
    });
    const { ok, data } = await fetchJson(bffBaseUrl + path, { timeoutMs: TIMEOUT_MS });
    const config = isRecord(data) ? data : {};
    const address = ok && own(config, 'configured') ? browserAddress(own(config, 'authUrl')) : undefined;
    if (address === undefined) {
      const reason = own(config, 'error');
      const told = typeof reason === 'string' && reason !== '' ? reason : reason && coreErrorMessage(config);
      return told ? withoutQueries(String(told)) : `${NAMES[provider]} sign-in is not enabled on this deployment yet.`;
    }
    await options.openInBrowser(address);
    return null;
  }

  async function returnAddress(): Promise<string> {
    try {
      const returnTo = await listener.startOAuthCallbackServer();
      listener.scheduleOAuthCallbackServerClose();
      return returnTo;
    } catch (error) {
      const message = describeUnknownError(error);
      log.warn(`Local OAuth callback unavailable, falling back to app protocol: ${message}`);
      return SIGN_IN_DEEP_LINK;
    }
  }

  function cancelLoginState(state: string) {
    loginStates.cancel(state);
    adminSsoStates.delete(state);
    listener.scheduleOAuthCallbackServerClose();
  }

  return { handleAuthLoginOptions, handleAuthStartOAuth };
}

const refused = (error: string): IpcAnswer => ({ success: false, error });

/** Where Core may send the browser: a page on the web, or one of a Core on this computer. It opens just as it was read. */
function browserAddress(value: unknown): string | undefined {
  const url = typeof value === 'string' && value.length <= ADDRESS_MAX ? URL.parse(value) : null;
  if (!url) return undefined;
  const isLocal = url.protocol === 'http:' && coreTargetOfUrl(url.href) === 'local';
  return isLocal || https(ADDRESS_MAX)(url.href) ? url.href : undefined;
}

/** The state and the invite code travel in queries, and a failed request names its whole address. */
const withoutQueries = (text: string): string =>
  text.replace(/([a-z][a-z0-9+.-]*:\/\/[^\s?#]*)[?#]\S*?(?=:?(?:\s|$))/gi, '$1');
