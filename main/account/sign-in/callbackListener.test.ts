import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createCallbackListener } from './callbackListener.ts';

test('it listens as long as a sign-in is pending, and hands on what the browser brings', async t => {
  const clock = new TestClock();
  const pending = { until: (clock.now() + 10) as number | null };
  const received: string[] = [];
  const listener = createCallbackListener({
    loginStates: { nextExpiry: () => pending.until },
    receive(callback) {
      received.push(callback);
      return { success: false };
    },
    locale: () => 'zh',
    address: { host: '127.0.0.1', port: 0 },
    log: silentLog,
    clock,
  });
  t.after(listener.stopOAuthCallbackServer);
  const [returnTo, again] = await Promise.all([
    listener.startOAuthCallbackServer(),
    listener.startOAuthCallbackServer(),
  ]);
  assert.equal(returnTo, again);
  const answer = await fetch(`${returnTo}?code=%3Cb%3E&state=a%26b`);
  assert.deepEqual([answer.status, received], [400, ['veskbrell://auth/callback?code=%3Cb%3E&state=a%26b']]);
  assert.doesNotMatch(await answer.text(), /<b>/);
  for (const other of [returnTo.replace('callback', ''), returnTo.replace('/auth/callback', '//')]) {
    assert.equal((await fetch(other)).status, 404, JSON.stringify(other));
  }
  assert.equal((await fetch(returnTo, { method: 'POST' })).status, 404);
  assert.equal(received.length, 1);

  listener.scheduleOAuthCallbackServerClose();
  assert.equal(clock.nextIn, 1_000, 'never sooner, so that the last page can still be answered');
  pending.until = clock.now() + 600_000;
  await clock.advance(1_000);
  assert.equal(clock.nextIn, 599_050);
  pending.until = null;
  await clock.advance(599_050);
  await assert.rejects(fetch(returnTo));
});
