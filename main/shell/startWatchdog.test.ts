import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { watchStart } from './startWatchdog.ts';

test('a window that does not come up is loaded once more, then the application quits', async () => {
  const watch = (clock: TestClock, seen: string[]) =>
    watchStart({ clock, log: silentLog, reload: () => void seen.push('reload'), quit: () => void seen.push('quit') });

  const clock = new TestClock();
  const hung: string[] = [];
  watch(clock, hung);
  await clock.advance(45_000);
  assert.deepEqual(hung, ['reload']);
  await clock.advance(100_000);
  assert.deepEqual(hung, ['reload', 'quit']);

  const late: string[] = [];
  const up = watch(clock, late);
  await clock.advance(50_000);
  up();
  up();
  await clock.advance(100_000);
  assert.deepEqual(late, ['reload']);
});
