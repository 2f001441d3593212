import assert from 'node:assert/strict';
import { test } from 'node:test';
import { structuredText } from './structuredText.ts';

const text = structuredText();
const copy = (value: unknown) => text.read(text.write(value));

test('values cross the line as a structured clone has them', () => {
  const shared = { name: 'shared' };
  const values = [
    [0, -0, Number.NaN, Infinity, 1n, 'text', '', null, undefined, true],
    [[0], ['undefined'], ['again', 0], [[]]],
    { a: undefined, b: { c: [1, { d: null }] }, ['__proto__']: 1, constructor: 2 },
    [shared, shared, { shared }],
    new Date(5),
    new Date(Number.NaN),
    /a+/gi,
    new Map<unknown, unknown>([
      [shared, new Set([1, shared])],
      ['x', undefined],
    ]),
    new Uint8Array([1, 2, 255]),
    new Float64Array([1.5, -1]).subarray(1),
    new Uint8Array([9, 8, 7]).buffer,
    Buffer.from('abc'),
  ];
  for (const value of values) assert.deepEqual(copy(value), structuredClone(value));

  const again = copy([shared, [shared]]) as [object, [object]];
  assert.equal(again[0], again[1][0]);
  const circular: unknown[] = [new Uint8Array(1)];
  circular.push(circular);
  const copied = copy(circular) as unknown[];
  assert.equal(copied[1], copied);
  const error = copy(new TypeError('wrong')) as Error;
  assert.deepEqual([error instanceof TypeError, error.message], [true, 'wrong']);
  for (const refused of [() => {}, Symbol('x'), { a: () => {} }, new WeakMap(), Promise.resolve()]) {
    assert.throws(() => text.write(refused), /could not be cloned/);
  }
});

test('long bytes travel beside the text', () => {
  const value = {
    first: new Uint8Array(100_000).fill(1),
    short: new Uint8Array(3),
    last: new Uint8Array(70_000).fill(2).buffer,
  };
  const long: Uint8Array[] = [];
  const line = text.write(value, long);
  assert.ok(line.length < 200);
  assert.deepEqual(text.read(line, new Uint8Array(Buffer.concat(long)).buffer), value);
});
