import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  allowlistDomain,
  legacyPresetForPolicy,
  type PermissionPolicyV2,
  type PermissionRuleKind,
  permissionPolicyChangeMaterial,
  policyFromLegacyPreset,
  policyFromLocalPreset,
  policyWithAxes,
  rulePattern,
  runnerNormalizedPolicy,
  sanitizePermissionPolicy,
} from './permissionPolicy.ts';
import { LOCAL_PERMISSION_PRESETS_V2, type PermissionPresetRow } from './permissionPresets.ts';
import { policyWithoutRetiredItem, sanitizePolicyInventory } from './policyInventory.ts';

const work = { scope: 'workspace_write', approval: 'workspace_auto', network: 'off' };
const allow = (pattern: string, kind: PermissionRuleKind = 'path') => ({
  effect: 'allow' as const,
  match: { kind, pattern },
});
const read = (value: object) => sanitizePermissionPolicy(value) ?? assert.fail('unreadable');

test('a policy reads only when nothing in it has to be guessed', () => {
  const cases: [object, string | null][] = [
    [work, 'project_work'],
    [{ ...work, runUnsandboxed: 'per_task' }, 'full_access_per_task'],
    [{ ...work, approval: 'every_step', presetId: 'full_access' }, 'custom'],
    [{ scope: 'read_only', approval: 'every_step', network: 'off', presetId: 'full_access' }, 'read_only'],
    [{ ...work, dataPolicy: 'secret', rules: 'none' }, 'project_work'],
    [{ ...work, scope: 'everything' }, null],
    [{ ...work, network: 'on' }, null],
    [{ scope: 'read_only', approval: 'every_step', network: 'package_registries' }, null],
    [{ ...work, runUnsandboxed: null }, null],
    [{ scope: 'unsandboxed', approval: 'never_ask', network: 'on', runUnsandboxed: 'per_task' }, null],
    [{ ...work, network: 'allowlist', allowlist: ['-a.example'] }, null],
  ];
  for (const [value, preset] of cases) {
    assert.equal(sanitizePermissionPolicy(value)?.presetId ?? null, preset, JSON.stringify(value));
  }
  assert.ok(!('dataPolicy' in read({ ...work, dataPolicy: 'secret' })));
  const listed = read({ ...work, network: 'allowlist', allowlist: [' A.example ', 'a.example', '*.b.example', 7] });
  assert.deepEqual(listed.allowlist, ['a.example', '*.b.example']);
  const rules = Array.from({ length: 70 }, (_, at) => (at === 3 ? allow('/etc') : allow(`d${at}/**`)));
  assert.equal(read({ ...work, rules }).rules.length, 63);
});

test('patterns stay in the folder and name real hosts', () => {
  const cases: [PermissionRuleKind, unknown, string | null][] = [
    ['path', ' dist/** ', 'dist/**'],
    ['path', 'a/../b', null],
    ['path', '/a', null],
    ['path', 'C:/a', null],
    ['path', 'a\nb', null],
    ['path', 'a'.repeat(201), null],
    ['domain', '*.example.org', '*.example.org'],
    ['domain', '-a', null],
    ['desktop_action', 'desktop.click', 'desktop.click'],
    ['desktop_action', 'Click', null],
    ['app_tool', 'app.preview.open', 'app.preview.open'],
    ['command', 'npm test', 'npm test'],
    ['command', '', null],
  ];
  for (const [kind, value, expected] of cases) assert.equal(rulePattern(kind, value), expected, `${kind} ${value}`);
  for (const host of ['a..b', '.a', 'a.', '*', 'a.*.b', `${'a'.repeat(64)}.b`])
    assert.equal(allowlistDomain(host), null, host);
});

test('every preset reads back as itself, and changing an axis renames the policy', () => {
  for (const id of Object.keys(LOCAL_PERMISSION_PRESETS_V2) as PermissionPresetRow[]) {
    const policy = policyFromLocalPreset(id);
    assert.deepEqual(sanitizePermissionPolicy(policy), policy);
  }
  const perTask = policyFromLocalPreset('full_access_per_task', { allowlist: [], rules: [allow('dist/**')] });
  assert.equal(policyWithAxes(perTask, { approval: 'never_ask' }).runUnsandboxed, undefined);
  assert.equal(
    policyWithAxes(perTask, { scope: 'unsandboxed', approval: 'never_ask', network: 'on' }).presetId,
    'full_access',
  );
  const listed = read({ ...work, network: 'allowlist', allowlist: ['a.example'] });
  assert.deepEqual(policyWithAxes(listed, { network: 'off' }).allowlist, []);
  assert.deepEqual(policyWithAxes(listed, { approval: 'auto' }).allowlist, ['a.example']);
});

