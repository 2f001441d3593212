import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deviceRoutes, signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { until } from '../../shared/testing/until.ts';
import { DEVICE_TASKS_AT_ONCE } from './deviceTaskClaims.ts';
import type { DeviceTaskHandler } from './deviceTaskRun.ts';
import { NativeArtifactError } from './keys/nativeArtifactError.ts';
import type { DevicePollOutcome } from './polling/devicePollOutcome.ts';
import { deviceOnCore, testContext } from './testing/deviceOnCore.ts';

const { claim, taskComplete, taskFail, taskHeartbeat } = signedDeviceRoutes;
const SAVE = 'project.file.save';
const idle: DevicePollOutcome = { kind: 'ok', idle: true, longPolled: false, hintMs: null };
const busy = { ...idle, idle: false };

async function claimingDevice(t: Parameters<typeof deviceOnCore>[0]) {
  const device = await deviceOnCore(t);
  const { core, held, actions, log } = device;
  await actions.register({});
  log.lines.length = 0;
  core.forgetRequests();
  const poll = (waitMs = 0, signal?: AbortSignal) => actions.poll({}, { waitMs, ...(signal && { signal }) });
  const attach = (execute: DeviceTaskHandler['execute'], capability = SAVE) =>
    actions.attachTaskHandler({ capability, available: () => true, execute });
  const handOut = (capability = SAVE, more: object = {}) =>
    core.deviceTasks.handOut({ deviceId: held.identity.deviceId, capability, ...more }).taskId;
  /** Of the claims so far. */
  const bodies = () => core.requests(claim).map(one => JSON.parse(one.text));
  return { ...device, poll, attach, handOut, bodies };
}

test('Core hands out what this device serves, and keeps the rest', async t => {
  const { core, log, actions, poll, attach, handOut, bodies } = await claimingDevice(t);
  attach(async ({ task, args }) => ({ saved: args['files'], as: task['capability'] }));
  actions.attachTaskHandler({ capability: 'away', available: () => false, execute: async () => ({}) });
  const other = handOut('served.by.nobody');
  const taskId = handOut(SAVE, { arguments: { files: 2 } });
  assert.deepEqual(await poll(), busy);
  const { task, evidence } = await core.deviceTasks.settled(taskId);
  assert.deepEqual([task.lifecycle, evidence], ['completed', { saved: 2, as: SAVE }]);
  assert.deepEqual(await poll(), idle);
  assert.equal(core.deviceTasks.get(other)?.task.lifecycle, 'queued');
  assert.deepEqual(bodies()[0], { capabilities: [SAVE], leaseSeconds: 120 });
  assert.ok(actions.status().online);
  assert.deepEqual(log.lines, [`info: Desktop task ${taskId} (${SAVE}) completed`]);
});

test('a task that fails says why in a code', async t => {
  const { core, log, poll, attach, handOut } = await claimingDevice(t);
  const coded = (code: unknown) => Object.assign(new Error('A path: /home/a'), { code });
  const cases = [
    [coded('disk_full'), 'disk_full'],
    [coded('x'.repeat(161)), 'desktop_task_failed'],
    [coded(7), 'desktop_task_failed'],
    ['thrown', 'desktop_task_failed'],
  ] as const;
  for (const [error, code] of cases) {
    attach(async () => {
      throw error;
    });
    const taskId = handOut();
    await poll();
    assert.equal((await core.deviceTasks.settled(taskId)).task.failureCode, code);
  }
  // Core hands out what was never offered.
  const lease = { taskId: 't1', leaseId: 'l', leaseToken: 's', generation: 1, fence: 1 };
  const work = { task: { taskId: 't1', capability: 'unknown', argumentsDigest: 'd' }, lease, arguments: {} };
  core.steer(claim, { body: { ok: true, work }, times: 1 });
  core.steer(taskFail, { body: { ok: true }, times: 1 });
  await poll();
  const told = JSON.parse((await core.requestTo(taskFail, one => one.path.includes('t1'))).text);
  assert.deepEqual([told.lease, told.failureCode], [lease, 'desktop_task_capability_unavailable']);
  assert.equal(log.lines.filter(line => line.endsWith('failed closed: disk_full')).length, 1);
  assert.doesNotMatch(log.lines.join(), /home/);
});

