import assert from 'node:assert/strict';
import { test } from 'node:test';
import { boundsOf, choiceOf, textOf } from './group.ts';

test('what a page passes becomes plain, bounded data', () => {
  const rect = { x: 1, y: -2, width: 3.5, height: 0 };
  const cases: [string, unknown, unknown][] = [
    ['a missing text', textOf(null), ''],
    ['zero as text', textOf(0), '0'],
    ['text that is too long', textOf('x'.repeat(5000), 4096), 'x'.repeat(4096)],
    ['a known choice', choiceOf('in', ['fit', 'in'], 'fit'), 'in'],
    ['an unknown choice', choiceOf('toString', ['fit', 'in'], 'fit'), 'fit'],
    ['a place with more keys', boundsOf({ ...rect, top: 1 }), rect],
    ['a place without a width', boundsOf({ ...rect, width: undefined }), null],
    ['no place', boundsOf('x'), null],
  ];
  for (const [what, got, expected] of cases) assert.deepEqual(got, expected, what);
});
