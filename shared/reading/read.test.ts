import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as r from './read.ts';
import { any, bool, count, id, int, is, object, oneOf, text, time } from './values.ts';

type Case = [name: string, reader: r.Reader<unknown>, value: unknown, expected: unknown];

const pair = r.record({ a: count, b: r.optional(r.nullable(text())) });
const cases: Case[] = [
  ['other keys are left out', pair, { a: 1, c: 2 }, { a: 1 }],
  ['an optional key may be null when it says so', pair, { a: 1, b: null }, { a: 1, b: null }],
  ['an optional key that is there must read', pair, { a: 1, b: 5 }, undefined],
  ['a member of value undefined is missing', r.exact({ a: r.optional(count) }), { a: undefined }, {}],
  ['an exact record refuses others', r.exact({ a: count }), { a: 1, c: 2 }, undefined],
  ['inherited names are ordinary keys', r.record({ constructor: r.orNull(text()) }), {}, { constructor: null }],
  ['null is a value, not a refusal', r.or(r.nullable(count), 7), null, null],
  ['what does not read becomes null', r.record({ a: r.orNull(count) }), { a: 'x' }, { a: null }],
  ['a missing key becomes null too', r.record({ a: r.orNull(count) }), {}, { a: null }],
  ['but not when it must be present', r.record({ a: r.present(r.orNull(count)) }), {}, undefined],
  ['what does not read is left out', r.record({ a: r.ifReads(count) }), { a: 'x' }, {}],
  ['a default stands for a missing key only', r.record({ a: r.defaulted(count, () => 3) }), {}, { a: 3 }],
  ['and not for a bad one', r.record({ a: r.defaulted(count, () => 3) }), { a: 'x' }, undefined],
  ['the first key that reads feeds a field', r.record({ a: r.from(['x', 'y'], count) }), { x: 'no', y: 2 }, { a: 2 }],
  ['and is known to an exact record', r.exact({ a: r.from('x', count) }), { x: 1 }, { a: 1 }],
  ['a field worked out', r.record({ n: r.orNull(r.self(it => Object.keys(it).length || undefined)) }), {}, { n: null }],
  ['a list whose items must all read', r.list(count, 2), [1, 'x'], undefined],
  ['a list that is too long', r.list(count, 2), [1, 2, 3], undefined],
  ['only the first are looked at', r.readable(count, { look: 2 }), ['x', 1, 2], [1]],
  ['only the first readable are kept', r.readable(count, { keep: 2 }), ['x', 1, 2, 3], [1, 2]],
  ['a list in sight without its unreadable rows', r.rows(count), ['x', 1], [1]],
  ['an empty list in sight', r.rows(count), [], []],
  ['a list in sight of which nothing reads', r.rows(count), ['x'], undefined],
  ['of equal keys the first', r.readable(pair, { by: it => it.a }), [{ a: 1, b: 'p' }, { a: 1 }], [{ a: 1, b: 'p' }]],
  [
    'a map keeps odd names as its own',
    r.map(text(), count),
    JSON.parse('{"__proto__":1}'),
    JSON.parse('{"__proto__":1}'),
  ],
  ['the first branch that takes it', r.either(count, text()), 'x', 'x'],
  ['the branch that the record names', r.variants('k', { a: r.exact({ k: is('a') }) }), { k: 'a' }, { k: 'a' }],
  ['an inherited name names no branch', r.variants('k', { a: object }), { k: 'constructor' }, undefined],
  ['a rule across fields', r.rules(pair, (it, report) => it.a > 1 && report('too many', 'a')), { a: 2 }, undefined],
];

test('readers read and refuse', () => {
  for (const [name, reader, value, expected] of cases) assert.deepStrictEqual(reader(value), expected, name);
});

test('what came is given back as it came', () => {
  const sent = { a: 1, newer: true };
  assert.equal(r.asSent(pair)(sent), sent);
});

test('reasons name every place and no value', () => {
  const shape = r.exact({
    lots: r.list(r.exact({ source: oneOf(['a', 'b']), at: time })),
    kind: r.either(is('x'), r.exact({ z: bool })),
    sum: r.rules(int(), (it, report) => it > 3 && report('Too much.')),
    gone: any,
  });
  const value = {
    lots: [
      { source: 'a', at: 'secret' },
      { source: 'c', at: '2026-01-01T00:00:00Z', more: 1 },
    ],
    kind: 'y',
    sum: 4,
  };
  const issues = r.reasons(shape, value);
  assert.deepEqual(
    issues.map(issue => `${issue.code} ${r.issuePlace(issue, 'it')}`),
    [
      'invalid it.lots[0].at',
      'invalid it.lots[1].source',
      'unrecognized_keys it.lots[1].more',
      'invalid_union it.kind',
      'rule it.sum',
      'missing it.gone',
    ],
  );
  assert.ok(!JSON.stringify(issues).includes('secret'));
  assert.throws(
    () => r.strict(shape, issue => new RangeError(r.issuePlace(issue)))(value),
    /^RangeError: lots\[0\]\.at$/,
  );
});

test('a broken rule does not silence the rules around it', () => {
  const inner = r.rules(r.record({ a: count }), (_, report) => report('inner'));
  const outer = r.rules(r.record({ in: inner }), (_, report) => report('outer'));
  assert.deepEqual(
    r.reasons(outer, { in: { a: 1 } }).map(issue => issue.message),
    ['inner', 'outer'],
  );
  assert.deepEqual(inner.plain({ a: 1 }), { a: 1 });
});

test('a reader of the whole record stands outermost only', () => {
  assert.throws(() => r.list(r.from('a', count)), TypeError);
  assert.throws(() => r.nullable(r.self(() => 1)), TypeError);
  assert.deepEqual(r.record({ a: r.orNull(r.where(r.from('b', count), it => it > 1)) })({ b: 1 }), { a: null });
});

test('ids and times', () => {
  const times: [string, boolean][] = [
    ['2026-02-28T23:59:59.123Z', true],
    ['2026-02-29T00:00:00Z', false],
    ['2028-02-29T00:00:00+10:00', true],
    ['2026-04-31T00:00:00Z', false],
    ['2026-04-01T00:00:00', false],
    ['2026-04-01', false],
  ];
  for (const [value, reads] of times) assert.equal(time(value) !== undefined, reads, value);
  assert.equal(id('run')(`run_${'0a'.repeat(16)}`) !== undefined, true);
  assert.equal(id('run')(`run_${'0A'.repeat(16)}`), undefined);
  assert.equal(id('run')(`run_${'0a'.repeat(16)}\n`), undefined);
});
