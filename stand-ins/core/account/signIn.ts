import { createHash, randomBytes, randomInt } from 'node:crypto';
import { PASSWORD_MIN, type SignInRefusalCode } from '../../../core-contracts/account/refusals.ts';
import { authRoutes, webAuthRoutes } from '../../../core-contracts/account/routes.ts';
import {
  DESKTOP_CLIENT_ID,
  DESKTOP_PRODUCT_FORMS,
  LOGIN_STATE,
  SIGN_IN_DEEP_LINK,
} from '../../../core-contracts/account/values.ts';
import { DESKTOP_CLIENT_ID_HEADER, PRODUCT_FORM_HEADER } from '../../../core-contracts/headers.ts';
import type { Core } from '../core.ts';
import { type Account, type AskedByUser, header, hex, iso } from '../server/accounts.ts';
import { anyone, type CoreRequest, notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import { signInPage, signInPageRoutes } from './signInPage.ts';

const PENDING_MS = 10 * 60_000;

/** A browser sign-in that the desktop announced, until its code was exchanged. */
interface PendingLogin {
  codeChallenge: string;
  deviceId: string;
  expiresAt: number;
  code: string | null;
  account: Account | null;
  used: boolean;
}

export const toldUser = ({ userId, email, name, admin, planId }: Account) => ({
  id: userId,
  email,
  name,
  plan: planId,
  role: admin ? 'admin' : 'user',
});

export function signInHandlers(core: Core) {
  const { accounts, admin, clock, devices, log } = core;
  const pending = new Map<string, PendingLogin>();
  const emailCodes = new Map<string, { code: string; expiresAt: number }>();
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

  const inDesktopRealm = (request: CoreRequest) =>
    header(request, DESKTOP_CLIENT_ID_HEADER) === DESKTOP_CLIENT_ID &&
    (DESKTOP_PRODUCT_FORMS as readonly string[]).includes(header(request, PRODUCT_FORM_HEADER) ?? '');

  const refuseAccount = (status: number, code: SignInRefusalCode, why: string) => refuse(status, code, why);

  function login(request: CoreRequest) {
    const account = byPassword(request.body['email'], request.body['password']);
    if (!account) return refuseAccount(401, 'auth_credentials_invalid', 'E-mail or password is wrong.');
    if (account.disabled) return refuseAccount(403, 'auth_account_disabled', 'This account is disabled.');
    return ok({ token: accounts.startSession(account, request).token, user: toldUser(account) });
  }
  function byPassword(email: unknown, password: unknown) {
    const account = accounts.byEmail(text(email));
    return account && typeof password === 'string' && accounts.passwordFits(account, password) ? account : null;
  }

  function register(request: CoreRequest) {
    const { body } = request;
    const policy = admin.betaPolicy();
    const email = text(body['email']).toLowerCase();
    const { password } = body;
    if (!policy.signupOpen) return refuseAccount(403, 'signup_closed', 'No new accounts are opened at the moment.');
    if (!/^[^@\s]+@[^@\s]+$/.test(email))
      return refuseAccount(400, 'signup_email_invalid', 'This is no e-mail address.');
    if (typeof password !== 'string' || password.length < PASSWORD_MIN) {
      return refuseAccount(400, 'signup_password_weak', `The password needs at least ${PASSWORD_MIN} characters.`);
    }
    if (accounts.byEmail(email))
      return refuseAccount(409, 'signup_email_taken', 'This address already has an account.');
    if (policy.emailCodeRequired) {
      const sent = emailCodes.get(email);
      if (!sent || sent.code !== body['emailCode']) {
        return refuseAccount(403, 'signup_email_code_invalid', 'The code from the e-mail does not fit.');
      }
      if (sent.expiresAt < clock.now()) return refuseAccount(403, 'signup_email_code_expired', 'The code has expired.');
    }
    if (policy.inviteRequired && !admin.redeemInvite(text(body['inviteCode']))) {
      return refuseAccount(403, 'signup_invite_invalid', 'This invite code is not valid.');
    }
    emailCodes.delete(email);
    const account = accounts.create({ email, password, name: text(body['name']) || email.split('@')[0]! });
    return ok({ token: accounts.startSession(account, request).token, user: toldUser(account) });
  }

  const open = serve(authRoutes, anyone, {
    login,
    register,
    betaPolicy: () => ok({ policy: admin.betaPolicy() }),
    signupEmailCode({ body }) {
      const email = text(body['email']).toLowerCase();
      if (!email.includes('@')) return refuse(400, 'signup_email_invalid', 'This is no e-mail address.');
      const code = String(randomInt(1_000_000)).padStart(6, '0');
      const expiresAt = clock.now() + PENDING_MS;
      emailCodes.set(email, { code, expiresAt });
      log.info(`E-mail to ${email}: your sign-up code is ${code}.`);
      return ok({ expiresAt: iso(expiresAt), resendAfterSeconds: 60 });
    },
    ssoProviders: () => ok({ available: true, providers: ['google', 'microsoft', 'apple'].map(id => ({ id })) }),

    deviceCodeStart(request) {
      const { state, codeChallenge, codeChallengeMethod, deviceId } = request.body;
      if (!inDesktopRealm(request)) {
        return refuse(403, 'auth_device_login_realm_required', 'Only the desktop signs in this way.');
      }
      if (
        !LOGIN_STATE.test(String(state)) ||
        !/^[A-Za-z0-9_-]{43}$/.test(String(codeChallenge)) ||
        codeChallengeMethod !== 'S256' ||
        !text(deviceId)
      ) {
        return refuse(400, 'auth_device_login_invalid', 'The announced sign-in is malformed.');
      }
      if (pending.has(String(state))) return refuse(409, 'auth_device_login_conflict', 'This state is already in use.');
      const expiresAt = clock.now() + PENDING_MS;
      pending.set(String(state), {
        codeChallenge: String(codeChallenge),
        deviceId: text(deviceId),
        expiresAt,
        code: null,
        account: null,
        used: false,
      });
      return ok({ requestId: hex('dlr'), expiresAt: iso(expiresAt) });
    },
    deviceCodeExchange(request) {
      const { code, codeVerifier, deviceId, state } = request.body;
      const login = pending.get(String(state));
      const refused = (reason: string, why: string) => {
        log.warn(`A browser sign-in was refused: ${why}`);
        return refuse(400, reason, why);
      };
      if (!inDesktopRealm(request))
        return refused('auth_device_login_realm_required', 'The realm headers are missing.');
      if (!login?.account) return refused('auth_device_login_invalid', 'No sign-in waits under this state.');
      if (login.used) return refused('auth_code_used', 'The code was exchanged before.');
      if (login.expiresAt < clock.now()) return refused('auth_code_expired', 'The code has expired.');
      if (login.code !== code) return refused('auth_code_mismatch', 'The code is not the one that was handed out.');
      if (login.deviceId !== deviceId) return refused('auth_code_mismatch', 'Another device announced the sign-in.');
      if (createHash('sha256').update(String(codeVerifier)).digest('base64url') !== login.codeChallenge) {
        return refused('auth_code_mismatch', 'The PKCE verifier does not fit the challenge.');
      }
      login.used = true;
      const { token } = accounts.startSession(login.account, request);
      return ok({ authenticated: true, token, user: toldUser(login.account) });
    },
  });

  const account = {
    logout({ session }: AskedByUser) {
      accounts.endSession(session);
      devices.unlinkSession(session.sessionId);
      return ok();
    },
    logoutAll({ account }: AskedByUser) {
      for (const session of accounts.sessionsOf(account.userId)) {
        accounts.endSession(session);
        devices.unlinkSession(session.sessionId);
      }
      return ok();
    },
    sessions({ account, session }: AskedByUser) {
      const told = accounts.sessionsOf(account.userId).map(one => ({
        sessionId: one.sessionId,
        current: one.sessionId === session.sessionId,
        deviceModel: one.deviceModel,
        productForm: one.productForm,
        createdAt: one.createdAt,
        lastSeenAt: one.lastSeenAt,
      }));
      return ok({ sessions: told });
    },
    session({ account, values }: AskedByUser & { values: { productSessionId: string } }) {
      const found = accounts.sessionsOf(account.userId).find(one => one.sessionId === values.productSessionId);
      if (!found) return notFound('session');
      accounts.endSession(found);
      devices.unlinkSession(found.sessionId);
      return ok();
    },
  };

  /** What the browser is sent back with, in place of a provider's own pages. */
  function finish(returnTo: string, account: Account | null, adminStepUp: boolean): Reply {
    const url = URL.parse(returnTo);
    const fragment = new URLSearchParams(url?.hash.slice(1));
    const state = url?.searchParams.get('state') ?? fragment.get('state') ?? '';
    const login = pending.get(state);
    if (!url || !login || login.expiresAt < clock.now()) {
      return signInPage({ error: 'This sign-in was not started by the application, or took too long.' });
    }
    const add: Record<string, string> = {};
    if (!account) add['error'] = 'access_denied';
    else {
      login.account = account;
      login.code = randomBytes(32).toString('base64url');
      add['code'] = login.code;
      if (adminStepUp && account.admin) add['admin_grant'] = admin.grantFor(account);
      else if (adminStepUp) add['admin_grant_error'] = 'admin_role_required';
    }
    // The rest of the address goes back as it came.
    const [start, hash] = returnTo.split('#', 2);
    const query = `${start!.includes('?') ? '&' : '?'}${new URLSearchParams(add)}`;
    const location = start + query + (hash === undefined ? '' : `#${hash}`);
    return new Reply(303, '', { location });
  }

  const pages = serve(signInPageRoutes, anyone, {
    page: {
      GET: () => signInPage({}),
      POST({ bytes, values }) {
        const form = new URLSearchParams(bytes.toString('utf8'));
        const adminStepUp = values.admin_step_up === '1';
        if (form.has('cancel')) return finish(values.return_to, null, adminStepUp);
        const account = byPassword(form.get('email'), form.get('password'));
        if (!account) return signInPage({ error: 'E-mail or password is wrong.' });
        return finish(values.return_to, account, adminStepUp);
      },
    },
  });

  return [
    open,
    pages,
    serve(authRoutes, accounts.signedIn, account),
    serve(webAuthRoutes, accounts.signedIn, account),
    serve(webAuthRoutes, anyone, {
      login,
      register,
      providerConfig(request) {
        const { provider, return_to, admin_step_up } = request.values;
        const { protocol, hostname } = URL.parse(return_to) ?? {};
        const loopback = protocol === 'http:' && hostname === '127.0.0.1';
        if (!loopback && !return_to.startsWith(SIGN_IN_DEEP_LINK)) {
          return refuse(400, 'auth_return_invalid', 'A sign-in returns to this computer only.');
        }
        const page = signInPageRoutes.page.path({ provider, return_to, admin_step_up });
        return ok({ configured: true, authUrl: `http://${request.headers.host}${page}` });
      },
    }),
  ].flat();
}
