import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { adminUsageRoutes, adminUserRoutes } from '../../core-contracts/account/adminRoutes.ts';
import {
  accountGatewayRoutes,
  accountRoutes,
  adminAuthRoutes,
  authRoutes,
  modelRoutes,
  webAuthRoutes,
} from '../../core-contracts/account/routes.ts';
import { ADMIN_TOKEN_HEADER, IDEMPOTENCY_KEY_HEADER } from '../../core-contracts/headers.ts';
import type { AnyRoute } from '../../core-contracts/routes.ts';
import { signInAtPage } from './account/signInPage.ts';
import { createLocalCore, type LocalCoreOptions } from './localCore.ts';
import { createTestDesktop } from './testDesktop.ts';

async function signedIn(t: { after(work: () => Promise<void>): void }, options?: LocalCoreOptions) {
  const core = await createLocalCore(options);
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  return { core, desktop };
}

test('every page of the account has something to show', async t => {
  const { core, desktop } = await signedIn(t);
  const read = async (route: AnyRoute, values: Record<string, unknown> = {}) => {
    const answer = await desktop.ask(route, route.pathOrNull(values)!);
    assert.equal(answer.status, 200, `${route.template}: ${JSON.stringify(answer.body)}`);
    return answer.body;
  };
  assert.equal((await read(webAuthRoutes.profile)).user.email, core.people.user.email);
  assert.ok((await read(accountRoutes.serviceProfile)).serviceProfile);
  assert.ok((await read(accountRoutes.userPool)).userPool);
  assert.equal((await read(accountRoutes.creditTransactions, { limit: 200 })).transactions.length, 200);
  assert.equal((await read(accountRoutes.creditPackages)).packages[0].id, 'starter');
  assert.ok((await read(modelRoutes.options, { catalog: 'v2', overrides: 'v1' })).modelSelection.options.length > 3);
  assert.ok((await read(modelRoutes.current)).modelRouting.routes[0].available);
  assert.deepEqual((await read(accountGatewayRoutes.ownReports)).reports, []);

  const { activity, profile } = (await read(accountGatewayRoutes.insights, { days: 365 })).insights;
  const days = activity.days.map((day: { date: string }) => Date.parse(day.date) / 86_400_000);
  assert.deepEqual(
    days,
    days.map((_: number, at: number) => days[0] + at),
  );
  assert.deepEqual([days.length, activity.contextId], [365, profile.contextId]);
  assert.ok(activity.summary.tokens.total.value > 0);

  const { quota } = (await read(accountRoutes.creditAccount)).accountBilling;
  const left = (of: { limit: number; used: number }) => Math.max(0, of.limit - of.used);
  assert.equal(quota.planRemaining, Math.min(left(quota.window), left(quota.week)));
});

test('a purchase leads to the payment pages that were configured, or says that there are none', async t => {
  const buy = async (options?: LocalCoreOptions) => {
    const { desktop } = await signedIn(t, options);
    const headers = { [IDEMPOTENCY_KEY_HEADER]: 'key' };
    const order = () =>
      desktop.ask(accountRoutes.topUp, accountRoutes.topUp.path(), { headers, body: { package_id: 'starter' } });
    return [(await order()).body, (await order()).body];
  };
  const [first, again] = await buy({ payment: { checkout: 'pay.example.test', portal: 'portal.example.test' } });
  assert.match(first.checkout_url, /^https:\/\/pay\.example\.test\//);
  assert.deepEqual([again.order_id, again.idempotent], [first.order_id, true]);
  assert.match((await buy())[0].note, /local Core/);
});

test('only an administrator who signed in a second time sees the console', async t => {
  const { core, desktop } = await signedIn(t);
  const { list, disable } = adminUserRoutes;
  const users = (headers = {}) => desktop.ask(list, list.path({ q: 'MIA' }), { headers });
  assert.equal((await users()).body.error.code, 'admin_role_required');
  await desktop.login(core.people.admin);
  assert.equal((await users()).body.error.code, 'admin_login_required');

  const stepUp = async (body: object) =>
    (await desktop.ask(adminAuthRoutes.login, adminAuthRoutes.login.path(), { body })).body;
  const { email, password } = core.people.admin;
  assert.equal((await stepUp({ email, password: 'wrong' })).error.code, 'admin_login_invalid');
  const admin = { [ADMIN_TOKEN_HEADER]: (await stepUp({ email, password })).token };
  const [mia] = (await users(admin)).body.users;
  assert.equal(mia.email, core.people.user.email);
  const csv = await desktop.ask(adminUsageRoutes.export, adminUsageRoutes.export.path(), { headers: admin });
  assert.match(csv.body, /mia@/);

  await desktop.ask(disable, disable.path({ userId: mia.id }), { headers: admin });
  assert.equal((await desktop.login()).body.error.code, 'auth_account_disabled');

  // The way through the browser brings a grant with it.
  const state = randomBytes(32).toString('base64url');
  await desktop.ask(authRoutes.deviceCodeStart, authRoutes.deviceCodeStart.path(), {
    body: { state, codeChallenge: 'c'.repeat(43), codeChallengeMethod: 'S256', deviceId: desktop.deviceId },
  });
  const { providerConfig } = webAuthRoutes;
  const config = providerConfig.path({
    provider: 'apple',
    return_to: `http://127.0.0.1:38787/callback?state=${state}`,
    admin_step_up: '1',
  });
  const { authUrl } = (await desktop.ask(providerConfig, config)).body;
  const ssoGrant = new URL(await signInAtPage(authUrl, core.people.admin)).searchParams.get('admin_grant');
  assert.ok((await stepUp({ ssoGrant })).token);
  assert.equal((await stepUp({ ssoGrant })).error.code, 'admin_login_invalid');
});
