import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSameWish } from './answers.ts';

test('only the very same press is no second wish', () => {
  const close = (tab: string) => () => tab;
  const first = close('first');
  const cases: [one: unknown[], other: unknown[], isSame: boolean][] = [
    [[], [], true],
    [[{ runId: 'a' }, true], [{ runId: 'a' }, true], true],
    [[{ runId: 'a' }], [{ runId: 'b' }], false],
    [['a'], ['a', undefined], false],
    [[first], [first], true],
    // Two of them look alike as data, and close two tabs.
    [[first], [close('second')], false],
  ];
  for (const [one, other, isSame] of cases) assert.equal(isSameWish(one, other), isSame, JSON.stringify([one, other]));
});
