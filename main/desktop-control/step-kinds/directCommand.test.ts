import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { systemClock } from '../../../shared/clock.ts';
import { silentLog } from '../../../shared/log.ts';
import type { DesktopCommandCwd } from './commandParams.ts';
import { resolveDesktopCommandCwd, runDesktopCommand } from './directCommand.ts';

test('a command stays in its folder, and out of those of the Runner', async t => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'command-')));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const home = join(root, 'home');
  for (const folder of ['home/work/managed/inside', 'home/notes', 'outside']) {
    mkdirSync(join(root, folder), { recursive: true });
  }
  writeFileSync(join(home, 'file'), '');
  symlinkSync(join(root, 'outside'), join(home, 'link'));
  const folders = {
    homeDir: () => home,
    projectRoot: () => join(home, 'work'),
    runnerBoundRoots: () => ['', join(home, 'work/managed')],
  };
  const inHome = (path: string): DesktopCommandCwd => ({ base: 'home', path });
  const project: DesktopCommandCwd = { base: 'project', projectId: 'p', path: '' };
  const cases: [DesktopCommandCwd, object, string | null][] = [
    [inHome(''), {}, null],
    [inHome('notes'), { homePaths: () => ['notes'] }, null],
    [inHome('work'), { homePaths: () => ['notes', 'none'] }, 'desktop_command_cwd_not_allowed'],
    [inHome('link'), {}, 'desktop_command_cwd_escape'],
    [inHome('none'), {}, 'desktop_command_cwd_missing'],
    [inHome('file'), {}, 'desktop_command_cwd_missing'],
    [inHome('work/managed/inside'), {}, 'desktop_command_project_runner_bound'],
    [project, {}, 'desktop_command_project_runner_bound'],
    [project, { runnerBoundRoots: () => [], runnerBoundRoot: () => true }, 'desktop_command_project_runner_bound'],
    [project, { projectRoot: () => null }, 'desktop_command_cwd_not_allowed'],
  ];
  for (const [cwd, more, code] of cases) {
    const asked = resolveDesktopCommandCwd(cwd, { ...folders, ...more });
    if (code) await assert.rejects(asked, { code }, JSON.stringify(cwd));
    else assert.equal(await asked, join(home, cwd.path));
  }
});

test('a command that does not end is ended with all that it started', async () => {
  const run = (command: string, timeoutMs = 10_000, checkpoint = () => {}) =>
    runDesktopCommand(command, tmpdir(), timeoutMs, checkpoint, {
      log: silentLog,
      // Three seconds of grace, in a blink.
      clock: { now: Date.now, after: (ms, work) => systemClock.after(ms / 20, work) },
    });
  const told = await run('head -c 10240 /dev/zero | tr "\\0" x; exit 2');
  assert.deepEqual([told.exitCode, told.stdoutBytes, told.stdoutTail.length], [2, 10_240, 4096]);
  const stubborn = await run('trap "" TERM; while :; do sleep 0.05; done', 1000);
  assert.deepEqual([stubborn.signal, stubborn.timedOut, stubborn.exitCode], ['SIGKILL', true, null]);
  const left = await run('sleep 4 & exit 0', 1000);
  assert.deepEqual([left.exitCode, left.timedOut], [0, true]);
  const revoked = new Error('revoked');
  const stop = () => {
    throw revoked;
  };
  await assert.rejects(run('sleep 30', 10_000, stop), revoked);
});
