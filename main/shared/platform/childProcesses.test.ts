import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { guardedSignal, ownedChildPid, signalTargetRefusal, signalTargetsBelow } from './processSignalGuard.ts';
import { runTool } from './toolRunner.ts';

test('a tool always has a result', async () => {
  const sh = (script: string, options = {}) => runTool('/bin/sh', ['-c', script], options);
  assert.deepEqual(await sh('echo out; echo err >&2; exit 3'), { code: 3, stdout: 'out\n', stderr: 'err\n' });
  assert.deepEqual(await runTool('/bin/cat', [], { input: 'secret' }), { code: 0, stdout: 'secret', stderr: '' });
  assert.equal((await sh('true', { input: 'x'.repeat(1_000_000) })).code, 0, 'input that nobody reads');
  const notEnded = [
    sh('echo begun; sleep 30', { timeoutMs: 200 }),
    sh('yes', { maxOutputBytes: 1000 }),
    sh('sleep 30', { signal: AbortSignal.timeout(50) }),
    sh('true', { signal: AbortSignal.abort() }),
    runTool('/no/such/tool', []),
    runTool('/bin/sh', ['nul\0']),
    sh('true', { extra: { LD_PRELOAD: '/x.so' } }),
  ];
  assert.deepEqual(
    (await Promise.all(notEnded)).map(({ code }) => code),
    notEnded.map(() => null),
  );
  assert.match((await sh('env', { extra: { LC_ALL: 'C' } })).stdout, /^LC_ALL=C$/m);
});

test('a signal reaches only a running process of ours', async () => {
  const log = recordingLog();
  const killed: unknown[] = [];
  const kill = (...sent: unknown[]) => void killed.push(sent);
  for (const pid of [0, -5, 1, 1.5, Number.NaN, process.pid, process.ppid]) {
    assert.notEqual(signalTargetRefusal(pid), null, `${pid}`);
    assert.equal(guardedSignal(pid, 'SIGTERM', { kill, log, label: 'Runner' }), false, JSON.stringify(pid));
  }
  assert.equal(log.lines[0], 'warn: Runner: SIGTERM not sent (pid_invalid, pid 0)');
  assert.deepEqual(killed, []);
  assert.equal(guardedSignal(99_999, 'SIGTERM', { kill, log, label: 'Runner', group: true }), true);
  assert.deepEqual(killed, [[-99_999, 'SIGTERM']]);
  assert.deepEqual(signalTargetsBelow(50, [51, 50, 51, 1, 'x', process.pid, 52]), [51, 52]);

  const child = spawn('/bin/sleep', ['30'], { stdio: 'ignore' });
  const owned = ownedChildPid(child);
  assert.deepEqual(owned, { pid: child.pid });
  assert.equal(guardedSignal(child.pid!, 'SIGKILL', { log, label: 'Runner' }), true);
  await once(child, 'exit');
  assert.deepEqual(ownedChildPid(child), { refused: 'handle_exited' });
  const missing = spawn('/no/such/tool');
  await once(missing, 'error');
  assert.deepEqual(ownedChildPid(missing), { refused: 'never_started' });
});