test('work that does not bind is not run, and brings no hint', async t => {
  const { core, log, poll, attach } = await claimingDevice(t);
  attach(() => assert.fail('run'));
  const lease = { taskId: 'other', leaseId: 'l', leaseToken: 's', generation: 1, fence: 1 };
  const cases: [unknown, number | null, number][] = [
    [{ task: { taskId: 't', capability: SAVE }, lease }, null, 1],
    [{}, null, 1],
    [[], 45_000, 0],
    ['work', 45_000, 0],
  ];
  for (const [work, hintMs, warnings] of cases) {
    log.lines.length = 0;
    const body = { ok: true, work, poll: { pollAfterMs: 30_000 } };
    core.steer(claim, { body, headers: { 'retry-after': '45' }, times: 1 });
    assert.deepEqual(await poll(), { ...idle, hintMs });
    assert.deepEqual(log.lines, Array(warnings).fill('warn: Core device work binding is invalid; ignoring it.'));
  }
});

test('a Core without long polls is asked short for ten minutes', async t => {
  const { clock, core, log, poll, attach, handOut, bodies } = await claimingDevice(t);
  attach(async () => ({}));
  const body = { ok: false, error: { code: 'device_task_v2_claim_invalid' } };
  core.steer(claim, { status: 400, body, times: 1 });
  handOut();
  assert.deepEqual(await poll(20_000), busy);
  await clock.advance(599_999);
  assert.deepEqual(await poll(20_000), idle);
  await clock.advance(1);
  const held = poll(90_000);
  await core.requestTo(claim, one => one.text.includes('25000'));
  await clock.advance(25_000);
  assert.deepEqual(await held, { ...idle, longPolled: true });
  for (const odd of [20_000.5, Number.NaN, -5]) await poll(odd);
  assert.deepEqual(
    bodies().map(one => one.waitMs),
    [20_000, undefined, undefined, 25_000, undefined, undefined, undefined],
  );
  assert.match(log.lines[0] ?? '', /^info: Core does not long-poll/);
});

test('an abandoned claim ends alone: a running task goes on', async t => {
  const { clock, core, poll, attach, handOut, bodies } = await claimingDevice(t);
  const release = Promise.withResolvers<void>();
  attach(async () => {
    await release.promise;
    return {};
  });
  const taskId = handOut();
  const leave = new AbortController();
  await poll(20_000, leave.signal);
  const waiting = poll(20_000, leave.signal);
  await core.requestTo(claim, one => one !== core.requests(claim)[0]);
  leave.abort();
  assert.deepEqual(await waiting, { kind: 'skipped' });
  assert.equal(bodies().length, 2, 'no short claim after it');
  await clock.advance(20_000);
  await core.requestTo(taskHeartbeat);
  release.resolve();
  assert.equal((await core.deviceTasks.settled(taskId)).task.lifecycle, 'completed');
});

test('a task that waits for a person holds up no other, but one folder changes in order', async t => {
  const { core, poll, attach, handOut } = await claimingDevice(t);
  const begun: unknown[] = [];
  const gates = new Map<unknown, () => void>();
  const next = Promise.withResolvers<unknown>();
  attach(async ({ args }) => {
    begun.push(args['n']);
    if (args['n'] === 2) next.resolve(core.deviceTasks.get(tasks[1]!)?.task.lifecycle);
    await new Promise<void>(resolve => gates.set(args['n'], resolve));
    return {};
  });
  const folder = { pathScopeId: 'scope', projectId: 'project' };
  const tasks = [{}, folder, folder, {}].map((more, n) => handOut(SAVE, { ...more, arguments: { n } }));
  for (const _ of tasks) assert.deepEqual(await poll(), busy);
  assert.deepEqual(begun, [0, 1, 3]);
  gates.get(3)?.();
  await core.deviceTasks.settled(tasks[3]!);
  gates.get(1)?.();
  assert.equal(await next.promise, 'completed', 'Core knows what the folder holds by now');
  assert.deepEqual(begun, [0, 1, 3, 2]);

  core.forgetRequests();
  while ((await poll()).kind === 'ok') handOut();
  assert.equal(core.deviceTasks.get(tasks[0]!)?.task.lifecycle, 'leased');
  assert.ok(core.requests(claim).length < DEVICE_TASKS_AT_ONCE + 2);
});

