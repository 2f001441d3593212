import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../../shared/testing/until.ts';
import { runnerDesk } from '../testing/runnerDesk.ts';

const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};
const gone = (pid: number) => until('The Runner has ended', () => !isAlive(pid));

test('it starts, proves itself, and ends with the application', async t => {
  const desk = runnerDesk(t);
  desk.set({ journal: true });
  const app = desk.open();
  app.start();
  const { pid, runnerVersion, socketSecure, codeDigestCheck, highRiskApprovals } = await app.until('running');
  assert.deepEqual([runnerVersion, socketSecure, codeDigestCheck], ['0.1.0', true, 'spawned']);
  assert.equal(highRiskApprovals.mode, 'native');
  const asked = () => desk.asked().map(([method]) => method);
  await until('The Runner is asked for its events', () => asked().includes('events.subscribe'));
  const first = [
    ...['runner.challenge', 'runner.hello'],
    ...['sandbox.probe', 'identity.attachSigner', 'events.subscribe'],
  ];
  assert.deepEqual(
    asked().filter(method => first.includes(method)),
    first,
  );
  app.stop({ signal: null });
  await gone(pid!);
  assert.ok(!existsSync(join(desk.dataFolder, 'runner.sock')));
});

test('an application that was killed finds the same Runner again, at the work that it had', async t => {
  const desk = runnerDesk(t);
  const first = desk.open();
  first.start();
  const { pid } = await first.until('running');
  first.stop({ signal: 'SIGTERM' });
  const second = desk.open();
  second.start();
  const status = await second.until('running');
  assert.deepEqual([status.pid, status.adopted, status.codeDigestCheck], [pid, true, 'matched']);
  second.handlers['localRunner:updateSettings'](null, { keepAliveOnQuit: true });
  second.stop({ signal: null });
  const third = desk.open();
  third.start();
  assert.equal((await third.until('running')).pid, pid, 'so does one that was told to let it go on');
  third.handlers['localRunner:updateSettings'](null, { keepAliveOnQuit: false });
  third.stop({ signal: null });
  await gone(pid!);
});

test('one that was kept ends with the next application, however soon that is quit', async t => {
  const desk = runnerDesk(t);
  const first = desk.open();
  first.start();
  const { pid } = await first.until('running');
  first.stop({ signal: 'SIGTERM' });
  const restarted = desk.open();
  restarted.start();
  await restarted.stop({ signal: 'SIGTERM' });
  assert.ok(isAlive(pid!), 'a restart leaves it to the next one');
  const quit = desk.open();
  quit.start();
  await quit.stop({ signal: null });
  await gone(pid!);
});

test('one that never came up does not outlive the application', async t => {
  const desk = runnerDesk(t);
  desk.set({ noSocket: true });
  const app = desk.open();
  app.start();
  await until('The Runner is started', () => app.status().pid !== null);
  const { pid } = app.status();
  app.stop({ signal: 'SIGTERM' });
  await gone(pid!);
});

test('one that crashes is started again, more slowly each time, until only the person may', async t => {
  const desk = runnerDesk(t);
  const app = desk.open({ timings: { crashLoopThreshold: 2 } });
  app.start();
  const { pid } = await app.until('running');
  process.kill(pid!, 'SIGKILL');
  const waiting = await app.until('restarting', 'runner_killed');
  assert.ok(waiting.nextRestartAt! > Date.now());
  const again = await app.until('running');
  assert.notEqual(again.pid, pid);
  process.kill(again.pid!, 'SIGKILL');
  const given = await app.until('crash_loop', 'runner_killed');
  assert.equal(given.nextRestartAt, null);
  await app.handlers['localRunner:restart']();
  await app.until('running');
});

