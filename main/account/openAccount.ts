/** Sign-in as one piece of the hub: who is signed in, the ways to become it, and what Core says of the session. */
import { coreUserCooldown } from '../../core-adapter/core-access/coreUserCooldown.ts';
import type { AssistantRunCancelSettlement } from '../../core-adapter/run-stream/inFlightRuns.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { CORE_REQUEST_BASES } from '../ipc/coreAddresses.ts';
import { fetchJson as hubFetchJson } from '../ipc/fetchJson.ts';
import type { KeyValueStore } from '../ipc/keyValueStore.ts';
import type { Secrets } from '../ipc/secrets.ts';
import { createAccountProfileReader } from './accountProfile.ts';
import { type AuthCallbackOptions, createAuthCallback } from './authCallback.ts';
import { createBrowserSignIn } from './browserSignIn.ts';
import { type CallbackListenerOptions, createCallbackListener } from './callbackListener.ts';
import { createCoarseDeviceModelSource, readMacHardwareProfile } from './coarseDeviceModel.ts';
import { DesktopLoginStates } from './desktopLoginStates.ts';
import { readDesktopBetaPolicy, requestDesktopSignupEmailCode } from './desktopSignupEmailCode.ts';
import { createPasswordSignIn } from './passwordSignIn.ts';
import { createProductContext, type ProductContextOptions } from './productContext.ts';
import { ProductContextRefreshGate } from './productContextGate.ts';
import { createAccountSession } from './session.ts';
import { createSessionAdoption, type SessionAdoptionOptions } from './sessionAdoption.ts';

/** What it asks of the application around the hub. */
export interface AccountPlatform {
  window: AuthCallbackOptions['window'] & { visible(): boolean };
  openInBrowser(url: string): Promise<void>;
  /** The language of boxes and messages. */
  locale(): string;
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
  cpuModel(): string;
  log: Log;
  /** Where the browser comes back to. */
  callbackAddress?: CallbackListenerOptions['address'];
  clock?: Clock;
}

/** What it asks of the hub's other services. */
export interface AccountHub
  extends Pick<SessionAdoptionOptions, 'registerDesktopDevice' | 'notifySessionEnded' | 'queueSignOut'>,
    Pick<ProductContextOptions, 'lifetime' | 'forgetRunsAndTasks' | 'refreshVaultWatchers' | 'sendToRenderer'>,
    Pick<AuthCallbackOptions, 'deviceId' | 'completeAdminSso'> {
  store: KeyValueStore;
  secrets: Secrets;
  /** Stops the answers in every conversation. */
  cancelRuns(source: 'auth_login' | 'auth_register'): Promise<AssistantRunCancelSettlement>;
  bases?: typeof CORE_REQUEST_BASES;
  fetchJson?: typeof hubFetchJson;
  cooldown?: ProductContextOptions['cooldown'];
}

export type Account = ReturnType<typeof openAccount>;

export function openAccount(platform: AccountPlatform, hub: AccountHub) {
  const { bases = CORE_REQUEST_BASES, fetchJson = hubFetchJson, cooldown = coreUserCooldown } = hub;
  const { window, locale, clock = systemClock, log } = platform;
  const bffBaseUrl = bases.bff;
  const coreBaseUrl = bases.gateway;
  const now = () => clock.now();

  const session = createAccountSession(hub);
  const productContext = createProductContext({
    ...hub,
    session,
    fetchJson,
    bffBaseUrl,
    cooldown,
    gate: new ProductContextRefreshGate({ now }),
    windowVisible: window.visible,
  });
  const profile = createAccountProfileReader({ fetchJson, bffBaseUrl, log });
  const deviceModel = createCoarseDeviceModelSource({ ...platform, readHardwareProfile: readMacHardwareProfile });
  const loginStates = new DesktopLoginStates({ now });
  const listener = createCallbackListener({
    loginStates,
    receive: callback => callbacks.handleAuthCallback(callback),
    locale,
    ...(platform.callbackAddress && { address: platform.callbackAddress }),
    log,
    clock,
  });

  const shared = {
    ...platform,
    ...hub,
    clock,
    session,
    productContext,
    adoption: createSessionAdoption({ ...hub, session, productContext }),
    loginStates,
    adminSsoStates: new Set<string>(),
    listener,
    fetchJson,
    coreBaseUrl,
    endpoints: { coreBaseUrl, bffBaseUrl },
  };
  const callbacks = createAuthCallback({ ...shared, ...profile, deviceModel: deviceModel.current });

  // Looked up at each call: others wrap it.
  const strangers = {
    coreBaseUrl,
    clock,
    fetch: (...request: Parameters<typeof fetch>) => globalThis.fetch(...request),
  };
  return {
    session,
    productContext,
    profile,
    deviceModel,
    passwordSignIn: createPasswordSignIn(shared),
    browserSignIn: createBrowserSignIn(shared),
    signup: {
      requestEmailCode: (email: unknown) => requestDesktopSignupEmailCode(email, strangers),
      readBetaPolicy: () => readDesktopBetaPolicy(strangers),
    },
    handleDeepLink: callbacks.handleDeepLink,
    /** Once the main window is there: links that came earlier have waited for it. */
    start(): void {
      void deviceModel.resolve();
      callbacks.windowAttached();
    },
    stop: listener.stopOAuthCallbackServer,
  };
}
