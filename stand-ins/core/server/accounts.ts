import { createHash, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import { TOKEN_REVOKED_CODE } from '../../../core-contracts/account/values.ts';
import { DEVICE_MODEL_HEADER, PRODUCT_FORM_HEADER } from '../../../core-contracts/headers.ts';
import type { Clock } from '../../../shared/clock.ts';
import { type CoreRequest, type Gate, refuse } from './handlers.ts';
import type { Records } from './records.ts';

export interface Account {
  userId: string;
  email: string;
  name: string;
  password: { salt: string; hash: string };
  admin: boolean;
  disabled: boolean;
  /** Of its product context, as are the workspace and the generation. */
  contextId: string;
  workspaceId: string;
  contextGeneration: number;
  planId: string;
  /** Bought credits that are left. */
  packCredits: number;
  /** Came with this Core, with a year of use behind it. */
  madeUp: boolean;
  timezone: string;
  createdAt: string;
}

export interface Session {
  sessionId: string;
  userId: string;
  /** A token is handed out once and kept as its digest. */
  tokenDigest: string;
  productForm: string;
  deviceModel: string | null;
  createdAt: string;
  lastSeenAt: string;
  /** The code that whoever still presents the token is told. */
  endedWith: string | null;
}

/** A request whose bearer token names a session that still stands. */
export interface AskedByUser extends CoreRequest {
  account: Account;
  session: Session;
}

const digest = (text: string) => createHash('sha256').update(text).digest('hex');
export const hex = (prefix: string, bytes = 16) => `${prefix}_${randomBytes(bytes).toString('hex')}`;
export const secret = (prefix: string) => prefix + randomBytes(32).toString('base64url');
export const iso = (ms: number) => new Date(ms).toISOString();
export const header = (request: CoreRequest, name: string) => {
  const value = request.headers[name.toLowerCase()];
  return typeof value === 'string' ? value : null;
};

export type Accounts = ReturnType<typeof openAccounts>;

export function openAccounts({ records, clock }: { records: Records; clock: Clock }) {
  const accounts = records.listed<Account>('accounts');
  const sessions = records.listed<Session>('sessions');
  const hashed = (password: string, salt: string) => scryptSync(password, salt, 32, { N: 4_096 });
  const byToken = (token: string) => {
    const tokenDigest = digest(token);
    return sessions.all().find(one => one.tokenDigest === tokenDigest);
  };

  const signedIn: Gate<AskedByUser> = request => {
    const token = /^Bearer\s+(\S+)$/i.exec(header(request, 'authorization') ?? '')?.[1];
    if (!token) return refuse(401, 'auth_required', 'Sign in first.');
    const session = byToken(token);
    const account = session && accounts.get(session.userId);
    if (!session || !account) return refuse(401, 'auth_gateway_token_invalid', 'The gateway token is invalid.');
    if (session.endedWith) return refuse(401, session.endedWith, 'This session has ended.');
    const now = clock.now();
    if (now - Date.parse(session.lastSeenAt) > 60_000)
      sessions.put(session.sessionId, { ...session, lastSeenAt: iso(now) });
    return { ...request, account, session };
  };

  return {
    signedIn,
    get: accounts.get,
    all: accounts.all,
    update: (account: Account) => accounts.put(account.userId, account),
    byEmail: (email: string) => accounts.all().find(one => one.email === email.trim().toLowerCase()),

    create(of: {
      email: string;
      name: string;
      password: string;
      admin?: boolean;
      planId?: string;
      madeUp?: boolean;
    }): Account {
      const salt = randomBytes(16).toString('hex');
      const account: Account = {
        userId: hex('user'),
        email: of.email.trim().toLowerCase(),
        name: of.name,
        password: { salt, hash: hashed(of.password, salt).toString('hex') },
        admin: of.admin ?? false,
        disabled: false,
        contextId: hex('context'),
        workspaceId: hex('workspace'),
        contextGeneration: 1,
        planId: of.planId ?? 'free',
        packCredits: of.madeUp ? 1_250 : 0,
        madeUp: of.madeUp ?? false,
        timezone: 'UTC',
        createdAt: iso(clock.now()),
      };
      accounts.put(account.userId, account);
      return account;
    },
    passwordFits: ({ password }: Account, given: string) =>
      timingSafeEqual(hashed(given, password.salt), Buffer.from(password.hash, 'hex')),

    /** Signs in on the device that asks. The token is told only here. */
    startSession(account: Account, request: CoreRequest): { token: string; session: Session } {
      const token = secret('vst_');
      const now = iso(clock.now());
      const session: Session = {
        sessionId: hex('psess'),
        userId: account.userId,
        tokenDigest: digest(token),
        productForm: header(request, PRODUCT_FORM_HEADER) ?? 'veskbrell_web',
        deviceModel: header(request, DEVICE_MODEL_HEADER),
        createdAt: now,
        lastSeenAt: now,
        endedWith: null,
      };
      sessions.put(session.sessionId, session);
      return { token, session };
    },
    addSession: (session: Session) => sessions.put(session.sessionId, session),
    sessionsOf: (userId: string) => sessions.all().filter(one => one.userId === userId && !one.endedWith),
    endSession(session: Session, code: string = TOKEN_REVOKED_CODE) {
      sessions.put(session.sessionId, { ...session, endedWith: code });
    },
    byToken,
  };
}
