import assert from 'node:assert/strict';
import test from 'node:test';
import { withEntry, withKeptValues, withNewestEntry } from './stateMaps.ts';

test('a map is the same to its readers, however long it is and however often one entry changes', () => {
  let map: ReadonlyMap<string, number> = new Map();
  const plain = new Map<string, number>();
  const told = (of: ReadonlyMap<string, number>) => {
    const each: unknown[] = [];
    of.forEach((value, key) => void each.push([key, value]));
    return {
      size: of.size,
      all: [...of],
      each,
      entries: [...of.entries()],
      keys: [...of.keys()],
      values: [...of.values()],
    };
  };
  const keys = Array.from({ length: 20 }, (_, at) => `key ${at}`);
  for (const [value, key] of [...keys, 'key 3', 'key 3', 'key 19', 'key 3', 'new', 'new'].entries()) {
    const before = map;
    const held = told(before);
    map = withEntry(map, key, value);
    plain.set(key, value);
    assert.deepEqual(told(map), told(plain), key);
    assert.deepEqual(told(before), held);
    assert.equal(withEntry(map, key, value), map, key);
    assert.deepEqual([map.get(key), map.get('key 0'), map.has(key), map.has('none')], [value, 0, true, false]);
  }
  assert.equal(
    withKeptValues(map, value => value),
    map,
  );
  assert.deepEqual(
    [...withKeptValues(map, value => (value > 20 ? value : undefined)).keys()],
    ['key 3', 'key 19', 'new'],
  );
});

test('of too many previews the newest stay', () => {
  let map: ReadonlyMap<number, string> | undefined;
  for (let at = 0; at < 200; at++) map = withNewestEntry(map, at, 'x');
  assert.deepEqual([map?.size, map?.has(71), map?.has(72), map?.has(199)], [128, false, true, true]);
});
