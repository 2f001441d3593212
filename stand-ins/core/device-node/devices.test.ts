import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authRoutes } from '../../../core-contracts/account/routes.ts';
import { deviceBffRoutes, signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { DEVICE_TOKEN } from '../../../core-contracts/device-node/values.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createLocalCore } from '../localCore.ts';
import { createTestDesktop } from '../testDesktop.ts';

async function registered(t: { after(work: () => Promise<void>): void }) {
  const clock = new TestClock();
  const core = await createLocalCore({ clock });
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const answer = await desktop.register();
  assert.match(answer.body.deviceToken, DEVICE_TOKEN);
  const claim = (waitMs?: number, signal?: AbortSignal) =>
    desktop.signed(
      signedDeviceRoutes.claim,
      signedDeviceRoutes.claim.path(),
      { capabilities: ['project.file.save'], leaseSeconds: 120, ...(waitMs === undefined ? {} : { waitMs }) },
      signal ? { signal } : {},
    );
  const handOut = () =>
    core.deviceTasks.handOut({ deviceId: desktop.deviceId, capability: 'project.file.save', arguments: { a: 1 } });
  return { clock, core, desktop, claim, handOut };
}

test('a device proves its key, and whoever signs something else is told what was refused', async t => {
  const { core, desktop, claim } = await registered(t);
  assert.deepEqual((await claim()).body, { ok: true, work: null });
  const forged = await desktop.signed(signedDeviceRoutes.claim, signedDeviceRoutes.claim.path(), {}, { forge: 'else' });
  assert.equal(forged.status, 401);
  assert.match(forged.body.error.message, /^The request signature was refused: the device key did not sign/);

  // Another account gets the desktop only after the first has left it.
  const first = desktop.token;
  await desktop.login(core.people.admin);
  assert.equal((await desktop.register()).body.error.code, 'desktop_device_owner_conflict');
  const admin = desktop.token;
  desktop.token = first;
  await desktop.ask(authRoutes.logout, authRoutes.logout.path());
  desktop.token = admin;
  assert.equal((await desktop.register()).status, 200);
});

test('a task is claimed, kept, lost with its lease, and completed by whoever holds the next one', async t => {
  const { clock, core, desktop, claim, handOut } = await registered(t);
  const { taskHeartbeat, taskComplete } = signedDeviceRoutes;
  const waiting = claim(25_000);
  await core.requestTo(signedDeviceRoutes.claim);
  const { taskId } = handOut();
  const { work } = (await waiting).body;
  assert.deepEqual([work.task.taskId, work.task.lifecycle, work.arguments], [taskId, 'leased', { a: 1 }]);

  const beat = () => desktop.signed(taskHeartbeat, taskHeartbeat.path({ taskId }), work.lease);
  const complete = (lease: unknown) =>
    desktop.signed(taskComplete, taskComplete.path({ taskId }), { lease, evidence: { saved: true } });
  await clock.advance(100_000);
  assert.equal((await beat()).status, 200);
  await clock.advance(100_000);
  assert.equal((await beat()).status, 200);
  await clock.advance(121_000);
  const late = await complete(work.lease);
  assert.deepEqual([late.status, late.body.error.code], [409, 'device_node_lease_stale']);

  const next = (await claim()).body.work;
  assert.deepEqual([next.lease.generation, next.lease.fence], [2, 2]);
  assert.equal((await complete(next.lease)).body.task.lifecycle, 'completed');
  assert.deepEqual((await core.deviceTasks.settled(taskId)).evidence, { saved: true });
  assert.equal((await claim(25_001)).body.error.code, 'device_task_v2_claim_invalid');
});

test('work for a claim whose client has gone goes to the next one', async t => {
  const { core, claim, handOut } = await registered(t);
  const leave = new AbortController();
  const left = claim(25_000, leave.signal);
  const request = await core.requestTo(signedDeviceRoutes.claim);
  leave.abort();
  await assert.rejects(left);
  assert.equal(await request.end, 'client gone');
  const { taskId } = handOut();
  assert.equal((await claim()).body.work.task.taskId, taskId);
});

test('the approval key changes under the old one', async t => {
  const { core, desktop } = await registered(t);
  const { remoteApprovalKey } = deviceBffRoutes;
  const key = async () => (await desktop.ask(remoteApprovalKey, remoteApprovalKey.path())).body;
  const old = await key();
  assert.deepEqual([Object.keys(old), old.rotations], [['ok', 'key', 'rotations'], []]);
  core.approvalKeys.rotate();
  const next = await key();
  assert.deepEqual([next.rotations[0].fromKeyId, next.rotations[0].toKeyId], [old.key.keyId, next.key.keyId]);
});
