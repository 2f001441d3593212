import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Reader, reasons } from '../../shared/reading/read.ts';

const contracts = join(import.meta.dirname, '..');
const modules = globSync('{domains,artifacts,approvals,mcp,projects}/**/*.ts', {
  cwd: contracts,
  exclude: name => name === 'testing',
}).filter(name => !name.endsWith('.test.ts'));

/** A record that holds the value under every name that this module's readers look for. */
const everywhereIn = (name: string) => {
  const quoted = readFileSync(join(contracts, name), 'utf8').matchAll(/'([\w. ]+)'/g);
  const keys = new Set([...quoted].flatMap(([, words]) => words!.split(' ')));
  for (const key of ['constructor', 'toString', '__proto__', 'id']) keys.add(key);
  return (value: unknown) => Object.fromEntries([...keys].map(key => [key, value]));
};

const odd: unknown[] = [
  undefined,
  null,
  '',
  ' ',
  'constructor',
  '__proto__',
  '\ud800',
  'x'.repeat(50_000),
  '{"a": [1',
  '[[]]',
  Number.NaN,
  -1,
  1e308,
  true,
  [],
  [null, [], {}, 'a', 1],
  {},
  Object.create(null),
  { toString: null, valueOf: 1, constructor: [], hasOwnProperty: 'x', length: -1 },
  JSON.parse('{"__proto__": {"id": 1}}'),
];

/** The others are given what this application made itself. */
const reader =
  /^(?:normalize|read|sanitize|infer|extract|looksLike|best|cursor|resolveVeskBrellChat|buildScopedArtifact|buildArtifact|buildLive|buildVeskLive)[A-Z]|V\d$/;
const trusting = new Set([
  'assistantArtifactCursorForV1',
  'inferCoordinateUnit',
  'inferRuntimeArtifactKind',
  'normalizeChatSyncEvent',
  'sanitizeVisibilityRaw',
]);

test('no reader of these records throws, whatever it is given', async () => {
  let readers = 0;
  for (const name of modules) {
    const everywhere = everywhereIn(name);
    const hostile = [...odd, ...odd.map(everywhere), everywhere([everywhere('a'), everywhere({ id: 1 })])];
    for (const [key, read] of Object.entries(await import(join(contracts, name)))) {
      if (typeof read !== 'function' || !reader.test(key) || trusting.has(key)) continue;
      readers++;
      const isPinned = /V\d$/.test(key);
      for (const value of hostile) {
        assert.doesNotThrow(() => (isPinned ? reasons(read as Reader<unknown>, value) : read(value)), `${name} ${key}`);
      }
    }
  }
  assert.ok(readers > 300, String(readers));
});
