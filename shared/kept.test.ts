import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BoundedMap } from './boundedMap.ts';
import { Latest } from './latest.ts';
import { OutputTail, tailText } from './outputTail.ts';
import { RateLimiter } from './rateLimiter.ts';

test('a bounded map forgets its oldest entry, by either rule', () => {
  for (const [repeated, left] of [
    ['moves-to-end', ['a', 'c']],
    ['keeps-place', ['b', 'c']],
  ] as const) {
    const map = new BoundedMap<string, number>(2, { repeated });
    map.set('a', 1).set('b', 2).set('a', 3).set('c', 4);
    assert.deepEqual([...map.keys()], left, repeated);
  }
});

test('so many events in any minute; a refused one does not prolong the wait', () => {
  let now = 0;
  const limiter = new RateLimiter(2, () => now);
  const cases = [
    [0, true],
    [10_000, true],
    [30_000, false],
    [59_999, false],
    [60_001, true],
    [60_002, false],
    [70_000, true],
  ] as const;
  for (const [at, admitted] of cases) {
    now = at;
    assert.equal(limiter.take(), admitted, `${at}`);
  }
});

test('a turn is current until the next one, or until all end', () => {
  const latest = new Latest();
  const first = latest.next();
  assert.equal(first.current, true);
  const second = latest.next();
  assert.deepEqual([first.current, second.current], [false, true]);
  latest.end();
  assert.equal(second.current, false);
});

test('the tail of a stream begins at a character and counts everything', () => {
  const bytes = (text: string) => new TextEncoder().encode(text);
  const tail = new OutputTail(8);
  for (const piece of ['begin', 'ab', '你', 'c\0d']) tail.push(bytes(piece));
  tail.push(bytes('好').subarray(0, 2));
  assert.equal(tail.total, 15);
  assert.equal(tail.text(), '你cd');
  assert.equal(tail.text(7), 'cd');
  assert.equal(tail.text(100), '你cd');
  assert.equal(tailText(bytes('你好'), 4), '好');
  assert.equal(new OutputTail(8).text(), '');
});
