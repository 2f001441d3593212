import assert from 'node:assert/strict';
import test from 'node:test';
import { differenceOf, withDifference } from './difference.ts';

test('a state follows from the one before and what changed', () => {
  const row = { a: 1 };
  const held = { title: 'Sum', rows: [row, null], code: 'let a', gone: true };
  for (const next of [
    held,
    { ...held, rows: [...held.rows, { a: 2 }] },
    { ...held, rows: [row] },
    { ...held, rows: [row, { a: 3 }], code: 'let a = 1' },
    { title: null, rows: {}, code: 'other' },
    JSON.parse('{"__proto__": 5, "title": "Sum"}'),
    null,
  ]) {
    const change = differenceOf(held, next);
    const sent = change && JSON.parse(JSON.stringify(change));
    assert.deepEqual(sent ? withDifference(held, sent) : held, next, JSON.stringify(next));
  }
});

test('of a long list only the new member is sent, and the others stay as they are', () => {
  const rows = Array.from({ length: 2_000 }, (_, at) => ({ at, words: 'x'.repeat(50) }));
  const next = [...rows, { at: 2_000, words: 'new' }];
  const change = differenceOf({ rows }, { rows: next });
  assert.ok(change && JSON.stringify(change).length < 150);
  const made = withDifference({ rows }, change) as { rows: unknown[] };
  assert.equal(made.rows[1_999], rows[1_999]);
});
