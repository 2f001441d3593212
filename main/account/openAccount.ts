/** The account as one piece of the hub: who is signed in, how that begins and ends, and what it lets them ask of Core. */
import { coreUserCooldown } from '../../core-adapter/core-access/coreUserCooldown.ts';
import type { AssistantRunCancelSettlement } from '../../core-adapter/run-stream/inFlightRuns.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import {
  type AuthResponseObserver,
  fetchJson as hubFetchJson,
  setAuthResponseObserver as setHubAuthResponseObserver,
} from '../shared/core-requests/fetchJson.ts';
import { createCoarseDeviceModelSource, readMacHardwareProfile } from '../shared/platform/coarseDeviceModel.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import type { Secrets } from '../shared/stores/secrets.ts';
import { createAccountProfileReader } from './pages/accountProfile.ts';
import { createAccountRequests } from './pages/accountRequests.ts';
import { type AdminRequestsOptions, createAdminRequests } from './pages/adminRequests.ts';
import { createBillingRequests } from './pages/billingRequests.ts';
import { createContentReports } from './pages/contentReports.ts';
import { createModelRequests } from './pages/modelRequests.ts';
import { createTokenUsage } from './pages/tokenUsage.ts';
import { createNetworkRecoveryWatch } from './session/networkRecoveryWatch.ts';
import { createPendingRemoteSignOut, storedSignOuts } from './session/pendingRemoteSignOut.ts';
import { createProductContext, type ProductContextOptions } from './session/productContext.ts';
import { ProductContextRefreshGate } from './session/productContextGate.ts';
import { createRevocationAlert, type RevocationAlertOptions } from './session/revocationAlert.ts';
import { createAccountSession } from './session/session.ts';
import { createAccountSessionEnd } from './session/sessionEnd.ts';
import type { SessionEndReason } from './session/sessionEndSignal.ts';
import { createSessionRevocation, createSignOut, type SignOutOptions } from './session/signOut.ts';
import { type AuthCallbackOptions, createAuthCallback } from './sign-in/authCallback.ts';
import { createBrowserSignIn } from './sign-in/browserSignIn.ts';
import { type CallbackListenerOptions, createCallbackListener } from './sign-in/callbackListener.ts';
import { DesktopLoginStates } from './sign-in/desktopLoginStates.ts';
import { readDesktopBetaPolicy, requestDesktopSignupEmailCode } from './sign-in/desktopSignupEmailCode.ts';
import { createPasswordSignIn } from './sign-in/passwordSignIn.ts';
import { createSessionAdoption, type SessionAdoptionOptions } from './sign-in/sessionAdoption.ts';

