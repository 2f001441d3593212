import assert from 'node:assert/strict';
import { test } from 'node:test';
import { contextBudget } from '../testing/contextBudget.ts';
import { assistantContextBreakdown, assistantContextEffort } from './contextBreakdown.ts';
import type { AssistantContextBudget } from './contextBudget.ts';

const budget = contextBudget() as AssistantContextBudget;
const read = (breakdown: unknown) => assistantContextBreakdown({ ...budget, breakdown });
const none = { mcpTools: null, memoryFiles: null, skills: null };

test('the first form of a breakdown may leave out much', () => {
  const rows = [
    { key: 'system', tokens: 400 },
    { key: 'messages', tokens: 100 },
  ];
  const old = { version: 1, rows };
  const bare = {
    version: 1,
    surface: null,
    tokensSource: null,
    deferred: [],
    autocompactBufferTokens: null,
    lists: none,
    rows: rows.map(row => ({ ...row, layer: null, cache: null })),
    budget: null,
    cacheReceipt: null,
  };
  const named = { name: 'read', tokens: null, deferred: false };
  const cases: [sent: object, expected: object | null][] = [
    [{}, bare],
    [{ deferred: null, lists: null, newer: 1 }, bare],
    [{ autocompactBufferTokens: 500 }, { ...bare, autocompactBufferTokens: 500 }],
    [{ autocompactBufferTokens: 501 }, null],
    [
      { lists: { mcpTools: [{ name: 'read', newer: 1 }], skills: [], other: 1 } },
      { ...bare, lists: { ...none, mcpTools: [named] } },
    ],
    [{ lists: { mcpTools: [{ name: 'read', deferred: null }] } }, null],
    [{ rows: [rows[0], rows[0]] }, null],
    [{ rows: [rows[0]] }, null],
    [{ rows: [{ ...rows[0], tokens: 500, layer: 'turn' }] }, null],
    [{ version: 3 }, null],
  ];
  for (const [more, expected] of cases) assert.deepEqual(read({ ...old, ...more }), expected, JSON.stringify(more));
  assert.equal(read(undefined), null);
});

test('the second form is whole', () => {
  const row = { key: 'system', tokens: 500, layer: 'static', cache: 'cached' };
  const receipt = {
    version: 1,
    callIndex: 1,
    promptTokens: 500,
    cachedTokens: 400,
    cacheWriteTokens: null,
    outputTokens: null,
    hitShare: 0.8,
    runHitShare: null,
    cachedThroughRow: 'system',
    missCause: null,
    expectedRebuild: false,
    costUsd: 0.0123,
  };
  const sent = {
    version: 2,
    surface: 'chat',
    tokensSource: 'estimate',
    rows: [row],
    deferred: [],
    autocompactBufferTokens: 9_999,
    budget: { nonMessageCapTokens: 1, nonMessageTokens: 2, over: true, overRows: ['system', 'system'] },
    lists: none,
    cacheReceipt: receipt,
  };
  const plain = { ...sent, lists: {} };
  assert.deepEqual(read(plain), sent);
  const { cache: _, ...uncached } = row;
  assert.deepEqual(read({ ...plain, rows: [uncached] })?.rows, [{ ...row, cache: null }]);
  const deferred = { key: 'tools', tokens: 1, items: 1 };
  const refused: object[] = [
    { lists: { tools: [] } },
    { lists: { mcpTools: null } },
    { deferred: [deferred, deferred] },
    { rows: [{ ...row, cache: null }] },
    { rows: [{ ...row, tokens: 499 }] },
    { cacheReceipt: { ...receipt, version: 2 } },
    { cacheReceipt: { ...receipt, callIndex: 0 } },
    { cacheReceipt: { ...receipt, costUsd: 100_001 } },
    { newer: 1 },
  ];
  for (const more of refused) assert.equal(read({ ...plain, ...more }), null, JSON.stringify(more));
});

test('an effort that is new to this build is not told', () => {
  assert.deepEqual(assistantContextEffort(budget), { effortTier: null, reasoningEffort: null });
  assert.deepEqual(assistantContextEffort({ ...budget, effortTier: 'deep', reasoningEffort: 'heroic' }), {
    effortTier: 'deep',
    reasoningEffort: null,
  });
});
