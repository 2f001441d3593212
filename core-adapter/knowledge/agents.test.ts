import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildVeskAreaRequest, type VeskInputError, veskAreaRequestHeaders } from './agentArea.ts';
import { buildVeskSpaceRequest, sourcePutItem } from './agentSpaces.ts';
import { isPersonalAgentPath, parsePersonalAgentProfile, parsePersonalTaskList } from './personalTasks.ts';

const hex = 'a'.repeat(32);
const veskId = `personal_agent_${hex}`;
const memoryId = 'ABCDEF01-0000-4000-8000-000000000000';

test('an operation on an agent makes one request', () => {
  const root = `/api/personal-agents/${veskId}`;
  assert.deepEqual(buildVeskAreaRequest('memories.delete', { veskId, memoryId }), {
    method: 'DELETE',
    path: `${root}/memories/${memoryId}`,
  });
  assert.deepEqual(buildVeskSpaceRequest('space.updateProfile', { veskId, name: ' Ada ', title: null }), {
    method: 'PUT',
    path: root,
    body: { name: 'Ada', title: null },
  });
  assert.equal(buildVeskSpaceRequest('space.routines', { veskId })?.path, `/api/routines?ownerVeskId=${veskId}`);
  assert.equal(buildVeskSpaceRequest('agents.list', {}), null);
  const created = buildVeskSpaceRequest('space.create', { name: 'Ada', idempotencyKey: 'key-12345' })!;
  assert.equal(veskAreaRequestHeaders(created)['Idempotency-Key'], 'key-12345');
  assert.equal(veskAreaRequestHeaders(buildVeskAreaRequest('knowledge.sources', { veskId }))['X-Vesk-Id'], veskId);
});

test('a bad argument is named in words', () => {
  const cases: [() => unknown, string][] = [
    [() => buildVeskAreaRequest('agents.list', []), 'Arguments must be an object.'],
    [() => buildVeskAreaRequest('contacts.list', { veskId: '..' }), 'Vesk id is invalid.'],
    [() => buildVeskAreaRequest('appearance.put', { style: 'cat' }), 'Style is invalid.'],
    [() => buildVeskSpaceRequest('space.watch', { veskId, conversationId: '..' }), 'Conversation id is invalid.'],
    [() => buildVeskSpaceRequest('space.updateProfile', { veskId, name: null }), 'Profile text is invalid.'],
    [() => sourcePutItem([]), 'Source entry is invalid.'],
    [() => sourcePutItem({ id: 's1' }), 'A change names its source and revision.'],
    [() => sourcePutItem({ label: 'x' }), 'A new source needs its repository.'],
    [() => sourcePutItem({ repository: 'a/..' }), 'Repository is invalid.'],
    [() => sourcePutItem({ repository: 'a/b', removed: true }), 'Removed is invalid.'],
    [() => sourcePutItem({ repository: 'a/b', colour: 1 }), 'Source entry has unsupported fields.'],
  ];
  for (const [build, message] of cases) {
    assert.throws(
      build,
      (error: VeskInputError) => error.message === message && error.code.endsWith('_invalid'),
      message,
    );
  }
});

const at = '2026-01-01T00:00:00Z';
const profile = {
  schema: 'personal-assistant-v1',
  id: veskId,
  contextId: `context_${hex}`,
  product: 'veskbrell',
  name: 'Vesk',
  lifecycle: 'enabled',
  revision: 1,
  createdAt: at,
  updatedAt: at,
};

test('what Core tells of the personal agent is taken whole or not at all', () => {
  assert.deepEqual(parsePersonalAgentProfile(profile), profile);
  assert.equal(parsePersonalAgentProfile(null), null);
  for (const bad of [{ ...profile, more: 1 }, { ...profile, product: 'other' }, undefined]) {
    assert.throws(
      () => parsePersonalAgentProfile(bad),
      /^Error: personal_assistant_contract_invalid$/,
      JSON.stringify(bad),
    );
  }
  const run = { runId: 'r1', conversationId: 'c1', status: 'running' };
  const binding = {
    schema: 'personal-task-v1',
    id: `personal_task_${hex}`,
    agentId: veskId,
    contextId: `context_${hex}`,
    conversationId: 'c1',
    projectId: null,
    goalDigest: 'a'.repeat(64),
    disposition: 'tracking',
    revision: 1,
    runLinks: [{ assistantRunId: 'r1' }],
    createdAt: at,
    updatedAt: at,
  };
  const foreign = { binding, goalText: 'x', facts: { run }, timeline: { run: { ...run, conversationId: 'c2' } } };
  const list = (tasks: unknown[]) => ({ ok: true, schema: 'personal-task-v1', tasks, more: false });
  assert.deepEqual(parsePersonalTaskList(list([])), { tasks: [], more: false });
  for (const bad of [list([foreign]), list(Array.from({ length: 51 }, () => ({}))), { ...list([]), more: 1 }]) {
    assert.throws(() => parsePersonalTaskList(bad), /^Error: personal_task_contract_invalid$/, JSON.stringify(bad));
  }
  assert.deepEqual(
    ['/v1/personal-agent?x=1', '/api/personal-agent/tasks', '/v1/personal-agents'].map(isPersonalAgentPath),
    [true, true, false],
  );
});
