import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { Account } from './openAccount.ts';
import {
  invalidCredentialInput,
  inviteCodeInput,
  loginInputValid,
  registerCredentialsInput,
} from './sign-in/credentialInputs.ts';

/** What the sign-in screen asks for. */
export function accountSignInHandlers({
  passwordSignIn,
  browserSignIn,
  signup,
}: Pick<Account, 'passwordSignIn' | 'browserSignIn' | 'signup'>) {
  return {
    'auth:login': (_event, username, password) =>
      loginInputValid(username, password)
        ? passwordSignIn.handleAuthLogin(String(username), String(password))
        : invalidCredentialInput(),
    'auth:register'(_event, registration) {
      const credentials = registerCredentialsInput(registration);
      return credentials ? passwordSignIn.handleAuthRegister(credentials) : invalidCredentialInput();
    },
    'auth:requestSignupEmailCode': (_event, email) => signup.requestEmailCode(email),
    'auth:betaPolicy': async () => ({ policy: await signup.readBetaPolicy() }),
    'auth:loginOptions': () => browserSignIn.handleAuthLoginOptions(),
    'auth:startOAuth'(_event, provider, inviteCode) {
      if (inviteCode === undefined || inviteCode === null || inviteCode === '')
        return browserSignIn.handleAuthStartOAuth(provider);
      const code = inviteCodeInput(inviteCode);
      return code === null ? invalidCredentialInput() : browserSignIn.handleAuthStartOAuth(provider, code);
    },
  } satisfies RequestHandlers<unknown>;
}
