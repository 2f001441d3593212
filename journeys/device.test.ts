import assert from 'node:assert/strict';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deviceBffRoutes, deviceRoutes, signedDeviceRoutes } from '../core-contracts/device-node/routes.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../core-contracts/runner/controlRoutes.ts';
import { generateIdentity } from '../main/device-node/keys/deviceIdentityCore.ts';
import type { LocalCore } from '../stand-ins/core/localCore.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';

declare const veskBrell: WindowApi;

const { claim } = signedDeviceRoutes;

async function logIn(page: Page, { email, password }: LocalCore['people']['user']) {
  const { success } = await page.evaluate((...who) => veskBrell.auth.login(...who), email, password);
  assert.equal(success, true);
}
const identityOf = (page: Page) => page.evaluate(() => veskBrell.identity.get());
/** An idle device asks Core for work every few seconds; one whose person is at work does it at once. */
const stir = (page: Page) => page.evaluate(() => veskBrell.chat.cancel(null));

test('a signed-in computer proves its key, shows that it is there, and owns up to what it cannot do', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  await using application = await desk.start();
  const { page } = application;
  const { deviceId } = await identityOf(page);
  await logIn(page, core.people.user);
  assert.deepEqual(
    core.requests(deviceRoutes.register).map(({ status }) => status),
    [428, 200],
  );
  assert.equal(core.devices.get(deviceId)?.userId, core.people.user.userId);
  // Whether it may be watched from elsewhere is asked now, and not at some later poll.
  const settings = core.requestTo(LOCAL_RUNNER_CONTROL_ROUTES.settings, ({ status }) => status === 200);
  assert.ok(await Promise.race([settings, new Promise(resolve => setTimeout(resolve, 10_000))]));
  await page.evaluate(() => veskBrell.auth.getUser());
  assert.equal((await core.requestTo(deviceBffRoutes.heartbeat)).path, deviceBffRoutes.heartbeat.path({ deviceId }));

  // Core hands out what this device never offered.
  const capability = 'test.unserved';
  const { taskId } = core.deviceTasks.handOut({ deviceId, capability });
  const work = await core.deviceTasks.claim(deviceId, [capability], 0, new AbortController().signal);
  // The Local Runner asks on a lane of its own.
  const isOurs = ({ text }: { text: string }) => !text.includes('runnerLane');
  core.steer(claim, { body: { ok: true, work }, when: isOurs, times: 1 });
  await stir(page);
  const { task } = await core.deviceTasks.settled(taskId);
  assert.deepEqual([task.lifecycle, task.failureCode], ['failed', 'desktop_task_capability_unavailable']);
});

test('the identity moves by a file, and stays through a restart and a clearing of all data', async () => {
  await using desk = await setUpDesk();
  const { core, folder } = desk;
  const file = join(folder, 'identity.json');
  const before = await desk.start();
  const { page, electron } = before;
  const first = await identityOf(page);

  const exported = () => page.evaluate(() => veskBrell.identity.export());
  const imported = () => page.evaluate(() => veskBrell.identity.import());
  await electron.answerSaveDialog(null);
  assert.deepEqual(await exported(), { success: false });
  await electron.answerSaveDialog(file);
  assert.deepEqual(await exported(), { success: true, path: file });
  assert.equal(statSync(file).mode & 0o777, 0o600);
  const content = JSON.parse(readFileSync(file, 'utf8'));
  assert.deepEqual([content.deviceId, content.publicKeyPem], [first.deviceId, first.publicKey]);
  const [box] = await electron.calls('dialog.showSaveDialog');
  assert.match(JSON.stringify(box), new RegExp(`vesk-brell-identity-${first.deviceId.slice(0, 8)}\\.json`));

  await logIn(page, core.people.user);
  // Another computer's public key beside this one's private key.
  const other = generateIdentity();
  writeFileSync(file, JSON.stringify({ ...content, publicKeyPem: other.publicKeyPem }));
  await electron.answerOpenDialog([file]);
  assert.deepEqual(await imported(), { success: false, error: 'Invalid identity file format' });
  assert.deepEqual(await identityOf(page), first);
  writeFileSync(file, JSON.stringify({ version: 1, ...other }));
  await electron.answerOpenDialog([file]);
  assert.deepEqual(await imported(), { success: true, deviceId: other.deviceId });
  await logIn(page, core.people.user);
  assert.equal(core.devices.get(other.deviceId)?.userId, core.people.user.userId);
  await before.close();

  core.forgetRequests();
  await using after = await desk.start();
  await stir(after.page);
  const { headers } = await core.requestTo(claim);
  assert.equal(headers['x-vesk-desktop-device-id'], other.deviceId);
  assert.deepEqual(core.requests(deviceRoutes.register), []);

  await after.electron.answerMessageBox('Clear data');
  assert.deepEqual(await after.page.evaluate(() => veskBrell.app.clearAllData()), { success: true });
  await logIn(after.page, core.people.user);
  const [registration] = core.requests(deviceRoutes.register);
  assert.equal(JSON.parse(registration?.text ?? '').device_id, other.deviceId);
});