test('another account in the middle: no completion in its name', async t => {
  const { core, held, poll, attach, handOut } = await claimingDevice(t);
  for (const [account, end] of [
    ['b', async () => ({})],
    ['d', () => Promise.reject(new Error('Its own session has ended.'))],
  ] as const) {
    attach(() => {
      held.context = testContext(account);
      return end();
    });
    const taskId = handOut();
    await poll();
    assert.equal((await core.deviceTasks.settled(taskId)).task.failureCode, 'desktop_task_context_changed');
    assert.deepEqual(core.requests(taskComplete), []);
  }

  attach(() => assert.fail('run'));
  const waiting = poll(20_000);
  await core.requestTo(claim, one => one.text.includes('waitMs'));
  held.context = testContext('c');
  const late = handOut();
  await waiting;
  assert.equal((await core.deviceTasks.settled(late)).task.failureCode, 'desktop_task_context_changed');
});

test('a task is answered for by the account that claimed it, and by no other', async t => {
  const { clock, core, held, log, signIn, poll, attach, handOut } = await claimingDevice(t);
  const hydrate = `/v1/project-workspaces/workspace_project_${'a'.repeat(32)}/hydrate`;
  const { admin, user } = core.people;
  for (const [person, account] of [
    [user, 'a'],
    [admin, 'b'],
  ] as const) {
    const signedIn = Promise.withResolvers<void>();
    attach(async (_work, { coreGet }) => {
      await signedIn.promise;
      return { read: await coreGet(hydrate) };
    });
    const taskId = handOut();
    await poll();
    held.userToken = (await signIn(person)).token;
    held.context = { ...testContext(account), sessionGeneration: 2 };
    core.forgetRequests();
    await clock.advance(20_000);
    if (person === user) await core.requestTo(taskHeartbeat);
    signedIn.resolve();
    const isFailed = (line: string) => line.includes(`${taskId} (${SAVE}) failed closed`);
    await until('The task has failed', () => log.lines.some(isFailed));
    const told = core.requests().map(({ path }) => path.split('/').at(-1));
    assert.deepEqual(told, person === user ? ['heartbeat', 'fail'] : []);
  }
});

test('a lost answer to a receipt leaves the work finished', async t => {
  const { clock, core, log, poll, attach, handOut } = await claimingDevice(t);
  attach(async () => ({ saved: true }));
  const taskId = handOut();
  core.steer(taskComplete, { cutAfterBytes: 5, times: 1 });
  await poll();
  await (await core.requestTo(taskComplete)).end;
  await core.deviceTasks.settled(taskId);
  // The very same receipt goes out again, and Core knows its lease no more.
  await until('A second try is near', () => (clock.nextIn ?? 0) <= 250);
  await clock.advance(250);
  const [first] = core.requests(taskComplete);
  const second = await core.requestTo(taskComplete, one => one !== first);
  assert.equal(first?.text, second.text);
  await until('The log tells of it', () => log.lines.length > 0);
  assert.deepEqual(log.lines, [
    `warn: Desktop task ${taskId} (${SAVE}) is done, but Core has not confirmed it: device_node_lease_stale`,
  ]);
  assert.deepEqual([core.deviceTasks.get(taskId)?.task.lifecycle, core.requests(taskFail)], ['completed', []]);
});

test('a task that Core hands out again, while it is being done or later, is done once and told under each lease', async t => {
  const { core, poll, attach, handOut } = await claimingDevice(t);
  const release = Promise.withResolvers<void>();
  const begun: unknown[] = [];
  attach(async ({ args }) => {
    begun.push(args['n']);
    await release.promise;
    return { saved: args['n'] };
  });
  const folder = { pathScopeId: 'scope', projectId: 'project' };
  const first = handOut(SAVE, { ...folder, arguments: { n: 1 } });
  await poll();
  core.deviceTasks.giveAgain(first);
  // Core decides which of the two gets it.
  assert.deepEqual(new Set(await Promise.all([poll(), poll()])), new Set([busy, idle]));
  const second = handOut(SAVE, { ...folder, arguments: { n: 2 } });
  await poll();
  release.resolve();
  await core.deviceTasks.settled(second);
  for (const _ of [1, 2]) {
    const { task, evidence } = await core.deviceTasks.settled(first);
    assert.deepEqual([task.lifecycle, evidence, begun], ['completed', { saved: 1 }, [1, 2]]);
    core.deviceTasks.giveAgain(first);
    assert.deepEqual(await poll(), busy);
  }
});

