import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ShapeError } from '../../shared/reading/pinned.ts';
import {
  createDeviceNodeClient,
  parseDeviceNodeClaimResponse,
  parseDeviceNodeTaskResponse,
} from './deviceNodeClient.ts';

const hex = 'a'.repeat(32);
const task = {
  taskId: 'device_task_1',
  capability: 'artifact.native.open',
  argumentsDigest: 'b'.repeat(64),
  projectId: `workspace_project_${hex}`,
  pathScopeId: `path_scope_${hex}`,
  checkpointId: `workspace_checkpoint_${hex}`,
  lifecycle: 'leased',
  generation: 1,
  fence: 2,
};
const lease = { taskId: 'device_task_1', leaseId: 'l', leaseToken: 't', generation: 1, fence: 2 };
const work = { task, lease, arguments: { path: 'a', size: 1.5, open: true, none: null } };
const unscoped = { ...task, projectId: null, pathScopeId: null, checkpointId: null };

test('a task comes back as Core sent it, with what the pinned shape does not know', () => {
  for (const sent of [
    task,
    { ...task, failureCode: null },
    { ...unscoped, capability: 'artifact.native.persist', failureCode: 'disk.full' },
  ]) {
    assert.deepEqual(parseDeviceNodeTaskResponse({ ok: true, task: sent }), sent);
    assert.deepEqual(parseDeviceNodeClaimResponse({ ok: true, work: { ...work, task: sent } }), {
      ...work,
      task: sent,
    });
  }
  assert.equal(parseDeviceNodeClaimResponse({ ok: true, work: null }), null);
});

test('what breaks the protocol throws, and says how', () => {
  const cases: [unknown, RegExp | typeof ShapeError][] = [
    [[], /must be an object/],
    [{ ok: true, work: null, more: 1 }, /unknown or missing field/],
    [{ ok: true }, /unknown or missing field/],
    [{ ok: false, work: null }, /claim was not successful/],
    [{ ok: true, work: [] }, /must be an object/],
    [{ ok: true, work: { ...work, task: { ...task, failureCode: 'a b' } } }, /failureCode is not canonical/],
    [{ ok: true, work: { ...work, task: { ...task, failureCode: 'x'.repeat(513) } } }, /failureCode is not canonical/],
    [{ ok: true, work: { ...work, task: { ...task, capability: 'shell' } } }, ShapeError],
    [{ ok: true, work: { ...work, task: { ...task, newer: 1 } } }, ShapeError],
    [{ ok: true, work: { ...work, arguments: { deep: {} } } }, ShapeError],
    [{ ok: true, work: { ...work, arguments: { much: 2 ** 53 } } }, ShapeError],
  ];
  for (const [answer, refusal] of cases) {
    assert.throws(() => parseDeviceNodeClaimResponse(answer), refusal, JSON.stringify(answer));
  }
  assert.throws(() => parseDeviceNodeTaskResponse({ ok: 1, task }), /operation was not successful/);
});

test('the client sends only what reads, to the route of its task', async () => {
  const sent: string[] = [];
  const client = createDeviceNodeClient(async path => {
    sent.push(path);
    return { ok: true, task };
  }, '/v2/');
  await client.heartbeat({ ...lease, taskId: 'a:b' });
  await client.fail({ lease, failureCode: 'gone', failedAt: '2026-01-01T00:00:00Z' });
  await assert.rejects(client.heartbeat({ ...lease, taskId: '' }), ShapeError);
  assert.deepEqual(sent, ['/v2/worker/tasks/a%3Ab/heartbeat', '/v2/worker/tasks/device_task_1/fail']);
});