/** What it asks of the application around the hub. */
export interface AccountPlatform {
  window: AuthCallbackOptions['window'] & { visible(): boolean };
  openInBrowser(url: string): Promise<void>;
  /** Reach a person who does not look at the window. */
  notices: Pick<RevocationAlertOptions, 'setBadge' | 'notificationsSupported' | 'showNotification'>;
  isOnline(): boolean;
  /** Calls whenever the computer wakes from sleep. Gives back what ends it. */
  onWake(listener: () => void): () => void;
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
  extends Pick<SessionAdoptionOptions, 'registerDesktopDevice' | 'notifySessionEnded'>,
    Pick<ProductContextOptions, 'lifetime' | 'forgetRunsAndTasks' | 'refreshVaultWatchers'>,
    Pick<SignOutOptions, 'unregisterDesktopDevice' | 'accountViews' | 'forgetHiddenStarts'>,
    Pick<AuthCallbackOptions, 'deviceId'> {
  store: KeyValueStore;
  secrets: Secrets;
  /** Stops the answers in every conversation. */
  cancelRuns(
    source: 'auth_login' | 'auth_register' | 'auth_logout' | 'auth_logout_all',
  ): Promise<AssistantRunCancelSettlement>;
  /** Ends uploads, and lets go of the folders and files that were granted for attachments. */
  forgetAttachments(): void;
  sendToRenderer: ProductContextOptions['sendToRenderer'] & AdminRequestsOptions['sendToRenderer'];
  bases?: typeof CORE_REQUEST_BASES;
  fetchJson?: typeof hubFetchJson;
  setAuthResponseObserver?(observer: AuthResponseObserver | null): void;
  cooldown?: ProductContextOptions['cooldown'];
}

export type Account = ReturnType<typeof openAccount>;

export function openAccount(platform: AccountPlatform, hub: AccountHub) {
  const { bases = CORE_REQUEST_BASES, fetchJson = hubFetchJson, cooldown = coreUserCooldown } = hub;
  const { setAuthResponseObserver = setHubAuthResponseObserver } = hub;
  const { window, locale, clock = systemClock, log } = platform;
  const bffBaseUrl = bases.bff;
  const coreBaseUrl = bases.gateway;
  const endpoints = { coreBaseUrl, bffBaseUrl };
  const now = () => clock.now();

  const session = createAccountSession({
    ...hub,
    onForgotten(token) {
      admin.forgetStepUp(token);
      hub.forgetAttachments();
    },
  });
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

  const pendingSignOut = createPendingRemoteSignOut({
    store: storedSignOuts(hub.secrets),
    revoke: createSessionRevocation({ ...platform, fetchJson, endpoints }).revokeQueued,
    log,
    clock,
  });
  const networkWatch = createNetworkRecoveryWatch({
    ...platform,
    onRecovered() {
      productContext.networkRecovered();
      return pendingSignOut.flush();
    },
    clock,
  });
  let stopWaking = () => {};

  /** Settles when all that was allowed under the sessions that have ended is gone. */
  let isHeard: Promise<unknown> = Promise.resolve();
  function notifySessionEnded(reason: SessionEndReason): Promise<void> {
    const heard = hub.notifySessionEnded(reason);
    isHeard = Promise.allSettled([isHeard, heard]);
    return heard;
  }

  const revocationAlert = createRevocationAlert({ ...platform.notices, language: locale, log });
  const sessionEnd = createAccountSessionEnd({
    ...hub,
    session,
    productContext,
    revocationAlert,
    notifySessionEnded,
    log,
  });
  setAuthResponseObserver(sessionEnd.handleAuthResponseFailure);

  // Looked up at each call: others wrap it.
  const fetch: typeof globalThis.fetch = (...request) => globalThis.fetch(...request);
  const admin = createAdminRequests({
    ...hub,
    session,
    fetchJson,
    fetch,
    bffBaseUrl,
    startSso: provider => browserSignIn.handleAuthStartOAuth(provider, null, true),
    clock,
  });

  const shared = {
    ...platform,
    ...hub,
    clock,
    session,
    // Nothing begins anew meanwhile.
    cancelRuns: (source: Parameters<AccountHub['cancelRuns']>[0]) =>
      session.whileSigningOut(() => hub.cancelRuns(source)),
    sessionEnd,
    productContext,
    pendingSignOut,
    adoption: createSessionAdoption({
      ...hub,
      session,
      productContext,
      notifySessionEnded,
      queueSignOut: pendingSignOut.enqueue,
      earlierEndsHeard: () => isHeard,
    }),
    completeAdminSso: admin.completeAdminSso,
    adminSsoFailed: admin.adminSsoFailed,
    loginStates,
    adminSsoStates: new Set<string>(),
    listener,
    fetchJson,
    bffBaseUrl,
    coreBaseUrl,
    endpoints,
  };
  const callbacks = createAuthCallback({ ...shared, ...profile, deviceModel: deviceModel.current });
  const browserSignIn = createBrowserSignIn(shared);
  const signOut = createSignOut(shared);
  const strangers = { coreBaseUrl, clock, fetch };

  return {
    session,
    productContext,
    profile,
    deviceModel,
    passwordSignIn: createPasswordSignIn(shared),
    browserSignIn,
    signup: {
      requestEmailCode: (email: unknown) => requestDesktopSignupEmailCode(email, strangers),
      readBetaPolicy: () => readDesktopBetaPolicy(strangers),
    },
    signOut,
    /** Sign-outs that Core has not heard of yet. */
    pendingSignOut,
    /** Ends the session on this computer alone. */
    clearLocalAuthSession: () => sessionEnd.clearLocalAuthSession(),
    /** For who learns by another way than `fetchJson` that Core has ended the session of a token. */
    handlePushedRevocation: sessionEnd.handlePushedRevocation,
    revocationAlert,
    accountRequests: createAccountRequests({ ...shared, ...profile }),
    tokenUsage: createTokenUsage(shared),
    billingRequests: createBillingRequests(shared),
    modelRequests: createModelRequests(shared),
    admin,
    contentReportsRequest: createContentReports(shared),
    handleDeepLink: callbacks.handleDeepLink,
    /** Once the main window is there: links that came earlier have waited for it. */
    start(): void {
      const wasLeaving = signOut.finishInterrupted();
      // What the session allowed may have outlived that run too. The other services start in this same turn.
      if (wasLeaving) queueMicrotask(() => void notifySessionEnded('logout'));
      void deviceModel.resolve();
      networkWatch.start();
      stopWaking = platform.onWake(networkWatch.resumed);
      void pendingSignOut.flush();
      callbacks.windowAttached();
    },
    stop(): void {
      stopWaking();
      networkWatch.stop();
      pendingSignOut.stop();
      setAuthResponseObserver(null);
      listener.stopOAuthCallbackServer();
    },
  };
}
