/**
 * The admin console's way to Core. An administrator signs in a second time for it; what Core issues for that stays in
 * this process, and serves only the session for which it was issued.
 */
import {
  adminBetaPathAllowed,
  adminModelsPathAllowed,
  adminModerationPathAllowed,
  adminSettingsPathAllowed,
  adminStatusPathAllowed,
  adminUsageIsCsv,
  adminUsagePathAllowed,
  adminUsersPathAllowed,
} from '../../../core-adapter/account/adminPaths.ts';
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import { ADMIN_BASES, adminAuthRoutes } from '../../../core-contracts/account/routes.ts';
import { ADMIN_TOKEN_HEADER } from '../../../core-contracts/headers.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { AdminAnswer, StepUpChange } from '../../../window-contract/requests/account.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { relayedAnswer } from '../../shared/core-requests/relayedAnswer.ts';
import type { AccountSession } from '../session/session.ts';
import { isSignInProvider, type SignInProvider } from '../sign-in/callbackAddress.ts';
import { fetchAdminUsageCsv } from './adminUsageExport.ts';

const TIMEOUT_MS = 15_000;
const NOTE_MAX = 1_000;
const FIELDS_MAX = 50;

const UNSUPPORTED: AdminAnswer = {
  success: false,
  status: 400,
  code: 'admin_request_invalid',
  error: 'This admin request is not supported.',
};
const SIGNED_OUT: AdminAnswer = { success: false, status: 401, code: 'auth_required', error: 'Sign in first.' };
const LOGIN_INVALID = 'admin_login_invalid';

export interface AdminRequestsOptions {
  session: Pick<AccountSession, 'token' | 'holds'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  fetch: Fetch;
  bffBaseUrl: string;
  /** Sends an administrator to the browser, to come back with a grant. */
  startSso(provider: SignInProvider): Promise<IpcAnswer>;
  sendToRenderer(channel: 'admin:stepUpChanged', change: StepUpChange): void;
  clock?: Clock;
}

/** The second sign-in. */
interface AdminStepUp {
  sessionToken: string;
  token: string;
  /** In Core's words. */
  expiresAt: string;
}

type Credentials = { email: string; password: string } | { ssoGrant: string };

