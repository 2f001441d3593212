import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { createCoreActivity } from '../../core-adapter/core-access/coreActivity.ts';
import type { ProductContext } from '../../core-adapter/core-access/productContext.ts';
import { deviceRoutes, signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { silentLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import { createDevicePolling, type DevicePollingOptions } from './devicePolling.ts';
import type { ClaimLane } from './deviceTaskClaims.ts';
import type { DevicePollOutcome } from './polling/devicePollOutcome.ts';
import { deviceOnCore, testContext } from './testing/deviceOnCore.ts';

const { claim } = signedDeviceRoutes;
const work: DevicePollOutcome = { kind: 'ok', idle: false, longPolled: false, hintMs: null };

class TestWindow extends EventEmitter {
  shown = true;
  isDestroyed = () => false;
  isVisible = () => this.shown;
  isMinimized = () => false;
  isFocused = () => this.shown;
  show() {
    this.shown = true;
    this.emit('show');
  }
  hide() {
    this.shown = false;
    this.emit('hide');
  }
}

/** The hub's side of it, around a device that a test brings. */
function hubAround(clock: TestClock, node: DevicePollingOptions['node'], coolDownMs = () => 0) {
  const window = new TestWindow();
  const power = new EventEmitter();
  const held = { userToken: 'user', leaving: false, vault: false, context: testContext('a') as ProductContext | null };
  const told: string[] = [];
  const activity = createCoreActivity(clock);
  const polling = createDevicePolling({
    node,
    getUserToken: () => held.userToken,
    signOutInFlight: () => held.leaving,
    currentContextBinding: () => held.context,
    refreshProductContextInBackground: token => told.push(`refresh ${token}`),
    mainWindow: () => window,
    power,
    hasRecentVaultWork: () => held.vault,
    nudgeDeviceQueue: () => told.push('nudge'),
    log: silentLog,
    activity,
    pacing: { clock, coolDownMs, random: () => 0 },
  });
  return { window, power, held, told, activity, polling };
}

/** A device whose claims take no time; `polls` tells when each began, and how long it may wait at Core. */
function scriptedDevice(lanes: ClaimLane[] = []) {
  const clock = new TestClock();
  const begun = clock.now();
  const polls: [at: number, waitMs: number | undefined][] = [];
  const facts = { outcome: work, pending: false, desktopRun: false, resets: 0 };
  const hub = hubAround(clock, {
    actions: {
      deviceNodeId: 'device_node_1',
      async poll(_device, { waitMs } = {}) {
        polls.push([clock.now() - begun, waitMs]);
        return facts.outcome;
      },
      furtherLanes: () => lanes,
      hasPendingCommands: () => facts.pending,
      desktopRunInProgress: () => facts.desktopRun,
      keepsClaimingWhileHidden: () => facts.desktopRun,
      resetRegistrationBackoff: () => void facts.resets++,
    },
    desktop: { desktopDeviceMetadata: () => ({}), registerDesktopDevice: () => assert.fail('registered') },
  });
  return { clock, polls, facts, ...hub };
}

test('a signed-in desktop registers, and does what Core has for it while its claim waits there', async t => {
  const { core, clock, cooldown, actions, held } = await deviceOnCore(t);
  const desktop = {
    desktopDeviceMetadata: () => ({ device_name: 'test' }),
    registerDesktopDevice: async () => void (await actions.register({ device_name: 'test' })),
  };
  actions.attachTaskHandler({ capability: 'test.echo', available: () => true, execute: async ({ args }) => args });
  const { polling, told, window, activity } = hubAround(clock, { actions, desktop }, cooldown.remainingMs);
  const outcomes: string[] = [];
  polling.onPolled(({ kind }) => outcomes.push(kind));
  const stop = polling.startDeviceNodePolling();
  assert.equal(polling.startDeviceNodePolling(), stop);
  t.after(async () => stop());
  await clock.advance(5000);
  await core.requestTo(claim);
  assert.equal(core.requests(deviceRoutes.register).length, 2);

  const { deviceId } = held.identity;
  const ignored = core.deviceTasks.handOut({ deviceId, capability: 'test.unknown' });
  const echoed = core.deviceTasks.handOut({ deviceId, capability: 'test.echo', arguments: { word: 'hello' } });
  assert.deepEqual((await core.deviceTasks.settled(echoed.taskId)).evidence, { word: 'hello' });
  assert.equal(core.deviceTasks.get(ignored.taskId)?.task.lifecycle, 'queued');

  // Core asks for a pause: the loop keeps still, a person does not have to.
  core.steer(claim, { status: 429, body: {}, headers: { 'retry-after': '60' }, times: 1 });
  await clock.advance(3000);
  await until(
    'Core has answered',
    () => outcomes.length >= 2,
    () => clock.advance(0),
  );
  assert.deepEqual(outcomes, ['ok', 'rate-limited']);
  core.forgetRequests();
  window.show();
  activity.note();
  await clock.advance(59_999);
  assert.deepEqual(core.requests(), []);
  const own = await actions.signedCoreRequest('GET', signedDeviceRoutes.task.path({ taskId: ignored.taskId }));
  assert.ok(own);
  assert.deepEqual(told, ['refresh user']);
  await clock.advance(2001);
  await core.requestTo(claim);
});

test('a hidden window with nothing to wait for sends nothing', async () => {
  const { clock, polls, facts, held, window, polling } = scriptedDevice();
  const stop = polling.startDeviceNodePolling();
  window.hide();
  await clock.advance(3_600_000);
  assert.deepEqual(polls, []);
  assert.equal(polling.deviceNodePollPauseReason(), 'hidden');

  facts.pending = true;
  await clock.advance(3000);
  facts.pending = false;
  assert.deepEqual(polls.splice(0), [[3_602_000, 20_000]]);
  held.vault = true;
  await clock.advance(3000);
  held.vault = false;
  assert.deepEqual(polls.splice(0), [[3_605_000, 0]]);

  window.show();
  held.leaving = true;
  await clock.advance(60_000);
  assert.deepEqual([polls, polling.deviceNodePollPauseReason()], [[], 'signed-out']);
  held.leaving = false;
  held.userToken = '';
  await clock.advance(60_000);
  assert.deepEqual([polls, polling.deviceNodePollPauseReason()], [[], 'signed-out']);
  held.userToken = 'next';
  polling.resetBackoff();
  await clock.advance(0);
  assert.deepEqual([polls.length, facts.resets], [1, 1]);
  stop();
  stop();
  assert.deepEqual([clock.waiting, window.eventNames()], [0, []]);
});

test('a run that was started in the hidden window is served to its end', async () => {
  const { clock, polls, facts, window, activity, polling } = scriptedDevice();
  polling.startDeviceNodePolling();
  window.hide();
  const polled = async () => {
    polls.length = 0;
    await clock.advance(30_000);
    return polls.length > 0;
  };
  const { runStartWhileHidden } = polling;
  runStartWhileHidden.noteStart(polling.mainWindowHiddenForDevicePoll());
  activity.note();
  await clock.advance(0);
  assert.equal(polls.length, 1, 'at once');
  runStartWhileHidden.noteRunId('a');
  assert.ok(await polled());
  runStartWhileHidden.noteRunStatus('a', 'succeeded');
  assert.ok(!(await polled()));

  runStartWhileHidden.noteStart(polling.mainWindowHiddenForDevicePoll());
  facts.desktopRun = true;
  assert.ok(await polled());
  facts.desktopRun = false;
  assert.ok(!(await polled()), 'Core says that it is over');
});

test('two kinds of claims wait side by side', async () => {
  const steps: number[] = [];
  const signals: AbortSignal[] = [];
  const lane: ClaimLane = {
    claim({ waitMs, signal }) {
      assert.equal(waitMs, 20_000);
      signals.push(signal);
      return new Promise(() => {});
    },
  };
  const stepLane: ClaimLane = {
    async claim() {
      steps.push(clock.now());
      return work;
    },
  };
  const { clock, polls, power, window, facts, polling } = scriptedDevice([lane, stepLane]);
  polling.startDeviceNodePolling();
  await clock.advance(5000 + 9 * 3000);
  assert.deepEqual([polls.length, steps.length, signals.length], [10, 10, 1]);
  facts.pending = true;
  window.hide();
  assert.equal(signals[0]?.aborted, false);
  power.emit('suspend');
  assert.equal(signals[0]?.aborted, true);
});

test('who comes back to the window is served at once', async () => {
  const { clock, polls, window, power, told, polling } = scriptedDevice();
  polling.startDeviceNodePolling();
  window.emit('restore');
  window.emit('focus');
  await clock.advance(0);
  assert.deepEqual([polls, told], [[], ['refresh user', 'nudge']]);
  await clock.advance(5000);
  window.hide();
  await clock.advance(4000);
  window.show();
  await clock.advance(0);
  assert.deepEqual(polls, [
    [5000, 20_000],
    [9000, 20_000],
  ]);
  window.hide();
  await clock.advance(4000);
  window.shown = true;
  power.emit('resume');
  await clock.advance(0);
  assert.equal(polls.length, 3);
});

test('after a start without Core it asks where the person works, and claims as soon as it knows', async () => {
  const { clock, polls, told, held, polling } = scriptedDevice();
  held.context = null;
  polling.startDeviceNodePolling();
  await clock.advance(8000);
  assert.deepEqual([polls, told], [[], ['refresh user', 'refresh user']]);
  held.context = testContext('a');
  await clock.advance(3000);
  assert.equal(polls.length, 1);
});
