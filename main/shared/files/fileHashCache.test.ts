import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fileHashCacheKey, PersistentFileHashCache } from './fileHashCache.ts';

const hash = (digit: string) => digit.repeat(64);

function memory(value?: unknown) {
  let text = JSON.stringify(value);
  let writes = 0;
  return {
    get: () => (text === undefined ? undefined : JSON.parse(text)),
    set: (_key: string, next: unknown) => {
      text = JSON.stringify(next);
      writes++;
    },
    writes: () => writes,
  };
}
const limits = { scopes: 2, entriesPerScope: 3 };

test('what a scan used is there after a restart, and nothing else', () => {
  const store = memory();
  const cache = new PersistentFileHashCache(store, 'k', limits);
  cache.scope('vault:1').set('stale', hash('0'));
  cache.replace('vault:1', [
    ['a', hash('a')],
    ['b', hash('b')],
    ['bad', hash('B')],
    ['a', hash('c')],
  ]);
  const expected = [
    ['a', hash('c')],
    ['b', hash('b')],
  ];
  assert.deepEqual([...cache.scope('vault:1')], expected);
  assert.deepEqual([...new PersistentFileHashCache(store, 'k', limits).scope('vault:1')], expected);
  cache.scope('vault:1').set('later', hash('d')).set('last', hash('e'));
  cache.flush('vault:1');
  const stored = new PersistentFileHashCache(store, 'k', limits).scope('vault:1');
  assert.deepEqual([...stored.keys()], ['b', 'later', 'last'], 'the newest stay');
});

test('the scope that was used longest ago goes first, never the one just written', () => {
  const old = (usedAt?: number) => ({ usedAt, entries: [['k', hash('a')]] });
  const store = memory({ version: 1, scopes: { recent: old(2), unknown: old(), older: old(1) } });
  const cache = new PersistentFileHashCache(store, 'k', limits);
  cache.replace('new', []);
  assert.deepEqual(Object.keys(store.get().scopes), ['recent', 'new']);
  cache.drop('none');
  assert.equal(store.writes(), 1);
  cache.drop('recent');
  assert.equal(cache.scope('recent').size, 0);
  assert.deepEqual(Object.keys(store.get().scopes), ['new']);
});

test('what cannot be believed is not used', () => {
  const entries = [['a', hash('A')], ['b', 'a'.repeat(63)], ['c'], 'd', [1, hash('a')], ['ok', hash('a')]];
  const cache = new PersistentFileHashCache(memory({ version: 1, scopes: { s: { entries } } }), 'k');
  assert.deepEqual([...cache.scope('s').keys()], ['ok']);
  const newer = memory({ version: 2, scopes: { s: { entries } } });
  assert.equal(new PersistentFileHashCache(newer, 'k').scope('s').size, 0);
  cache.replace('/Users/jo', [['a', hash('a')]]);
  assert.notEqual(cache.scope('/Users/jo'), cache.scope('/Users/jo'));
  assert.equal(fileHashCacheKey('a/b', 5, 1700000000123.9), 'a/b\x005\x001700000000123');
  assert.equal(fileHashCacheKey('a', 0, -5), 'a\x000\x000');
});
