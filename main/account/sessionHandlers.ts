import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { Account } from './openAccount.ts';

/** Signing out, here and on other devices. */
export function accountSessionHandlers({ signOut }: Pick<Account, 'signOut'>) {
  return {
    'auth:logout': () => signOut.handleAuthLogout(),
    'auth:sessions': () => signOut.handleAuthSessions(),
    'auth:revokeSession': (_event, sessionId) => signOut.handleAuthRevokeSession(sessionId),
    'auth:logoutAllSessions': () => signOut.handleAuthLogoutAllSessions(),
  } satisfies RequestHandlers<unknown>;
}