test('one that dies in the middle of a line leaves no request open', async t => {
  const desk = runnerDesk(t);
  const app = desk.open({ timings: { healthTimeoutMs: 5_000 } });
  app.start();
  await app.until('running');
  desk.set({ breakOff: { method: 'deviceAgent.resume', bytes: 15 * 1024 * 1024 } });
  const asked = app.handlers['localRunner:resumeAgent']();
  await app.until('restarting');
  desk.set({});
  await app.until('running');
  const answer = await asked;
  assert.deepEqual([answer.ok, !answer.ok && answer.code], [false, 'runner_disconnected']);
});

test('a line without an end is no reason to fill the memory', async t => {
  const desk = runnerDesk(t);
  const app = desk.open({ timings: { healthTimeoutMs: 5_000 } });
  app.start();
  await app.until('running');
  desk.set({ breakOff: { method: 'deviceAgent.resume', bytes: 17 * 1024 * 1024 } });
  await app.handlers['localRunner:resumeAgent']();
  assert.match(app.log.lines.join('\n'), /connection lost \(frame_too_large\)/);
});

test('one that hangs is never joined by a second, and its end starts the next', async t => {
  const desk = runnerDesk(t);
  const app = desk.open();
  app.start();
  const { pid } = await app.until('running');
  process.kill(pid!, 'SIGSTOP');
  await app.until('degraded', 'runner_health_timeout');
  await app.until('restarting', 'runner_unhealthy');
  await app.until('stopped', 'runner_stale_unhealthy_running');
  await app.handlers['localRunner:restart']();
  assert.equal(app.status().detail, 'runner_stale_unhealthy_running');
  assert.equal(desk.owner(), pid);
  process.kill(pid!, 'SIGCONT');
  const next = await app.until('running');
  assert.ok(next.pid !== pid && !isAlive(pid!));
});

test('an old one that keeps its socket without an answer stays alone', async t => {
  const desk = runnerDesk(t);
  const first = desk.open();
  first.start();
  const { pid } = await first.until('running');
  first.stop({ signal: 'SIGTERM' });
  desk.set({ hangs: true, ignoresSigterm: true });
  const second = desk.open();
  second.start();
  await second.until('stopped', 'runner_stale_unhealthy_running');
  assert.equal(desk.owner(), pid);
  desk.set({});
  await second.handlers['localRunner:restart']();
  assert.equal((await second.until('running')).pid, pid, 'it is taken up once it answers');
});

test('an older one, one of other code and somebody else’s are replaced, once they are gone', async t => {
  for (const [name, switches] of Object.entries({
    older: { version: '0.0.9' },
    'other code': { codeDigest: 'a'.repeat(64) },
    'no proof': { older: true, version: '0.0.9' },
  })) {
    await t.test(name, async t => {
      const desk = runnerDesk(t);
      const first = desk.open();
      first.start();
      const { pid } = await first.until('running');
      first.stop({ signal: 'SIGTERM' });
      desk.set({ ...switches });
      const second = desk.open();
      second.start();
      await second.until('starting');
      await gone(pid!);
      desk.set({});
      assert.notEqual((await second.until('running')).pid, pid);
    });
  }
  await t.test('paired by another application', async t => {
    const desk = runnerDesk(t);
    const first = desk.open({ secureStorage: null });
    first.start();
    const { pid } = await first.until('running');
    first.stop({ signal: 'SIGTERM' });
    assert.match(first.log.lines.join('\n'), /pairing is per session \(secure_storage_unavailable\)/);
    await gone(pid!);
  });
});

test('an impostor on the socket is not started again and again', async t => {
  const desk = runnerDesk(t);
  desk.set({ wrongProof: true });
  const app = desk.open();
  app.start();
  const { restarts } = await app.until('stopped', 'runner_host_proof_invalid');
  assert.equal(restarts, 0);
  desk.set({ protocolVersion: 2 });
  await app.handlers['localRunner:restart']();
  await app.until('incompatible');
});

