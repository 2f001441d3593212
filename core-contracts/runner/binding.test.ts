import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizeRunnerBinding } from './binding.ts';
import { deviceRunBindingTerminal, deviceRunRefusalTerminalCode } from './deviceRunTerminals.ts';
import { counted, isSafeDirectoryPath, isSafeRelativePath, shownLine } from './forms.ts';
import { sanitizeAgentFacts } from './runs/agentFacts.ts';
import { allowsStrongIsolation, sanitizeSandboxReport } from './sandbox.ts';

const hex = (digits: number) => 'ab'.repeat(digits / 2);

test('a path stays inside its folder, whatever its spelling', () => {
  for (const path of ['a', 'src/main.ts', '.env', '…/ü', 'a'.repeat(1_024), `${'é'.repeat(511)}/a`]) {
    assert.ok(isSafeRelativePath(path), path);
  }
  const bad = [
    '',
    '/a',
    'C:a',
    'c:/a',
    'a//b',
    'a/',
    './a',
    'a/./b',
    'a/../b',
    '..',
    'a\\b',
    'a\tb',
    'a\u007f',
    7,
    null,
  ];
  for (const path of [...bad, 'a'.repeat(1_025), `${'é'.repeat(512)}a`])
    assert.ok(!isSafeRelativePath(path), String(path));
  assert.ok(isSafeDirectoryPath(''));
  assert.ok(!isSafeDirectoryPath('/'));
});

test('a number is never made of nothing', () => {
  const cases: [unknown, number | undefined][] = [
    [3, 3],
    ['3', 3],
    ['', undefined],
    [null, undefined],
    [[], undefined],
    [1.5, undefined],
    [-1, undefined],
    [{ toString: 1 }, undefined],
  ];
  for (const [value, expected] of cases) assert.equal(counted()(value), expected, JSON.stringify(value));
});

test('a line for a person is cut between characters and hides nothing', () => {
  assert.equal(shownLine(3)(' a\u202e\nb😀😀'), 'a b');
  assert.equal(shownLine(2)('😀😀😀'), '😀😀');
  assert.equal(shownLine(5)(' \u0000 '), undefined);
});

test("a binding reads with what can be read of it, and never shows a folder's place", () => {
  const row = { rootId: `local_root_${hex(32)}`, generation: '3' };
  const bare = {
    ...row,
    generation: 3,
    label: null,
    editStrategy: null,
    manifest: null,
    createdAt: null,
    protectedPathsRevision: null,
    state: null,
    workspaceBindingId: null,
    projectId: null,
    storageLocation: null,
  };
  assert.deepEqual(sanitizeRunnerBinding(row), bare);
  assert.deepEqual(
    sanitizeRunnerBinding({
      ...row,
      path: '/home/somebody/site',
      displayName: '  site ',
      storageLocation: 'device',
      manifest: { fileCount: 2, totalBytes: '10', digest: hex(64), files: [] },
      state: 'gone',
      workspaceBinding: { bindingId: 'other', projectId: `workspace_project_${hex(32)}` },
    }),
    {
      ...bare,
      label: 'site',
      storageLocation: 'device',
      manifest: { fileCount: 2, totalBytes: 10, digest: hex(64) },
      projectId: `workspace_project_${hex(32)}`,
    },
  );
  assert.equal(sanitizeRunnerBinding({ ...row, rootLabel: '/home/site', label: 'site' })?.label, null);
  for (const bad of [{ generation: 0 }, { generation: null }, { rootId: 'local_root_' }]) {
    assert.equal(sanitizeRunnerBinding({ ...row, ...bad }), null, JSON.stringify(bad));
  }
});

test('a report about the sandbox that contradicts itself is none', () => {
  const report = {
    provider: 'container',
    available: true,
    verificationVersion: 'v1',
    effectivePolicyHash: hex(64),
    networkEgress: 'blocked',
    filesystemWriteScope: 'folder',
    protectedPaths: 'enforced',
  };
  const read = sanitizeSandboxReport(report);
  assert.deepEqual(read, { ...report, unavailableReason: null });
  assert.ok(allowsStrongIsolation([read!]));
  const missing = sanitizeSandboxReport({ ...report, available: false, unavailableReason: 'not_installed' });
  assert.ok(!allowsStrongIsolation([missing!]));
  const bad = [
    { unavailableReason: 'late' },
    { available: false },
    { available: 1 },
    { unavailableReason: 'no code' },
    { effectivePolicyHash: hex(64).toUpperCase() },
  ];
  for (const change of bad) assert.equal(sanitizeSandboxReport({ ...report, ...change }), null, JSON.stringify(change));
});

test('a refused run ends under the code that Core gives it', () => {
  const cases: [unknown, unknown, string][] = [
    ['binding_unknown', 'folder_missing', 'device_runner_folder_missing'],
    ['binding_unknown', 'something', 'device_runner_binding_unknown'],
    ['busy', 'folder_missing', 'device_runner_busy'],
    ['Busy', null, 'device_runner_refused'],
  ];
  for (const [code, detail, expected] of cases) assert.equal(deviceRunRefusalTerminalCode(code, detail), expected);
  assert.equal(deviceRunBindingTerminal('device_runner_folder_missing')?.action, 'restore_folder');
  for (const other of ['constructor', 'device_runner_busy', null])
    assert.equal(deviceRunBindingTerminal(other), null, JSON.stringify(other));
});

test("the agent's facts tell what did not reach Core", () => {
  assert.equal(sanitizeAgentFacts({ signerAttached: true }), null);
  assert.deepEqual(sanitizeAgentFacts({ deviceAgent: { upgradeRequired: 0, lastError: 'x y' } }), {
    state: null,
    upgradeRequired: true,
    hostAttached: null,
    lastError: null,
  });
  const agent = {
    state: 'idle',
    lastError: { code: 'core_unreachable' },
    completionsRefused: ['?', { taskId: 't1', kind: 'receipt', status: 409, attempts: '2' }],
  };
  const empty = { id: null, kind: null, code: null, status: null, attempts: 0, nextAttemptAt: null };
  assert.deepEqual(sanitizeAgentFacts({ signerAttached: false, deviceAgent: agent }), {
    state: 'idle',
    upgradeRequired: false,
    hostAttached: false,
    lastError: 'core_unreachable',
    completionsRefused: [empty, { ...empty, id: 't1', kind: 'receipt', status: 409, attempts: 2 }],
  });
});
