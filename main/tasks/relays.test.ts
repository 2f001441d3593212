import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { RateLimitCircuit } from '../../core-adapter/core-access/rateLimitCircuit.ts';
import { normalizeDesktopRoutineRecord } from '../../core-adapter/tasks/routines.ts';
import { continuityRoutes, routineRoutes } from '../../core-contracts/tasks/relayedRoutes.ts';
import { systemClock } from '../../shared/clock.ts';
import { recordingLog } from '../../shared/log.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import { createHubRequests } from '../shared/core-requests/fetchJson.ts';
import { createRelays } from './relays.ts';

async function startDesk(t: TestContext) {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login(core.people.user);
  const account = { token: desktop.token, signsOut: false };
  const log = recordingLog();
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };
  const { fetchJson } = createHubRequests({ log, bases, circuit: new RateLimitCircuit(log.warn, systemClock) });
  const { handlers } = createRelays({
    fetchJson,
    bases,
    userToken: () => account.token,
    deviceId: () => 'this device',
    heartbeat: async () => void (account.signsOut && (account.token = '')),
  });
  return { core, account, handlers };
}

test('a change of a routine carries only what it names, and a pause nothing at all', async t => {
  const { core, account, handlers } = await startDesk(t);
  const schedule = { recurrence: 'weekly' as const, weekday: 1, timeOfDay: '08:30' };
  const made = await handlers['routines:create'](null, { name: 'News', prompt: 'What is new?', schedule });
  const { id = '' } = (made.success && made.routine) || {};
  await handlers['routines:update'](null, id, { enabled: false });
  await handlers['routines:update'](null, ` ${id} `, { name: 'The news' });
  const { routines } = await handlers['routines:list']();
  const [routine, ...others] = routines;
  assert.deepEqual(others, []);
  assert.deepEqual([routine?.name, routine?.prompt, routine?.enabled], ['The news', 'What is new?', false]);
  assert.deepEqual(routine?.schedule, { ...schedule, humanSummary: 'weekly' });
  assert.equal(core.requests(routineRoutes.pause)[0]?.text, '');
  const sent = core.requests(routineRoutes.routine).map(({ text }) => Object.keys(JSON.parse(text)));
  assert.deepEqual(sent, [['name', 'target', 'tags']]);
  const none = await handlers['routines:remove'](null, '  ');
  assert.equal(!none.success && none.error, 'routineId is required.');
  const { promise: late, resolve: answer } = Promise.withResolvers<void>();
  core.forgetRequests();
  core.steer(routineRoutes.list, { until: late, times: 1 });
  const reading = handlers['routines:list']();
  await core.requestTo(routineRoutes.list);
  account.token = 'of somebody else';
  answer();
  const nothing = { success: false, error: 'Sign in to load routines.', routines: [] };
  assert.deepEqual(await reading, nothing);
  Object.assign(account, { token: 'theirs', signsOut: true });
  core.forgetRequests();
  assert.deepEqual(await handlers['routines:list'](), nothing, 'whoever signs out before it is sent asks nothing');
  assert.deepEqual(core.requests(), []);
  assert.deepEqual(await handlers['routines:list'](), nothing);
});

test('Core’s words for a routine read in every spelling', () => {
  const read = (more: object) => normalizeDesktopRoutineRecord({ id: 'r', ...more }, () => 0);
  const cron = read({ schedule: { recurrence: 'cron', cron: '0 9 * * *' }, state: 'paused', notify: { inApp: false } });
  assert.deepEqual([cron?.schedule.recurrence, cron?.schedule.cronExpression], ['custom_cron', '0 9 * * *']);
  assert.deepEqual([cron?.enabled, cron?.notify, cron?.name], [false, { inApp: false }, 'Untitled routine']);
  const times = [1_000, 'soon'].map(nextRunAt => read({ nextRunAt, schedule: { recurrence: 'hourly' } }));
  assert.deepEqual(
    times.map(one => [one?.nextRunAt, one?.schedule.recurrence]),
    [
      ['1970-01-01T00:00:01.000Z', 'every_day'],
      ['soon', 'every_day'],
    ],
  );
  assert.equal(normalizeDesktopRoutineRecord({ name: 'x' }), null);
});

test('two who ask what was handed over share one answer, until something is taken', async t => {
  const { core, handlers } = await startDesk(t);
  const refusal = { ok: false, error: 'Later.' };
  core.steer(continuityRoutes.status, { status: 200, body: refusal, times: 1 });
  assert.deepEqual(await handlers['continuity:getStatus'](), { success: false, error: 'Later.', status: 200 });
  await Promise.all([handlers['continuity:getStatus'](), handlers['continuity:getStatus']()]);
  await handlers['continuity:getStatus']();
  assert.equal(core.requests(continuityRoutes.status).length, 2);
  const made = await handlers['continuity:createHandoff'](null, { title: 'Trip', originSurface: 'phone' });
  const { id } = (made.success ? made.handoff : {}) as { id: string };
  const read = await handlers['continuity:getStatus']();
  const [handoff] = (read.success ? read.status['handoffs'] : []) as Record<string, unknown>[];
  assert.deepEqual([handoff?.['originSurface'], handoff?.['originDeviceId']], ['phone', 'this device']);
  const taken = await handlers['continuity:claimHandoff'](null, id, undefined);
  assert.equal(taken.success && taken.claimed, true);
  // Somebody looks while the answer to another one gets lost.
  const lost = Promise.withResolvers<void>();
  core.steer(continuityRoutes.create, { until: lost.promise, lose: 'cut', times: 1 });
  core.forgetRequests();
  const making = handlers['continuity:createHandoff'](null, { title: 'Harbour' });
  await core.requestTo(continuityRoutes.create);
  await handlers['continuity:getStatus']();
  lost.resolve();
  assert.equal((await making).success, false);
  assert.match(JSON.stringify(await handlers['continuity:getStatus']()), /Harbour/);
});
