import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parse, parseForwardCompatible, plus, ShapeError, safeParseForwardCompatible, withhold } from './pinned.ts';
import { either, exact, ifReads, list } from './read.ts';
import { bool, count, is, text } from './values.ts';

const shape = exact({
  id: text(),
  items: list(either(exact({ kind: is('a'), n: count }), exact({ kind: is('b'), n: count, m: count }))),
});

test('keys that a newer Core added are dropped at every depth and named once', () => {
  const dropped: string[] = [];
  const sent = {
    id: 'x',
    items: [
      { kind: 'a', n: 1, new: 1 },
      { kind: 'b', n: 1, m: 2, old: 2 },
    ],
    more: { deep: 1 },
  };
  const before = structuredClone(sent);
  const got = parseForwardCompatible(shape, sent, (path, key) => {
    dropped.push(`${path}.${key}`);
    throw new Error('a listener that fails');
  });
  assert.deepEqual(got, {
    id: 'x',
    items: [
      { kind: 'a', n: 1 },
      { kind: 'b', n: 1, m: 2 },
    ],
  });
  assert.deepEqual(dropped.sort(), ['$.items.0.new', '$.items.1.old', '$.more']);
  assert.deepEqual(sent, before);
});

test('anything else fails with the first reading’s issues', () => {
  assert.throws(
    () => parseForwardCompatible(shape, { id: 5, items: [], more: 1 }),
    (error: unknown) => error instanceof ShapeError && error.issues.length === 2 && !error.message.includes('5'),
  );
  assert.deepEqual(safeParseForwardCompatible(shape, null), { success: false });
  assert.throws(() => parse(shape, {}), ShapeError);
});

test('newer facts are taken off, read alone and put back', () => {
  const record = { id: 'x' };
  assert.equal(withhold(record, { reused: bool }).rest, record);
  const { rest, held, dropped } = withhold({ id: 'x', reused: 'yes', fast: true }, { reused: bool, fast: bool });
  assert.deepEqual([rest, held, dropped], [{ id: 'x' }, { fast: true }, ['reused']]);
  assert.deepEqual(plus(exact({ id: text() }), { reused: ifReads(bool) })({ id: 'x', reused: true }), {
    id: 'x',
    reused: true,
  });
});
