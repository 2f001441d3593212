import assert from 'node:assert/strict';
import { test } from 'node:test';
import { policyFromLocalPreset } from './permissionPolicy.ts';
import {
  canAllowPackageRegistries,
  readTaskScopeEvent,
  sanitizeReconcileFacts,
  sanitizeSuggestedFolderSetting,
  sanitizeTaskScopeEntry,
  sanitizeTaskScopeGrants,
  sanitizeTaskScopeOffer,
} from './taskScope.ts';
import { taskScopeCanonicalOffer, taskScopeGrantMaterial } from './taskScopeMaterial.ts';

const entry = (pattern: string) => ({ area: 'folder' as const, pattern });
const grantId = `run_grant_${'0a'.repeat(16)}`;

test('a scope reads whole or not at all', () => {
  assert.deepEqual(sanitizeTaskScopeEntry(entry('  src/** ')), entry('src/**'));
  const badEntries = [{ ...entry('a'), note: '' }, entry('a\\b'), entry('a\tb'), entry(' '), entry('a'.repeat(513))];
  for (const bad of badEntries) assert.equal(sanitizeTaskScopeEntry(bad), null, JSON.stringify(bad));

  const offer = { scopes: [entry('b'), entry('a')], operations: ['write', 'write'] };
  assert.deepEqual(sanitizeTaskScopeOffer(offer), offer);
  const badOffers = [
    { ...offer, scopes: [] },
    { ...offer, scopes: Array(9).fill(entry('a')) },
    { ...offer, scopes: [entry('a'), entry('')] },
    { ...offer, operations: ['write', 'write', 'write', 'write'] },
    { ...offer, operations: ['format'] },
  ];
  for (const bad of badOffers) assert.equal(sanitizeTaskScopeOffer(bad), null, JSON.stringify(bad));
});

test('offers that mean the same are bound by the same text', () => {
  const one = {
    scopes: [entry('./src/'), entry('a//')],
    operations: ['write' as const, 'delete' as const, 'write' as const],
  };
  const other = { scopes: [entry('a'), entry('src')], operations: ['delete' as const, 'write' as const] };
  assert.deepEqual(taskScopeCanonicalOffer(one), other);
  assert.equal(taskScopeCanonicalOffer({ ...one, scopes: [entry('././a')] }).scopes[0]?.pattern, './a');
  const facts = { runId: 'r', rootId: 'local_root_1', generation: 1 };
  assert.equal(taskScopeGrantMaterial({ ...facts, offer: one }), taskScopeGrantMaterial({ ...facts, offer: other }));
});

test('grants and their events keep what can be read', () => {
  const grant = {
    grantId,
    runId: 'run:1',
    rootId: 'local_root_1',
    scopes: [entry('a')],
    operations: ['move'],
    state: 'active',
  };
  const read = sanitizeTaskScopeGrants({
    grants: [
      { ...grant, createdAt: `2026-01-02T03:04:05Z${' '.repeat(21)}`, source: 'x' },
      { ...grant, state: 'pending' },
    ],
  });
  assert.deepEqual(read, [{ ...grant, source: null, createdAt: null, endedAt: null, endReason: null }]);
  assert.deepEqual(readTaskScopeEvent('task_scope.ended', { payload: { runId: 'r1', grantId, reason: 'finished' } }), {
    kind: 'task_scope.ended',
    runId: 'r1',
    grantId,
    reason: 'finished',
  });
  assert.equal(readTaskScopeEvent('task_scope.changed', {}), null);
});

test('facts beside an approval', () => {
  const files = Array.from({ length: 10 }, (_, at) => ({ path: `f${at}`, verdict: at === 1 ? 'partial' : 'applied' }));
  const read = sanitizeReconcileFacts({ reason: 'diverged', files: ['?', { path: ' ' }, ...files] });
  assert.equal(read?.files.length, 8);
  assert.equal(read?.files[1]?.verdict, 'unknown');
  assert.equal(sanitizeReconcileFacts({ reason: 'other' }), null);
  assert.deepEqual(
    sanitizeSuggestedFolderSetting({ network: 'package_registries', hosts: ['Big.example', 'a.example'] }),
    {
      network: 'package_registries',
      hosts: ['a.example'],
    },
  );
  assert.equal(sanitizeSuggestedFolderSetting({ network: 'on' }), null);
  const answers = (['read_only', 'project_work', 'auto', 'full_access'] as const).map(preset =>
    canAllowPackageRegistries(policyFromLocalPreset(preset)),
  );
  assert.deepEqual(answers, [false, true, true, false]);
});