export function createAdminRequests(options: AdminRequestsOptions) {
  const { session, fetchJson, fetch, bffBaseUrl, startSso, sendToRenderer, clock = systemClock } = options;
  let adminStepUp: AdminStepUp | null = null;

  const stepUpOf = (sessionToken: string) => (adminStepUp?.sessionToken === sessionToken ? adminStepUp : null);
  const credentialsOf = (sessionToken: string, stepUp: AdminStepUp | null) => ({
    Authorization: `Bearer ${sessionToken}`,
    ...(stepUp && { [ADMIN_TOKEN_HEADER]: stepUp.token }),
  });

  /** Core takes the second sign-in no longer. One that was made since is not meant. */
  function noteRefusal(used: AdminStepUp | null, { code }: AdminAnswer): void {
    if (code === 'admin_login_required' && adminStepUp === used) adminStepUp = null;
  }

  /** What an administrator was told is not for whoever is signed in by now. */
  const toldTo = (sessionToken: string, answer: AdminAnswer): AdminAnswer =>
    answer.success && !session.holds(sessionToken) ? SIGNED_OUT : answer;

  async function adminCoreCall(method: 'GET' | 'POST', path: string, payload: object = {}): Promise<AdminAnswer> {
    const sessionToken = session.token();
    return toldTo(sessionToken, await callAs(sessionToken, method, path, payload));
  }

  /** The call in the name of one session, which need not be the one that is there. */
  async function callAs(
    sessionToken: string,
    method: 'GET' | 'POST',
    path: string,
    payload: object,
  ): Promise<AdminAnswer> {
    if (sessionToken === '') return SIGNED_OUT;
    const stepUp = stepUpOf(sessionToken);
    const headers = { Accept: 'application/json', ...credentialsOf(sessionToken, stepUp) };
    try {
      const answer = await fetchJson(bffBaseUrl + path, {
        method,
        ...(method === 'GET'
          ? { headers }
          : { headers: { ...headers, 'Content-Type': 'application/json' }, body: JSON.stringify(payload) }),
        // The admin token would go along to wherever the redirect leads.
        redirect: 'error',
        timeoutMs: TIMEOUT_MS,
      });
      const relayed = withFields(answer);
      noteRefusal(stepUp, relayed);
      return relayed;
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  /** Calls below one base, along its own table of paths. */
  const relay =
    (base: string, allowed: (method: unknown, path: unknown) => path is string, bodyOf = plainBody) =>
    async (method: unknown, path: unknown, body?: unknown): Promise<AdminAnswer> => {
      if (!allowed(method, path)) return UNSUPPORTED;
      return method === 'POST'
        ? adminCoreCall(method, base + path, bodyOf(body, path))
        : adminCoreCall('GET', base + path);
    };

  const adminStatus = relay(ADMIN_BASES.status, adminStatusPathAllowed);
  const adminUsage = relay(ADMIN_BASES.usage, adminUsagePathAllowed);

  async function adminUsageRequest(path: unknown): Promise<AdminAnswer> {
    if (!adminUsagePathAllowed('GET', path) || !adminUsageIsCsv(path)) return adminUsage('GET', path);
    const sessionToken = session.token();
    if (sessionToken === '') return SIGNED_OUT;
    const stepUp = stepUpOf(sessionToken);
    const url = bffBaseUrl + ADMIN_BASES.usage + path;
    const answer = await fetchAdminUsageCsv(url, credentialsOf(sessionToken, stepUp), { fetch, clock });
    noteRefusal(stepUp, answer);
    return toldTo(sessionToken, answer);
  }

  async function adminStepUpLogin(credentials: Credentials, givenToken?: string): Promise<AdminAnswer> {
    const sessionToken = givenToken ?? session.token();
    const answer = await callAs(sessionToken, 'POST', adminAuthRoutes.login.path(), credentials);
    if (!answer.success) return answer;
    const { token, expiresAt } = isRecord(answer.payload) ? answer.payload : {};
    if (typeof token !== 'string' || token === '') return { success: false, status: 502, code: 'admin_login_failed' };
    // The session may have ended meanwhile, and this ends with it.
    if (givenToken === undefined && !session.holds(sessionToken)) return SIGNED_OUT;
    adminStepUp = { sessionToken, token, expiresAt: typeof expiresAt === 'string' ? expiresAt : '' };
    return { success: true, status: 200, payload: { ok: true, expiresAt: adminStepUp.expiresAt } };
  }

  async function adminAuthRequest(method: unknown, path: unknown, body?: unknown): Promise<AdminAnswer> {
    switch (`${method} ${path}`) {
      case 'GET /status':
        return adminCoreCall('GET', adminAuthRoutes.status.path());
      case 'POST /login': {
        const given = isRecord(body) ? body : {};
        const email = textOf(given, 'email').trim().slice(0, 320);
        const password = textOf(given, 'password').slice(0, 1_024);
        if (email === '' || password === '') {
          const error = 'Enter your email and password.';
          return { success: false, status: 400, code: 'admin_credentials_required', error };
        }
        return adminStepUpLogin({ email, password });
      }
      case 'POST /logout': {
        const used = adminStepUp;
        const answer = await adminCoreCall('POST', adminAuthRoutes.logout.path());
        if (adminStepUp === used) adminStepUp = null;
        return answer;
      }
      default:
        return UNSUPPORTED;
    }
  }

  async function adminStartSso(provider: unknown): Promise<AdminAnswer> {
    if (!isSignInProvider(provider)) return { success: false, status: 400, code: 'admin_sso_provider_invalid' };
    const { success, error } = await startSso(provider);
    if (success) return { success };
    return { success, code: 'admin_sso_unavailable', ...(error !== undefined && { error }) };
  }

  const tell = (change: StepUpChange) => sendToRenderer('admin:stepUpChanged', change);
  /** An administrator is back from the browser in vain. */
  const adminSsoFailed = (code?: string) => tell({ signedIn: false, code: code || LOGIN_INVALID });

  /**
   * An administrator is back from the browser, with a grant or the reason why there is none. Whether their token becomes
   * the session is decided beside this: when it does not, the second sign-in is void.
   */
  async function completeAdminSso(
    sessionToken: string,
    grant: string,
    grantError: string,
    adopted: Promise<boolean>,
  ): Promise<void> {
    if (grant === '') return adminSsoFailed(grantError);
    const answer = await adminStepUpLogin({ ssoGrant: grant }, sessionToken);
    if (!answer.success) return adminSsoFailed(answer.code);
    tell({ signedIn: true });
    if (await adopted) return;
    forgetStepUp(sessionToken);
    if (!adminStepUp) adminSsoFailed();
  }

  function forgetStepUp(sessionToken: string): void {
    if (stepUpOf(sessionToken)) adminStepUp = null;
  }

  return {
    adminBetaRequest: relay(ADMIN_BASES.beta, adminBetaPathAllowed),
    adminUsersRequest: relay(ADMIN_BASES.users, adminUsersPathAllowed),
    adminModelsRequest: relay(
      ADMIN_BASES.admin,
      (method, path): path is string => adminModelsPathAllowed(method, path) || adminSettingsPathAllowed(method, path),
    ),
    adminModerationRequest: relay(ADMIN_BASES.moderation, adminModerationPathAllowed, moderationBody),
    adminStatusRequest: (path: unknown) => adminStatus('GET', path),
    adminUsageRequest,
    adminAuthRequest,
    adminStartSso,
    completeAdminSso,
    adminSsoFailed,
    /** The session is over, and with it the second sign-in that was made in it. */
    forgetStepUp,
  };
}

/** A refused body has its faults listed by place. */
function withFields(answer: JsonAnswer): AdminAnswer {
  const relayed = relayedAnswer(answer);
  const error = !answer.ok && isRecord(answer.data) ? own(answer.data, 'error') : undefined;
  const fields = isRecord(error) ? own(error, 'fields') : undefined;
  return Array.isArray(fields) ? { ...relayed, fields: fields.slice(0, FIELDS_MAX) } : relayed;
}

const plainBody = (body: unknown, _path: string): object => (isRecord(body) ? body : {});

function moderationBody(body: unknown, path: string): object {
  if (!path.endsWith('/status') || !isRecord(body)) return {};
  const [status, note] = [own(body, 'status'), own(body, 'resolutionNote')];
  return {
    ...(typeof status === 'string' && { status }),
    ...(typeof note === 'string' && { resolutionNote: cut(note, NOTE_MAX) }),
  };
}

function textOf(body: Record<string, unknown>, key: string): string {
  const value = own(body, key);
  return typeof value === 'string' ? value : '';
}
