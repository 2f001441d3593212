import { randomBytes } from 'node:crypto';
import {
  adminBetaRoutes,
  adminModelRoutes,
  adminModerationRoutes,
  adminSettingsRoutes,
  adminStatusRoutes,
  adminUsageRoutes,
  adminUserRoutes,
} from '../../../core-contracts/account/adminRoutes.ts';
import type { BetaPolicy } from '../../../core-contracts/account/answers.ts';
import { adminAuthRoutes } from '../../../core-contracts/account/routes.ts';
import { ADMIN_GRANT_PREFIX } from '../../../core-contracts/account/values.ts';
import { ADMIN_TOKEN_HEADER } from '../../../core-contracts/headers.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { type Account, type Accounts, type AskedByUser, header, iso, secret } from '../server/accounts.ts';
import { type Gate, notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';
import { PLANS } from './billing.ts';
import { MODELS } from './models.ts';
import { toldUser } from './signIn.ts';
import { usageOf } from './usage.ts';

const STEP_UP_MS = 30 * 60_000;

/** What administrators decide, and who of them has signed in a second time. */
export function openAdmin({ records, clock, accounts }: { records: Records; clock: Clock; accounts: Accounts }) {
  const settings = records.listed<JsonRecord>('admin-settings');
  const invites = records.listed<{ code: string; used: boolean; createdAt: string }>('invites');
  const stepUps = new Map<string, { sessionId: string; expiresAt: number }>();
  const grants = new Map<string, string>();
  const policy: BetaPolicy = { signupOpen: true, inviteRequired: false, emailCodeRequired: true };

  const asked: Gate<AskedByUser> = request => {
    const user = accounts.signedIn(request);
    if (user instanceof Reply) return user;
    return user.account.admin ? user : refuse(403, 'admin_role_required', 'Only for administrators.');
  };
  const steppedUp: Gate<AskedByUser> = request => {
    const user = asked(request);
    if (user instanceof Reply) return user;
    const stepUp = stepUps.get(header(request, ADMIN_TOKEN_HEADER) ?? '');
    const valid = stepUp?.sessionId === user.session.sessionId && stepUp.expiresAt > clock.now();
    return valid ? user : refuse(403, 'admin_login_required', 'Sign in again to administer.');
  };

  return {
    asked,
    steppedUp,
    settings: (name: string) => settings.get(name) ?? {},
    set(name: string, changes: JsonRecord) {
      const next = { ...settings.get(name), ...changes };
      settings.put(name, next);
      return next;
    },
    betaPolicy: (): BetaPolicy => ({ ...policy, ...settings.get('beta') }),
    invites,
    /** An invite opens one account. */
    redeemInvite(code: string) {
      const found = invites.get(code.toUpperCase());
      if (!found || found.used) return false;
      invites.put(found.code, { ...found, used: true });
      return true;
    },
    /** For the way back from a browser sign-in, to be exchanged once. */
    grantFor(account: Account) {
      const grant = secret(ADMIN_GRANT_PREFIX);
      grants.set(grant, account.userId);
      return grant;
    },
    takeGrant(grant: string, account: Account) {
      const fits = grants.get(grant) === account.userId;
      grants.delete(grant);
      return fits;
    },
    stepUp(sessionId: string) {
      const token = secret('vat_');
      const expiresAt = clock.now() + STEP_UP_MS;
      stepUps.set(token, { sessionId, expiresAt });
      return { token, expiresAt: iso(expiresAt) };
    },
    stepDown(sessionId: string) {
      for (const [token, one] of stepUps) if (one.sessionId === sessionId) stepUps.delete(token);
    },
  };
}

export function adminHandlers({ accounts, admin, clock, conversations, devices, reports }: Core) {
  const toldAccount = (account: Account) => ({
    ...toldUser(account),
    status: account.disabled ? 'disabled' : 'active',
    createdAt: account.createdAt,
    sessions: accounts.sessionsOf(account.userId).length,
    devices: devices.of(account.userId).length,
    credits: account.packCredits,
  });
  type OfUser = AskedByUser & { values: { userId: string } };
  /** A handler for one account, which may change it. */
  const withUser = (work: (account: Account, request: OfUser) => Account | Reply | undefined) => (request: OfUser) => {
    const account = accounts.get(request.values.userId);
    if (!account) return notFound('user');
    const changed = work(account, request);
    if (changed instanceof Reply) return changed;
    if (changed) accounts.update(changed);
    return ok({ user: toldAccount(changed ?? account) });
  };
  const control = (name: string) =>
    withUser((account, { body }) => void admin.set(`controls ${account.userId}`, { [name]: body }));
  const revokeSessions = (account: Account) => {
    for (const session of accounts.sessionsOf(account.userId)) accounts.endSession(session);
  };

  const totals = (account: Account, from = '', to = '9') => {
    const days = usageOf(account, clock.now()).filter(day => day.date >= from && day.date <= to);
    const sum = (key: 'input' | 'output' | 'credits') => days.reduce((total, day) => total + day[key], 0);
    return {
      userId: account.userId,
      email: account.email,
      input: sum('input'),
      output: sum('output'),
      credits: sum('credits'),
    };
  };
  const everyone = ({ from, to }: { from?: string; to?: string }) => accounts.all().map(one => totals(one, from, to));
  const report = (id: string) => reports.get(id);

  return [
    serve(adminAuthRoutes, admin.asked, {
      status: request => ok({ signedIn: !(admin.steppedUp(request) instanceof Reply) }),
      login({ account, session, body }) {
        const { email, password, ssoGrant } = body;
        const fits =
          typeof ssoGrant === 'string'
            ? admin.takeGrant(ssoGrant, account)
            : email === account.email && typeof password === 'string' && accounts.passwordFits(account, password);
        return fits
          ? ok(admin.stepUp(session.sessionId))
          : refuse(401, 'admin_login_invalid', 'E-mail or password is wrong.');
      },
      logout({ session }) {
        admin.stepDown(session.sessionId);
        return ok();
      },
    }),
    serve(adminUserRoutes, admin.steppedUp, {
      list({ values }) {
        const { q = '', plan, status, cursor, limit } = values;
        const from = Number(cursor) || 0;
        const size = Number(limit) || 50;
        const found = accounts
          .all()
          .map(toldAccount)
          .filter(
            one =>
              `${one.email} ${one.name}`.toLowerCase().includes(q.toLowerCase()) &&
              (!plan || one.plan === plan) &&
              (!status || one.status === status),
          );
        const nextCursor = found.length > from + size ? String(from + size) : null;
        return ok({ users: found.slice(from, from + size), total: found.length, nextCursor });
      },
      get: withUser(() => undefined),
      controls: withUser(account => ok({ controls: admin.settings(`controls ${account.userId}`) })),
      disable: withUser(account => {
        revokeSessions(account);
        return { ...account, disabled: true };
      }),
      enable: withUser(account => ({ ...account, disabled: false })),
      revokeSessions: withUser(account => void revokeSessions(account)),
      revokeDevice: request =>
        withUser(account => {
          const device = devices.get(request.values.deviceId);
          if (device?.userId !== account.userId) return notFound('device');
          devices.unlink(device);
          return undefined;
        })(request),
      plan: withUser((account, { body }) =>
        Object.hasOwn(PLANS, String(body['planId']))
          ? { ...account, planId: String(body['planId']) }
          : refuse(400, 'plan_invalid', 'There is no such plan.'),
      ),
      credits: withUser((account, { body }) =>
        Number.isSafeInteger(body['credits'])
          ? { ...account, packCredits: account.packCredits + Number(body['credits']) }
          : refuse(400, 'credits_invalid', 'Credits are a whole number.'),
      ),
      quota: control('quota'),
      capabilities: control('capabilities'),
      models: control('models'),
      testAccount: control('testAccount'),
      resetTestAccount: control('testAccount'),
    }),
    serve(adminUsageRoutes, admin.steppedUp, {
      summary: ({ values }) => {
        const all = everyone(values);
        const sum = (key: 'input' | 'output' | 'credits') => all.reduce((total, one) => total + one[key], 0);
        return ok({ users: all.length, input: sum('input'), output: sum('output'), credits: sum('credits') });
      },
      platform: () => ok({ models: MODELS.map(({ modelId }) => ({ modelId, share: 1 / MODELS.length })) }),
      users: ({ values }) => ok({ users: everyone(values), nextCursor: null }),
      user({ values }) {
        const account = accounts.get(values.userId);
        if (!account) return notFound('user');
        return ok({ user: totals(account, values.from, values.to), days: usageOf(account, clock.now()) });
      },
      export({ values }) {
        const rows = everyone(values).map(one => [one.email, one.input, one.output, one.credits].join(','));
        return new Reply(200, `\ufeff${['email,input,output,credits', ...rows].join('\r\n')}\r\n`, {
          'content-type': 'text/csv; charset=utf-8',
          'content-disposition': 'attachment; filename="local-core-usage.csv"',
        });
      },
    }),
    serve(adminModelRoutes, admin.steppedUp, {
      catalog: () => {
        const hidden = admin.settings('hidden-models');
        return ok({ models: MODELS.map(one => ({ ...one, visible: hidden[one.modelId] !== true })) });
      },
      auto: () => ok({ defaultModelId: MODELS[0].modelId, ...admin.settings('auto-model') }),
      default: ({ body }) => ok(admin.set('auto-model', { defaultModelId: body['modelId'] })),
      visibility({ values, body }) {
        if (!MODELS.some(one => one.modelId === values.modelId)) return notFound('model');
        admin.set('hidden-models', { [values.modelId]: body['visible'] === false });
        return ok();
      },
      billingPolicy: {
        GET: () => ok({ policy: { minimumRunCredits: 1, ...admin.settings('billing-policy') } }),
        POST: ({ body }) => ok({ policy: admin.set('billing-policy', body) }),
      },
      stripeReadiness: () => ok({ ready: false, reason: 'local_core_without_payment' }),
    }),
    serve(adminSettingsRoutes, admin.steppedUp, {
      settings: {
        GET: () => ok({ settings: admin.settings('settings') }),
        POST: ({ body }) => ok({ settings: admin.set('settings', body) }),
      },
      emailSettings: () => ok({ email: { configured: true, transport: 'log' } }),
      testEmail: ({ account }) => ok({ sentTo: account.email }),
    }),
    serve(adminStatusRoutes, admin.steppedUp, {
      core: () => ok({ status: 'ok', version: 'local' }),
      cloud: () => ok({ status: 'not_used' }),
      health: () => ok({ checks: [{ name: 'accounts', ok: true }] }),
      ops: ({ values }) => ok({ days: Number(values.days ?? 7), incidents: [] }),
    }),
    serve(adminModerationRoutes, admin.steppedUp, {
      reports: ({ values }) =>
        ok({ reports: reports.all().filter(one => !values.status || one.status === values.status), nextCursor: null }),
      report({ values }) {
        const found = report(values.contentReportId);
        return found ? ok({ report: found }) : notFound('report');
      },
      reportStatus({ values, body }) {
        const found = report(values.contentReportId);
        if (!found) return notFound('report');
        const { status = found.status, resolutionNote = found.resolutionNote } = body as Partial<typeof found>;
        const changed = { ...found, status, resolutionNote };
        reports.put(found.reportId, changed);
        return ok({ report: changed });
      },
      replay({ values }) {
        const { runId, text, reportId } = values;
        const named = reports.all().find(one => one.targetId === runId && (!reportId || one.reportId === reportId));
        if (!named || named.status === 'closed') {
          return refuse(403, 'replay_report_required', 'Only what an open report names can be replayed.');
        }
        const run = conversations.run(runId, named.userId);
        if (!run) return notFound('run');
        const said = conversations.history(run.conversationId).messages.filter(one => one.runId === runId);
        return ok({ run, messages: text === '0' ? said.map(({ content: _, ...rest }) => rest) : said });
      },
      assign({ values, account }) {
        const found = report(values.contentReportId);
        if (!found) return notFound('report');
        const changed = { ...found, status: 'reviewing', assignedTo: account.userId };
        reports.put(found.reportId, changed);
        return ok({ report: changed });
      },
    }),
    serve(adminBetaRoutes, admin.steppedUp, {
      policy: {
        GET: () => ok({ policy: admin.betaPolicy() }),
        POST({ body }) {
          const changes = Object.entries(admin.betaPolicy()).filter(([key]) => typeof body[key] === 'boolean');
          admin.set('beta', Object.fromEntries(changes.map(([key]) => [key, body[key]])));
          return ok({ policy: admin.betaPolicy() });
        },
      },
      invites: {
        GET: () => ok({ invites: admin.invites.all() }),
        POST() {
          const code = randomBytes(8).toString('hex').toUpperCase();
          const invite = { code, used: false, createdAt: iso(clock.now()) };
          admin.invites.put(code, invite);
          return ok({ invite });
        },
      },
    }),
  ].flat();
}
