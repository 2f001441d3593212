import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  accountGatewayRoutes,
  accountRoutes,
  authRoutes,
  webAuthRoutes,
} from '../../../core-contracts/account/routes.ts';
import { accountPages } from '../testing/accountPages.ts';

test('the window learns who is signed in without anybody asking Core', async t => {
  const { account, core, ask, heartbeats, told } = await accountPages(t);
  // The window hears of the context once more after a sign-in, and then only of changes.
  const heard = told.length + 1;
  for (let poll = 0; poll < 3; poll++) {
    const known = await ask('auth:getUser');
    assert.deepEqual([known.user.id, known.token], [core.people.user.userId, '']);
    assert.equal(known.productContextFacts.activationLimits.skills, 16);
  }
  assert.deepEqual([core.requests(), told.length], [[], heard]);
  assert.deepEqual(new Set(heartbeats), new Set([account.session.token()]));
  await account.signOut.handleAuthLogout();
  heartbeats.length = 0;
  const nobody = {
    user: null,
    token: '',
    productContext: null,
    productContextFacts: { personalAgent: null, activationLimits: null },
  };
  assert.deepEqual([await ask('auth:getUser'), heartbeats], [nobody, []]);
});

test('every page about the account has something to show, and says what is missing when signed out', async t => {
  const { account, core, ask } = await accountPages(t);
  const { profile } = await ask('auth:getProfile');
  assert.equal(profile.user.email, core.people.user.email);
  const [device] = profile.deviceRegistry.accountDevices;
  assert.deepEqual([device.id, device.kind, device.isOnline], [profile.devices[0].id, 'account_device', true]);
  assert.equal((await ask('auth:getServiceProfile')).profile.services.auth.status, 'available');
  assert.equal((await ask('auth:getAccountUserPool')).userPool.userId, core.people.user.userId);
  assert.equal((await ask('auth:getUserInsights')).insights.activity.days.length, 365);
  assert.equal((await ask('auth:updateUserInsightsTimezone', 'Asia/Shanghai')).profile.timezone, 'Asia/Shanghai');
  core.forgetRequests();
  assert.match((await ask('auth:updateUserInsightsTimezone', 'no zone')).error, /timezone/);
  assert.deepEqual(core.requests(), []);

  await account.signOut.handleAuthLogout();
  for (const [channel, error] of [
    ['auth:getProfile', 'Not signed in'],
    ['auth:getUserInsights', 'Sign in to view user insights.'],
    ['auth:updateUserInsightsTimezone', 'Sign in to update your timezone.'],
    ['auth:getAccountUserPool', 'Sign in to view account namespace.'],
    ['auth:getTokenUsage', 'Sign in to view token usage.'],
  ] as const) {
    assert.deepEqual(await ask(channel), { success: false, error });
  }
  assert.equal((await ask('auth:getServiceProfile')).success, true);
});

test('a refusal is told in Core’s words where it has some', async t => {
  const { core, ask } = await accountPages(t);
  for (const [channel, route, error] of [
    ['auth:getProfile', webAuthRoutes.profile, 'Unable to load account profile'],
    ['auth:getServiceProfile', accountRoutes.serviceProfile, 'Unable to load VeskBrell service profile'],
    ['auth:getUserInsights', accountGatewayRoutes.insights, 'User insights unavailable.'],
    ['auth:updateUserInsightsTimezone', accountGatewayRoutes.insightsTimezone, 'Timezone update failed.'],
    ['auth:getAccountUserPool', accountRoutes.userPool, 'Account namespace unavailable.'],
  ] as const) {
    core.steer(route, { status: 503, body: {}, times: 1 });
    const isChange = channel === 'auth:updateUserInsightsTimezone';
    assert.deepEqual(await ask(channel, 'UTC'), { success: false, error, ...(isChange && { unclear: true }) });
  }
  core.steer(accountRoutes.userPool, { body: { ok: false, error: { message: 'Not yet.' } }, times: 1 });
  assert.equal((await ask('auth:getAccountUserPool')).error, 'Not yet.');
});

test('what Core tells of an account is shown to nobody else, and brings no one back', async t => {
  const { account, core, ask, disk } = await accountPages(t);
  const slow = async (channel: string, route: Parameters<typeof core.steer>[0]) => {
    const held = Promise.withResolvers<void>();
    core.steer(route, { until: held.promise, times: 1 });
    const answer = ask(channel, 'UTC');
    await core.requestTo(route);
    return { answer, answered: held.resolve };
  };
  const asked = [
    await slow('auth:getUserInsights', accountGatewayRoutes.insights),
    await slow('auth:updateUserInsightsTimezone', accountGatewayRoutes.insightsTimezone),
    await slow('auth:getProfile', webAuthRoutes.profile),
    await slow('auth:getAccountBilling', accountRoutes.creditAccount),
  ];
  // As if Core had answered before it heard of the sign-out.
  core.steer(authRoutes.logout, { status: 200, times: 1 });
  await account.signOut.handleAuthLogout();
  for (const { answered } of asked) answered();
  assert.deepEqual(await Promise.all(asked.map(async ({ answer }) => (await answer).error)), [
    'User insights response is stale.',
    'Timezone update response is stale.',
    'Unable to load account profile',
    'The signed-in account has changed.',
  ]);
  assert.equal(disk.store.has('userInfo'), false);
});
