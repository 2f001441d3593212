import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authRoutes } from '../../../core-contracts/account/routes.ts';
import { accountOnCore } from '../testing/accountOnCore.ts';

test('who has no account yet gets a code, and disturbs nobody who has one', async t => {
  const { account, core, requests } = await accountOnCore(t);
  const { signup } = account;
  for (const address of ['  ', 'a'.repeat(321), 7]) {
    const refused = { success: false, status: 400, code: 'signup_email_invalid' };
    assert.deepEqual(await signup.requestEmailCode(address), refused, JSON.stringify(address));
  }
  assert.equal(core.requests(authRoutes.signupEmailCode).length, 0);
  const sent = await signup.requestEmailCode(' new@b.test ');
  assert.deepEqual(
    [sent.success, core.requests(authRoutes.signupEmailCode)[0]?.text],
    [true, '{"email":"new@b.test"}'],
  );

  // The address is for Core alone.
  const elsewhere = { location: core.bffUrl + authRoutes.signupEmailCode.path() };
  core.steer(authRoutes.signupEmailCode, { status: 307, headers: elsewhere, times: 1 });
  const lost = { success: false, status: 0, code: 'network_unreachable' };
  assert.deepEqual(await signup.requestEmailCode('new@b.test'), lost);
  assert.equal(core.requests(authRoutes.signupEmailCode).length, 2);

  core.steer(authRoutes.signupEmailCode, {
    status: 429,
    body: 'slow down',
    headers: { 'retry-after': '60' },
    times: 1,
  });
  assert.deepEqual(await signup.requestEmailCode('new@b.test'), {
    success: false,
    status: 429,
    code: 'auth_rate_limited',
    retryAfterMs: 60_000,
  });
  const url = core.gatewayUrl + authRoutes.signupEmailCode.path();
  const body = JSON.stringify({ email: 'new@b.test' });
  assert.equal((await requests.fetchJson(url, { method: 'POST', body })).status, 200);
});

test('who may open an account is told, unless Core does not say', async t => {
  const { account, core, clock } = await accountOnCore(t);
  const { signup } = account;
  assert.equal((await signup.readBetaPolicy())?.signupOpen, true);
  core.steer(authRoutes.betaPolicy, { status: 500, times: 1 });
  assert.equal(await signup.readBetaPolicy(), null);
  for (const route of [authRoutes.betaPolicy, authRoutes.signupEmailCode])
    core.steer(route, { until: new Promise(() => {}) });
  core.forgetRequests();
  const policy = signup.readBetaPolicy();
  const code = signup.requestEmailCode('new@b.test');
  await Promise.all([core.requestTo(authRoutes.betaPolicy), core.requestTo(authRoutes.signupEmailCode)]);
  await clock.advance(10_000);
  assert.equal(await policy, null);
  assert.deepEqual(await code, { success: false, status: 0, code: 'network_unreachable' });
});