test('handlers read project workspaces and nothing else', async t => {
  const { core, poll, attach, handOut } = await claimingDevice(t);
  const id = (kind: string) => `${kind}_${'a'.repeat(32)}`;
  const workspace = `/v1/project-workspaces/${id('workspace_project')}`;
  const file = `${workspace}/files/${id('workspace_file')}/content?fileVersionId=${id('workspace_file_version')}`;
  core.steer(deviceRoutes.workspaceHydrate, { body: { ok: true, files: 1 } });
  core.steer(deviceRoutes.workspaceFile, { body: { ok: true, content: 2 } });
  attach(async (_work, { coreGet }) => {
    const answers = [await coreGet(`${workspace}/hydrate`), await coreGet(file)];
    for (const path of [`${workspace}/hydrate?x=1`, `${workspace}/../hydrate`, '/v1/memory', `${file}&x=1`]) {
      await assert.rejects(coreGet(path), { code: 'desktop_device_path_invalid' }, path);
    }
    return { answers };
  });
  const taskId = handOut();
  await poll();
  const { evidence } = await core.deviceTasks.settled(taskId);
  assert.deepEqual(evidence, {
    answers: [
      { ok: true, files: 1 },
      { ok: true, content: 2 },
    ],
  });
});

test('every failure of a claim has its kind', async t => {
  const { clock, core, cooldown, held, poll } = await claimingDevice(t);
  const cases: [Parameters<typeof core.steer>[1], DevicePollOutcome][] = [
    [
      { status: 429, body: {}, headers: { 'retry-after': '30' } },
      { kind: 'rate-limited', retryAfterMs: 30_000, message: 'VeskBrell returned HTTP 429.' },
    ],
    [
      { status: 503, body: { error: { code: 'core_restarting', message: 'Soon.' } } },
      { kind: 'failed', message: 'Soon.', reconnect: { retryAfterMs: null } },
    ],
    [
      { status: 403, body: { error: { code: 'no', message: 'No.' } } },
      { kind: 'failed', message: 'No.' },
    ],
  ];
  for (const [steer, outcome] of cases) {
    core.steer(claim, { ...steer, times: 1 });
    assert.deepEqual(await poll(), outcome);
    await clock.advance(cooldown.remainingMs());
  }
  core.steer(claim, { cutAfterBytes: 1, times: 1 });
  assert.deepEqual(await poll().then(({ kind, ...more }) => [kind, 'reconnect' in more]), ['failed', true]);
  held.deviceToken = '';
  assert.deepEqual(await poll(), { kind: 'failed', message: 'This desktop is not registered.' });
  held.userToken = '';
  assert.deepEqual(await poll(), { kind: 'skipped' });
});

test('a pause holds for the whole poll, whatever met it', async t => {
  const { clock, core, cooldown, poll, bodies } = await claimingDevice(t);
  await clock.advance(60_000);
  core.steer(deviceRoutes.heartbeat, { status: 429, body: {}, headers: { 'retry-after': '30' }, times: 1 });
  assert.deepEqual(await poll(), { kind: 'skipped' });
  assert.deepEqual([bodies(), cooldown.remainingMs()], [[], 30_000]);

  // The next heartbeat is due, but the registration before this poll was told to wait.
  cooldown.trip(90_000);
  await clock.advance(60_000);
  core.forgetRequests();
  assert.deepEqual(await poll(), { kind: 'skipped' });
  assert.deepEqual(core.requests(), []);
});

test('confirmed commands are followed before each claim, and given up without Core', async t => {
  const { core, actions, cooldown, poll } = await claimingDevice(t);
  const told: string[] = [];
  let answer: Error | null = null;
  const commands = {
    expireStaleFollows: () => void told.push('expire'),
    async followCommands() {
      told.push('follow');
      if (answer) throw answer;
    },
    hasPendingCommands: () => true,
  };
  actions.attachConfirmedCommands(commands);
  assert.deepEqual(await poll(), idle);
  answer = new NativeArtifactError('slow', 'Slow.', { status: 429, retryAfterMs: 9000 });
  assert.deepEqual(await poll(), { kind: 'rate-limited', retryAfterMs: 9000, message: 'Slow.' });
  cooldown.trip(9000);
  assert.deepEqual(await poll(), { kind: 'skipped' });
  assert.deepEqual([told, core.requests(claim).length], [['expire', 'follow', 'expire', 'follow', 'expire'], 1]);
  assert.equal(actions.hasPendingCommands(), true);
});
