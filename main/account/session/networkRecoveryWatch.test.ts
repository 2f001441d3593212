import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createNetworkRecoveryWatch } from './networkRecoveryWatch.ts';

test('a network that comes back is told once, and waking up always', async () => {
  const clock = new TestClock();
  const log = recordingLog();
  const causes: string[] = [];
  const states: (boolean | Error)[] = [true, true, false, new Error('no answer'), false, true, true];
  const watch = createNetworkRecoveryWatch({
    isOnline() {
      const state = states.shift() ?? true;
      if (state instanceof Error) throw state;
      return state;
    },
    onRecovered(cause) {
      causes.push(cause);
      throw new Error('Nobody hears of this.');
    },
    log,
    clock,
  });
  watch.start();
  watch.start();
  await clock.advance(8_000);
  assert.deepEqual(causes, []);
  await clock.advance(6_000);
  assert.deepEqual(causes, ['online']);
  watch.resumed();
  assert.deepEqual(causes, ['online', 'resume']);
  assert.deepEqual(log.lines, [
    'info: Network is back: reconnecting now.',
    'info: Network check after wake: reconnecting now.',
  ]);
  watch.stop();
  watch.stop();
  assert.equal(clock.waiting, 0);
});