test('an older Runner is told what it can do, and the person what it can not', () => {
  const full = { ...policyFromLocalPreset('full_access'), rules: [allow('a'), allow('b')] };
  assert.deepEqual(legacyPresetForPolicy(full), {
    preset: 'full_access',
    networkPolicyId: null,
    lossy: ['scope_unsandboxed', 'network', 'rules'],
  });
  for (const preset of ['analysis_only', 'project_work', 'strong_isolation'] as const) {
    assert.deepEqual(legacyPresetForPolicy(policyFromLegacyPreset(preset)).lossy, [], preset);
  }
});

test('a change is bound to one text, however its policy was written', () => {
  const policy = read({
    rules: [{ ...allow('dist/**'), note: 'x' }],
    allowlist: ['b.example', 'A.example'],
    network: 'allowlist',
    approval: 'auto',
    scope: 'workspace_write',
  });
  const facts = { rootId: 'local_root_1', baseRevision: 0, policy: runnerNormalizedPolicy(policy), outputPaths: null };
  assert.equal(
    permissionPolicyChangeMaterial(facts),
    'vesk-runner-policy-change:v1:{"baseRevision":0,"outputPaths":null,"policy":{"allowlist":["a.example","b.example"],"approval":"auto","network":"allowlist","presetId":"custom","rules":[{"effect":"allow","match":{"kind":"path","pattern":"dist/**"}}],"scope":"workspace_write"},"rootId":"local_root_1"}',
  );
});

test('an item that was withdrawn can be taken out, and only ever narrows', () => {
  const inventory = sanitizePolicyInventory({
    roots: [
      {
        rootId: 'r1',
        revision: -1,
        explicit: 0,
        retired: [{ kind: 'later' }, { kind: 'approval_never_ask', enforcedAs: 'x' }],
      },
      { rootId: 'no root' },
      { rootId: 'r2', explicit: false, presetId: 'custom', runUnsandboxed: 'per_task' },
    ],
    needsReconfirmation: ['r2', 'r9', 'r2'],
  });
  const unknown = { revision: null, presetId: null, scope: null, approval: null, network: null };
  assert.deepEqual(inventory, {
    roots: [
      { rootId: 'r1', ...unknown, explicit: true, retired: [{ kind: 'approval_never_ask', enforcedAs: 'auto' }] },
      { rootId: 'r2', ...unknown, presetId: 'custom', explicit: false, retired: [], runUnsandboxed: 'per_task' },
    ],
    needsReconfirmation: ['r2'],
  });
  assert.equal(sanitizePolicyInventory({ roots: null }), null);

  const full = policyFromLocalPreset('full_access');
  const listed = read({ ...work, network: 'allowlist', allowlist: ['a.example'], rules: [allow('a'), allow('b')] });
  const broad = { kind: 'rule_too_broad', rule: allow('a'), reason: 'unknown' } as const;
  const host = { kind: 'allowlist_too_broad', host: 'a.example', reason: 'unknown' } as const;
  const standing = { kind: 'standing_unsandboxed', enforcedAs: 'ask_per_operation' } as const;
  const changed = (policy: PermissionPolicyV2 | null) =>
    policy && [policy.scope, policy.approval, policy.network, policy.rules.length, policy.presetId];
  assert.deepEqual(changed(policyWithoutRetiredItem(full, standing)), [
    'workspace_write',
    'never_ask',
    'off',
    0,
    'custom',
  ]);
  assert.deepEqual(changed(policyWithoutRetiredItem(listed, broad)), [
    'workspace_write',
    'workspace_auto',
    'allowlist',
    1,
    'custom',
  ]);
  assert.deepEqual(changed(policyWithoutRetiredItem(listed, host)), [
    'workspace_write',
    'workspace_auto',
    'off',
    2,
    'project_work',
  ]);
  for (const item of [broad, host]) assert.equal(policyWithoutRetiredItem(full, item), null, JSON.stringify(item));
});
