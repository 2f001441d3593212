/** The end of the session on this computer: by the person, or because Core has ended it. */
import {
  type AuthSessionInvalidation,
  classifyAuthSessionFailure,
} from '../../../core-adapter/account/authSessionFailure.ts';
import type { Log } from '../../../shared/log.ts';
import type { ProductContextHolder } from './productContext.ts';
import type { RevocationAlert } from './revocationAlert.ts';
import type { AccountSession } from './session.ts';
import type { SessionEndReason } from './sessionEndSignal.ts';

/** A view of its own, beside the window's page, that shows what belongs to the account. */
export interface AccountView {
  close(reason: 'signed_out'): Promise<unknown>;
}

export interface AccountSessionEndOptions {
  session: AccountSession;
  productContext: ProductContextHolder;
  revocationAlert: RevocationAlert;
  notifySessionEnded(reason: SessionEndReason): Promise<void>;
  /** In the order in which they close. */
  accountViews(): readonly AccountView[];
  log: Log;
}

export type AccountSessionEnd = ReturnType<typeof createAccountSessionEnd>;

/** Never rejects: a view that will not close holds up no sign-out. */
export async function closeAccountView(view: AccountView): Promise<void> {
  try {
    await view.close('signed_out');
  } catch {
    // The session ends all the same.
  }
}

export function createAccountSessionEnd(options: AccountSessionEndOptions) {
  const { session, productContext, revocationAlert, notifySessionEnded, accountViews, log } = options;

  /** Asks nobody and waits for nothing. Without `sessionInvalid` it was the person who ended the session. */
  function clearLocalAuthSession(extras: { sessionInvalid?: AuthSessionInvalidation } = {}): void {
    const wasSignedIn = session.token() !== '';
    session.forget();
    productContext.clearProductContext();
    productContext.tellWindow(null, { productContext: null, ...extras });
    if (!extras.sessionInvalid) revocationAlert.clear();
    if (wasSignedIn) void notifySessionEnded('logout');
  }

  function endRevokedSession({ code, reason }: AuthSessionInvalidation, byDeviceModel: string | null): void {
    for (const view of accountViews()) void closeAccountView(view);
    clearLocalAuthSession({ sessionInvalid: { code, reason, ...(byDeviceModel !== null && { byDeviceModel }) } });
    revocationAlert.alert(reason, byDeviceModel);
    log.warn(`Sign-in is no longer valid (${code || reason}); cleared the local session.`);
  }

  /**
   * Core says that the session of a token is over. That counts only for the session that is there now, and not while the
   * person signs out: then it is what they wanted.
   */
  function handlePushedRevocation(presentedToken: string, revocation: AuthSessionInvalidation): void {
    if (session.signOutInFlight || !session.holds(presentedToken)) return;
    endRevokedSession(revocation, revocation.byDeviceModel ?? null);
  }

  return {
    clearLocalAuthSession,
    handlePushedRevocation,
    /** Hears of every 401 to a request that presented a token. */
    handleAuthResponseFailure(presentedToken: string, status: number, data: unknown): void {
      const invalidation = classifyAuthSessionFailure(status, data);
      if (invalidation) handlePushedRevocation(presentedToken, invalidation);
    },
  };
}
