import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import { settle } from '../../../shared/testClock.ts';
import { accountOnCore } from '../testing/accountOnCore.ts';
import { buildAuthRendererPayload } from './productContext.ts';

const route = accountRoutes.productContext;

async function signedIn(t: Parameters<typeof accountOnCore>[0]) {
  const on = await accountOnCore(t);
  const { user } = on.core.people;
  await on.account.passwordSignIn.handleAuthLogin(user.email, user.password);
  const token = on.account.session.token();
  on.core.forgetRequests();
  on.told.length = 0;
  on.done.length = 0;
  const held = () => {
    const release = Promise.withResolvers<void>();
    on.core.steer(route, { until: release.promise, times: 1 });
    return release.resolve;
  };
  const change = (of: object) => {
    const account = on.core.accounts.get(user.userId)!;
    on.core.accounts.update({ ...account, ...of });
  };
  return { ...on, context: on.account.productContext, token, held, change };
}

const stale = { message: 'ProductContext response is stale' };

test('a context is read once for whoever asks at once, and whole only when it changed', async t => {
  const { context, core, token, lifetime, done, change } = await signedIn(t);
  const before = context.currentProductContext();
  const { generation } = lifetime;
  const [first, second] = await Promise.all([
    context.refreshProductContext(token),
    context.refreshProductContext(token),
  ]);
  assert.deepEqual([first === before, second === before], [true, true]);
  assert.deepEqual(
    core.requests(route).map(one => one.status),
    [304],
  );
  assert.deepEqual([lifetime.generation, done], [generation, []]);

  change({ contextGeneration: 2 });
  assert.equal((await context.refreshProductContext(token)).sessionGeneration, 2);
  assert.deepEqual([lifetime.generation, done], [generation + 1, ['runs forgotten']], 'the identity is another one');

  core.steer(route, { status: 200, body: { ok: true, productContext: { ...before, product: 'other' } }, times: 1 });
  await assert.rejects(context.refreshProductContext(token), /does not belong to VeskBrell/);
  assert.equal(context.currentProductContext()?.sessionGeneration, 2);
});

test('the first context after a start clears nothing that was begun without it', async t => {
  const { context, token, done, lifetime, disk } = await signedIn(t);
  context.clearProductContext();
  done.length = 0;
  const { generation } = lifetime;
  await context.refreshProductContext(token);
  assert.deepEqual([done, lifetime.generation], [[], generation]);
  assert.equal(disk.secrets.getStoredSecret('userToken'), token);
});

test('an answer that comes after the session has changed is dropped', async t => {
  const { account, context, core, token, held } = await signedIn(t);
  let release = held();
  const cleared = context.refreshProductContext(token);
  await core.requestTo(route);
  context.clearProductContext();
  release();
  await assert.rejects(cleared, stale);
  assert.equal(context.currentProductContext(), null);

  release = held();
  core.forgetRequests();
  const old = context.refreshProductContext(token);
  await core.requestTo(route);
  const { admin } = core.people;
  await account.passwordSignIn.handleAuthLogin(admin.email, admin.password);
  const current = context.currentProductContext();
  release();
  await assert.rejects(old);
  await assert.rejects(context.refreshProductContext(token), stale);
  assert.equal(context.currentProductContext(), current);
  assert.equal(current?.contextId, core.accounts.get(admin.userId)?.contextId);
});

test('polls reach Core seldom, and the window hears only of changes', async t => {
  const { context, core, clock, token, told, change } = await signedIn(t);
  const poll = async () => {
    context.announceProductContext();
    context.refreshProductContextInBackground(token);
    const asked = core.requests(route).at(-1);
    await asked?.end;
    await settle();
  };
  for (let times = 0; times < 5; times++) await poll();
  assert.deepEqual([core.requests(route).length, told.length], [0, 1], 'once, after the sign-in');

  await clock.advance(30_000);
  context.refreshProductContextInBackground(token);
  await core.requestTo(route);
  await context.refreshProductContext(token);
  assert.deepEqual([core.requests(route).length, told.length], [1, 1]);

  await clock.advance(30_000);
  change({ workspaceId: `workspace_${'0'.repeat(32)}` });
  context.refreshProductContextInBackground(token);
  await context.refreshProductContext(token);
  await settle();
  assert.equal(told.length, 2);
  assert.equal(told[1]?.productContext?.workspaceId, `workspace_${'0'.repeat(32)}`);

  await clock.advance(30_000);
  core.steer(route, { status: 429, headers: { 'retry-after': '120' }, body: {}, times: 1 });
  await assert.rejects(context.refreshProductContext(token), {
    message: 'ProductContext unavailable (HTTP 429)',
    status: 429,
  });
  const asked = core.requests(route).length;
  await clock.advance(119_000);
  await poll();
  assert.equal(core.requests(route).length, asked);
  await clock.advance(1_000);
  await context.refreshProductContext(token);
  assert.equal(core.requests(route).length, asked + 1);
});

test('no token reaches the window', () => {
  const facts = { personalAgent: null, activationLimits: null };
  const extras = { token: 'x', authToken: 'x', accessToken: 'x', productContext: null };
  assert.deepEqual(buildAuthRendererPayload(null, extras, { ...facts, activationLimits: { skills: 1 } }), {
    user: null,
    productContext: null,
    productContextFacts: facts,
  });
  assert.deepEqual(buildAuthRendererPayload(null, { error: 'no' }), { user: null, error: 'no' });
});
