import assert from 'node:assert/strict';
import test from 'node:test';
import { createBusyLimit } from './busyLimit.ts';

test('work for somebody is too much when much of two seconds goes to it, in whatever pieces', () => {
  let now = 0;
  const run = (pieces: number, everyMs: number, takesMs: number) => {
    const isTooMuch = createBusyLimit(() => now);
    return Array.from({ length: pieces }, () => {
      now += everyMs;
      return isTooMuch(() => {
        now += takesMs;
      });
    }).indexOf(true);
  };
  assert.equal(run(1, 10_000, 501), 0);
  assert.equal(run(1_000, 90, 10), -1);
  assert.equal(run(1_000, 10, 20), 24);
  assert.equal(run(1_000, 16, 0), -1);
  assert.ok(run(40_000, 0.001, 0) > 20_000);
});
