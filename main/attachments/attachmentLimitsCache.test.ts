import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import { createAttachmentLimitsCache } from './attachmentLimitsCache.ts';

async function startCache(t: TestContext) {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const clock = new TestClock();
  const account = { token: desktop.token };
  const cache = createAttachmentLimitsCache({ bffBaseUrl: `${core.bffUrl}/`, userToken: () => account.token, clock });
  const asked = () => core.requests(attachmentRoutes.limits).length;
  return { core, desktop, clock, account, cache, asked, steer: core.steer.bind(null, attachmentRoutes.limits) };
}

test('good limits are kept, and hold while Core cannot be read', async t => {
  const { clock, cache, asked, steer } = await startCache(t);
  const [{ limits, source }, again] = await Promise.all([cache.get(), cache.get({ force: true })]);
  assert.deepEqual([source, limits.upload?.ttlSeconds, again.limits === limits, asked()], ['core', 86_400, true, 1]);
  await clock.advance(299_999);
  await cache.get();
  assert.equal(asked(), 1);

  for (const answer of [
    { status: 500 },
    { body: { limits: { version: 2 } } },
    { status: 307, headers: { location: '/' } },
  ]) {
    await clock.advance(300_000);
    steer({ ...answer, times: 1 });
    assert.deepEqual(await cache.get(), { limits, source: 'core' });
    const before = asked();
    await clock.advance(29_999);
    await cache.get();
    assert.equal(asked(), before);
    await clock.advance(1);
    await cache.get();
    assert.equal(asked(), before + 1);
  }
});

test('a Core without limits, one that stalls, and nobody signed in', async t => {
  const { core, clock, account, cache, asked, steer } = await startCache(t);
  steer({ until: new Promise(() => {}), times: 1 });
  const stalled = cache.get();
  await core.requestTo(attachmentRoutes.limits);
  await clock.advance(10_000);
  const { source, limits } = await stalled;
  assert.deepEqual([source, limits.upload], ['fallback', null]);

  steer({ status: 404, times: 1 });
  assert.equal((await cache.get({ force: true })).source, 'legacy');
  await clock.advance(299_999);
  steer({ status: 503, times: 1 });
  assert.equal((await cache.get({ force: true })).source, 'legacy');

  account.token = ' ';
  const before = asked();
  assert.equal((await cache.get({ force: true })).source, 'fallback');
  assert.equal(asked(), before);
});

test('the limits of an account end with its session, those on their way too', async t => {
  const { core, desktop, account, cache, asked, steer } = await startCache(t);
  const release = Promise.withResolvers<void>();
  steer({ until: release.promise, times: 1 });
  const late = cache.get();
  await core.requestTo(attachmentRoutes.limits);
  cache.clear();
  assert.equal((await late).source, 'fallback');
  release.resolve();
  await desktop.login(core.people.admin);
  account.token = desktop.token;
  assert.equal((await cache.get()).source, 'core');
  assert.equal(asked(), 2);
});
