import assert from 'node:assert/strict';
import { test } from 'node:test';
import { every, passedSince, pause, steadyNow } from './clock.ts';
import { TestClock } from './testClock.ts';

test('waits run in order of their time, also those started on the way', async () => {
  const clock = new TestClock(0);
  const seen: string[] = [];
  clock.after(20, () => seen.push(`b${clock.now()}`));
  clock.after(10, () => {
    seen.push(`a${clock.now()}`);
    clock.after(5, () => seen.push(`c${clock.now()}`));
  });
  await clock.advance(20);
  assert.deepEqual(seen, ['a10', 'c15', 'b20']);
});

test('a repeated wait ends when it is cancelled, also by its own work', async () => {
  const clock = new TestClock(0);
  let count = 0;
  const stop = every(clock, 10, () => {
    if (++count === 2) stop();
  });
  await clock.advance(100);
  assert.equal(count, 2);
  assert.equal(clock.waiting, 0);
});

test('a pause ends early when its signal aborts, and leaves nothing behind', async () => {
  const clock = new TestClock(0);
  const abort = new AbortController();
  const done = pause(clock, 1000, abort.signal);
  abort.abort();
  await done;
  assert.equal(clock.waiting, 0);
});

test('a clock that is set back neither stops what waits nor makes what is old young again', () => {
  const clock = new TestClock(1_000);
  const now = steadyNow(clock);
  const seen = [now()];
  for (const at of [1_500, 200, 300, 100, 100, 150]) {
    clock.set(at);
    seen.push(now());
  }
  assert.deepEqual(seen, [1_000, 1_500, 1_500, 1_600, 1_600, 1_600, 1_650]);
  assert.deepEqual([passedSince(clock, 100), passedSince(clock, 151)], [50, Number.POSITIVE_INFINITY]);
});
