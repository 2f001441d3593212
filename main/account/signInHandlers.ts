import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { Account } from './openAccount.ts';

/** What the sign-in screen asks for. */
export function accountSignInHandlers({
  passwordSignIn,
  browserSignIn,
  signup,
}: Pick<Account, 'passwordSignIn' | 'browserSignIn' | 'signup'>) {
  return {
    'auth:login': (_event, username, password) => passwordSignIn.handleAuthLogin(username, password),
    'auth:register': (_event, credentials) => passwordSignIn.handleAuthRegister(credentials),
    'auth:requestSignupEmailCode': (_event, email) => signup.requestEmailCode(email),
    'auth:betaPolicy': async () => ({ policy: await signup.readBetaPolicy() }),
    'auth:loginOptions': () => browserSignIn.handleAuthLoginOptions(),
    'auth:startOAuth': (_event, provider, inviteCode) =>
      browserSignIn.handleAuthStartOAuth(provider, ...(inviteCode === null ? [] : [inviteCode])),
  } satisfies RequestHandlers<unknown>;
}
