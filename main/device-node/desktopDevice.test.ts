import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { DeviceHeartbeatThrottle } from '../../core-adapter/core-access/deviceHeartbeatThrottle.ts';
import { deviceBffRoutes, deviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { silentLog } from '../../shared/log.ts';
import { createHubRequests } from '../shared/core-requests/fetchJson.ts';
import { createDesktopDevice } from './desktopDevice.ts';
import { sha256Hex } from './keys/coreDeviceSignatures.ts';
import { deviceOnCore } from './testing/deviceOnCore.ts';

async function desktopOnCore(t: TestContext, platform: NodeJS.Platform = 'linux') {
  const device = await deviceOnCore(t);
  const { clock, core, held, actions } = device;
  const facts = {
    signOuts: Promise.resolve() as Promise<unknown>,
    model: null as string | null,
    ready: [] as string[],
  };
  const desktop = createDesktopDevice({
    system: { hostName: () => 'desk', platform, release: () => '6.1', appVersion: '1.2.3' },
    abilities: () => ({ computer: null, appScriptsOn: false }),
    deviceModel: () => facts.model,
    getIdentity: () => held.identity,
    getUserToken: () => held.userToken,
    actions,
    throttle: new DeviceHeartbeatThrottle({ sha256Hex, clock }),
    fetchJson: createHubRequests({ log: silentLog, clock }).fetchJson,
    bffBaseUrl: core.bffUrl,
    clearRevocationAlert: () => facts.ready.push('alert cleared'),
    sendQueuedSignOuts: () => facts.signOuts,
    clock,
  });
  desktop.onAuthReady(reason => facts.ready.push(reason));
  return { ...device, desktop, facts };
}

test('a desktop tells what it is, in one order', async t => {
  const { desktop, held, facts } = await desktopOnCore(t, 'freebsd');
  const { capabilities, capabilities_status: status, ...record } = desktop.desktopDeviceMetadata();
  assert.ok((capabilities as string[]).includes('vesk_use') && (status as { vesk_use: string }).vesk_use);
  assert.deepEqual(Object.keys(desktop.desktopDeviceMetadata()), [
    'device_name',
    'platform',
    'os_version',
    'app_version',
    'capabilities',
    'capabilities_status',
    'executor_mode',
    'resumeSupport',
    'handoffSupport',
    'permissions',
    'client_mode',
    'gateway_connected',
    'gateway_session_id',
  ]);
  assert.deepEqual([record['device_name'], record['platform']], ['desk (linux)', 'linux']);
  assert.equal(record['gateway_session_id'], held.identity.deviceId);
  facts.model = 'M4 Mac mini';
  assert.equal(desktop.desktopDeviceMetadata()['deviceModel'], 'M4 Mac mini');
  const mac = (await desktopOnCore(t, 'darwin')).desktop.desktopDeviceMetadata();
  assert.equal(mac['device_name'], 'desk (macos)');
});

test('a sign-in goes on whatever comes of its registration, but for a desktop of another account', async t => {
  const { core, held, desktop, facts } = await desktopOnCore(t);
  core.steer(deviceRoutes.register, { status: 500, times: 2 });
  await desktop.registerDesktopDevice(held.userToken, 'device_registered');
  assert.deepEqual(facts.ready, []);
  await desktop.registerDesktopDevice(held.userToken);
  assert.deepEqual(facts.ready, ['alert cleared', 'sign_in']);

  const { desktop: second, core: shared, held: mine, signIn, actions, facts: told } = await desktopOnCore(t);
  await second.registerDesktopDevice(mine.userToken, 'device_registered');
  assert.deepEqual(told.ready, ['device_registered']);
  const first = mine.userToken;
  mine.userToken = (await signIn(shared.people.admin)).token;
  await assert.rejects(second.registerDesktopDevice(mine.userToken), {
    code: 'desktop_device_owner_conflict',
    message: /^This desktop is already linked to another VeskBrell account\./,
  });
  assert.deepEqual(told.ready.slice(1), ['alert cleared', 'sign_in']);
  await second.unregisterDesktopDevice(first);
  actions.resetRegistrationBackoff();
  await second.registerDesktopDevice(mine.userToken);
  assert.notEqual(mine.deviceToken, '');
  await assert.rejects(second.unregisterDesktopDevice(first), { message: /^device_not_found: .* \(HTTP 404\)$/ });
});

test('a registration lets earlier accounts sign out first, and ends when its own does', async t => {
  const { clock, core, held, desktop, facts } = await desktopOnCore(t);
  const signedOut = Promise.withResolvers<void>();
  facts.signOuts = signedOut.promise;
  const asked = () => core.requests(deviceRoutes.register).length;
  const token = held.userToken;
  const first = desktop.registerDesktopDevice(token);
  await clock.advance(3_999);
  assert.equal(asked(), 0);
  signedOut.reject(new Error('offline'));
  await first;
  assert.equal(asked(), 2);

  facts.signOuts = new Promise(() => {});
  const second = desktop.registerDesktopDevice(token);
  await clock.advance(4_000);
  await second;
  assert.equal(asked(), 4);

  const third = desktop.registerDesktopDevice(token);
  held.userToken = 'another';
  await clock.advance(4_000);
  await third;
  assert.equal(asked(), 4);
  await desktop.registerDesktopDevice('');
});

test("the hub's heartbeat reports what Core asks for", async t => {
  const { clock, core, held, desktop } = await desktopOnCore(t);
  const { heartbeat } = deviceBffRoutes;
  await desktop.registerDesktopDevice(held.userToken);
  assert.equal(await desktop.heartbeatDesktopDevice(held.userToken), 'sent');
  assert.equal(await desktop.heartbeatDesktopDevice(held.userToken), 'skipped');
  assert.equal(JSON.parse(core.requests(heartbeat)[0]!.text).gateway_connected, true);
  core.steer(heartbeat, { status: 429, body: { code: 'slow_down', retryAfterMs: 1_500 }, times: 1 });
  assert.deepEqual(await desktop.sendDesktopDeviceHeartbeat(held.userToken), {
    ok: false,
    status: 429,
    retryAfter: '2',
    error: 'slow_down: Desktop device heartbeat failed (HTTP 429)',
  });
  await clock.advance(600_000);
  core.steer(heartbeat, { status: 503, body: {}, headers: { 'retry-after': '7' }, times: 1 });
  assert.equal((await desktop.sendDesktopDeviceHeartbeat(held.userToken)).retryAfter, '7');
});