test('what cannot be started says why', async t => {
  const cases: [object, lifecycle: string, detail: string][] = [
    [{ env: { VESKBRELL_LOCAL_RUNNER: 'off' } }, 'stopped', 'feature_disabled'],
    [{ env: { PATH: process.env['PATH'] } }, 'not_installed', 'runner_not_installed'],
    [{ platform: 'win32' }, 'unsupported_platform', 'unsupported_platform'],
  ];
  for (const [platform, lifecycle, detail] of cases) {
    const app = runnerDesk(t).open(platform);
    await app.host.start();
    assert.deepEqual([app.status().lifecycle, app.status().detail], [lifecycle, detail]);
  }
  const desk = runnerDesk(t);
  const program = join(desk.userData, 'node');
  writeFileSync(program, '#!/nowhere\n', { mode: 0o700 });
  const app = desk.open({ env: { VESKBRELL_LOCAL_RUNNER_ENTRY: program, VESKBRELL_LOCAL_RUNNER_NODE: program } });
  app.start();
  await app.until('restarting', 'ENOENT');
});

test('what an account allowed ends before the next one signs in, also when nobody heard it at first', async t => {
  const desk = runnerDesk(t);
  desk.set({ journal: true });
  const ends: ((reason: 'logout' | 'account_switch') => Promise<void>)[] = [];
  const hub = { onSessionEnded: (listener: (typeof ends)[number]) => ends.push(listener) };
  const ended = () =>
    desk.asked().flatMap(([method, { reason }]) => (method === 'identity.sessionEnded' ? [reason] : []));
  const first = desk.open({}, hub);
  first.start();
  await first.until('running');
  await ends[0]?.('account_switch');
  assert.deepEqual(ended(), ['account_switch']);
  first.stop({ signal: 'SIGTERM' });
  await ends[0]?.('logout');

  const second = desk.open({}, hub);
  second.start();
  await second.until('running');
  await until('The Runner is told of the second end', () => ended().length >= 2);
  const methods = desk.asked().map(([method]) => method);
  assert.equal(methods[methods.lastIndexOf('runner.hello') + 1], 'identity.sessionEnded', 'before anything else');
  second.stop({ signal: null });
});

test('each session is asked whether this computer may be controlled from elsewhere', async t => {
  const listeners: { polled?: (outcome: { kind: string }) => void; ended?: (reason: 'logout') => Promise<void> } = {};
  const asked: string[] = [];
  const app = runnerDesk(t).open(
    {},
    {
      onPolled: listener => (listeners.polled = listener),
      onSessionEnded: listener => (listeners.ended = listener),
      deviceStatus: () => ({ online: true, deviceNodeId: 'n1', reason: null }),
      async coreRequest(_method, path) {
        asked.push(path);
        throw new Error('No Core');
      },
    },
  );
  app.start();
  const times = async (count: number) => {
    await new Promise(resolve => setTimeout(resolve, 50));
    assert.equal(asked.filter(path => path.endsWith('/settings')).length, count);
  };
  await app.until('running');
  await until('Core is asked', () => asked.length > 0);
  await times(1);
  for (const count of [2, 2]) {
    listeners.polled?.({ kind: 'ok' });
    await times(count);
  }
  await listeners.ended?.('logout');
  listeners.polled?.({ kind: 'ok' });
  await times(3);
});

test('a computer whose last poll failed is not shown as one that tasks can reach', async t => {
  const listeners: { polled?: (outcome: { kind: string }) => void } = {};
  const deviceStatus = () => ({ online: true, deviceNodeId: 'n1', reason: null });
  const app = runnerDesk(t).open({}, { onPolled: listener => (listeners.polled = listener), deviceStatus });
  app.start();
  await app.until('running');
  const shown = ['ok', 'failed', 'skipped', 'failed', 'ok'].map(kind => {
    listeners.polled?.({ kind });
    return app.told.at(-1)?.device.reason;
  });
  assert.deepEqual(shown, [null, 'device_offline', 'device_offline', 'device_offline', null]);
});
