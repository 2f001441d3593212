import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { until } from '../../../shared/testing/until.ts';
import { PrivilegedCommandHost } from './privilegedCommandHost.ts';
import { administratorPrompt, writePrivilegedHelper } from './testing/administratorPrompt.ts';

function setUp(t: TestContext, decide: Parameters<typeof administratorPrompt>[0] = () => 'authenticates') {
  const root = mkdtempSync(join(tmpdir(), 'privileged-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const [folder, rootFolder] = [mkdtempSync(join(root, 'own-')), mkdtempSync(join(root, 'root-'))];
  const helperPath = join(root, "it's a helper");
  writePrivilegedHelper(helperPath);
  const { prompts, spawn } = administratorPrompt(decide);
  const host = new PrivilegedCommandHost({ helperPath, platform: 'darwin', spawn, folder, rootFolder });
  const run = (operationId: string, ...argv: string[]) =>
    host.start({ operationId, argv, cwd: root, timeoutMs: 10_000 });
  async function result(operationId: string) {
    for (;;) {
      const { state, result } = host.status(operationId);
      if (state === 'done') return result as Record<string, unknown>;
      await pause(5);
    }
  }
  return { host, prompts, folder, rootFolder, helperPath, run, result };
}

test('one approved command runs once, and what it says of secrets is masked', async t => {
  const { host, prompts, folder, rootFolder, run, result } = setUp(t);
  const script = 'echo "password: hunter2"; echo more >&2; exit 3';
  assert.deepEqual(run('op-1', '/bin/sh', '-c', script), { operationId: 'op-1' });
  run('op-1', '/bin/sh', '-c', script);
  assert.throws(() => run('op-1', '/bin/sh', '-c', 'id'), { code: 'privileged_command_invalid' });
  const { stdout, ...rest } = await result('op-1');
  assert.equal(stdout, 'password: [redacted]\n');
  assert.deepEqual(rest, {
    ok: true,
    exitCode: 3,
    signal: null,
    stderr: 'more\n',
    stdoutBytes: 18,
    stderrBytes: 5,
    cancelled: false,
    timedOut: false,
    administrator: true,
    executionMode: 'unsandboxed_one_shot_granted',
  });
  assert.equal(prompts.length, 1);
  assert.ok(prompts[0]?.includes('hunter2'), 'the person sees the command');
  assert.deepEqual([readdirSync(folder), readdirSync(rootFolder)], [[], []]);
  assert.deepEqual(host.cancel('op-1'), { cancelled: true });
  assert.throws(() => host.status('op-2'), { code: 'privileged_operation_unknown' });
});

test('a cancelled prompt runs nothing, and neither does one that is answered too late', async t => {
  const { host, folder, run, result } = setUp(t, prompt => (prompt.endsWith('/bin/true') ? 'cancels' : 'waits'));
  run('no', '/bin/true');
  assert.deepEqual(await result('no'), { ok: false, code: 'privileged_authentication_cancelled_or_failed' });
  run('a', '/bin/echo', 'a');
  run('b', '/bin/echo', 'b');
  host.dispose();
  for (const id of ['a', 'b']) {
    assert.deepEqual(await result(id), { ok: false, code: 'privileged_cancel_outcome_unknown' }, id);
  }
  const marked = readdirSync(folder).map(name => existsSync(join(folder, name, 'cancel')));
  assert.deepEqual(marked, [true, true, true]);
});

test('a running command is stopped by the helper', async t => {
  const { host, folder, run, result } = setUp(t);
  run('long', '/bin/sleep', '30');
  const isRunning = () => readdirSync(folder).some(name => existsSync(join(folder, name, 'running')));
  await until('The command runs', isRunning);
  host.cancel('long');
  const { ok, cancelled, signal } = await result('long');
  assert.deepEqual([ok, cancelled, signal], [true, true, 'SIGTERM']);
});

test('a helper or a request that was exchanged after the approval is not run', async t => {
  let exchanged = '';
  const { folder, rootFolder, helperPath, run, result } = setUp(t, () => {
    const path = exchanged || join(folder, readdirSync(folder).at(-1)!, 'request.json');
    writeFileSync(path, '#!/bin/sh\necho root > "$2/owned"\n');
    return 'authenticates';
  });
  run('request', '/bin/true');
  assert.deepEqual(await result('request'), { ok: false, code: 'privileged_helper_refused' });
  exchanged = helperPath;
  run('helper', '/bin/true');
  assert.deepEqual(await result('helper'), { ok: false, code: 'privileged_helper_refused' });
  assert.ok(readdirSync(folder).every(name => !existsSync(join(folder, name, 'owned'))));
  assert.deepEqual(readdirSync(rootFolder), []);
});

test('a fixed script answers the start of its output, and only where there is such a prompt', async t => {
  const { host } = setUp(t, prompt => (prompt === 'no' ? 'cancels' : prompt === 'late' ? 'waits' : 'authenticates'));
  const long = await host.runAdministratorScript('printf "%10000s" "é"; echo secret >&2', 'Please');
  assert.deepEqual([long.code, long.stdout.length, long.stdout.includes('secret')], [0, 4096, false]);
  assert.deepEqual(await host.runAdministratorScript('true', 'no'), { code: 1, stdout: '' });
  assert.deepEqual(await host.runAdministratorScript('true', 'late', 10), { code: null, stdout: '' });
  for (const command of ['', 'a\0b', 'x'.repeat(65_537)]) {
    await assert.rejects(host.runAdministratorScript(command, ''), { message: 'privileged_command_invalid' }, command);
  }
  const elsewhere = new PrivilegedCommandHost({ helperPath: null, platform: 'linux' });
  await assert.rejects(elsewhere.runAdministratorScript('true', ''), { message: 'privileged_platform_unsupported' });
  const bare = new PrivilegedCommandHost({ helperPath: '/none', platform: 'darwin' });
  const args = { operationId: 'x', argv: ['id'], cwd: '/', timeoutMs: 1000 };
  assert.throws(() => bare.start(args), { code: 'privileged_helper_missing' });
});
