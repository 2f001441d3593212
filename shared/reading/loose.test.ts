import assert from 'node:assert/strict';
import { test } from 'node:test';
import { amount, compact, first, payload, texts, truth, vocabulary, words } from './loose.ts';

const yes = truth('1 true yes y on enabled', '0 false no n off disabled', 'finite');
const state = vocabulary({ running: 'active in_progress', done: 'complete 7', unknown: '' });

test('the same fact in several spellings', () => {
  const rows: [unknown, unknown][] = [
    [first({ user_id: 'a', userId: 'b' }, 'userId ownerUserId', words), 'b'],
    [first({ owner_user_id: ' a ', userId: ' ' }, 'userId ownerUserId', words), 'a'],
    [first({ a_b: 'x' }, ['aB'], words), undefined],
    [first({ n: '12px', m: ' 7 ' }, 'n m', amount), 7],
    [amount('0x10'), 16],
    [amount('-0x10'), undefined],
    [amount('Infinity'), undefined],
    [amount(true), undefined],
    [yes(' Enabled '), true],
    [yes(2), true],
    [yes(Number.NaN), undefined],
    [truth('yes', 'no', 'never')(1), undefined],
    [state('In Progress'), 'running'],
    [state('toString'), undefined],
    [state(7), 'done'],
    [texts(' a, b,,c '), ['a', 'b', 'c']],
    [texts([' x ', 3, null, {}, '']), ['x', '3']],
    [payload('{"a":1}'), { a: 1 }],
    [payload('[1]'), undefined],
    [compact({ a: undefined, b: null }), { b: null }],
  ];
  for (const [got, expected] of rows) assert.deepStrictEqual(got, expected);
});
