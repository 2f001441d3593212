import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { until } from '../../../shared/testing/until.ts';
import { boundDesk } from '../../runner/testing/boundDesk.ts';
import { PrivilegedCommandHost } from '../../shared/platform/privilegedCommandHost.ts';
import { administratorPrompt, writePrivilegedHelper } from '../../shared/platform/testing/administratorPrompt.ts';
import { desktopAppScriptRunnerError, parseDesktopAppScriptParams } from './appScriptParams.ts';
import { createDesktopAppScriptExtension } from './appScriptStep.ts';
import { parseDesktopCommandParams } from './commandParams.ts';
import { desktopCommandRefusal } from './commandPolicy.ts';
import { createDesktopCommandExtension, desktopCommandRunnerError } from './commandStep.ts';
import type { StepHold } from './controlExtension.ts';
import {
  createDesktopNotifyExtension,
  createDesktopSystemInfoExtension,
  type DesktopSystemInfoOptions,
} from './deviceTools.ts';

const holdOf = (more: Partial<StepHold> = {}): StepHold => ({
  commandId: 'device_task_1',
  homeAccess: null,
  checkpoint() {},
  attach: async purpose => `${purpose}_1`,
  ...more,
});
const SOFAR = { frontmostApp: null };
const fails = (code: string) => ({ code });

test('only so many notifications, and only those that were shown count', async () => {
  const clock = new TestClock();
  const seen: string[] = [];
  let isShown = true;
  const { execute, available } = createDesktopNotifyExtension({
    clock,
    supported: () => true,
    async show(title, body) {
      if (isShown) seen.push(`${title}|${body}`);
      return isShown;
    },
  });
  const notify = (params: JsonRecord) => execute({ action: 'desktop.notify', ...params }, SOFAR, holdOf());
  assert.deepEqual([available('darwin'), available('linux')], [true, false]);
  const bad = [{}, { title: ' ' }, { title: 'a'.repeat(65) }, { title: 'a\u0007' }, { title: 'a', sound: 1 }];
  for (const params of bad)
    await assert.rejects(notify(params), fails('desktop_notify_invalid'), JSON.stringify(params));
  isShown = false;
  await assert.rejects(notify({ title: 'no' }), fails('desktop_notify_unsupported'));
  isShown = true;
  assert.deepEqual(await notify({ title: ' 🙂'.padEnd(65, '🙂'), body: ' ' }), {
    ...SOFAR,
    outcomeCode: 'desktop_notify_shown',
    notify: { shown: true },
  });
  for (const title of ['b', 'c']) await notify({ title });
  await clock.advance(600_000);
  await assert.rejects(notify({ title: 'd' }), fails('desktop_notify_rate_limited'));
  await clock.advance(1);
  await notify({ title: 'd' });
  assert.equal(seen.length, 4);
});

test('the facts of this computer identify nobody', async () => {
  const facts: DesktopSystemInfoOptions = {
    cpus: () => [{ model: 'Chip\u0001 M9 ' }, { model: '' }],
    disk: () => null,
    osVersion: () => '27.1',
    arch: () => 'arm64',
    locale: () => 'de-AT',
    timeZone: () => 'Europe/Vienna',
    appVersion: () => '1.1.1',
    totalMemoryBytes: () => 1.5 * 1024 ** 3,
    displays: () => Array(10).fill({ width: 1440.4, height: -1, scaleFactor: 1.999 }),
  };
  const { execute } = createDesktopSystemInfoExtension(facts);
  const { systemInfo } = (await execute({ action: 'desktop.system_info' }, {}, holdOf())) as {
    systemInfo: JsonRecord & { displays: unknown[] };
  };
  const { displays, ...rest } = systemInfo;
  assert.deepEqual([displays.length, displays[0]], [8, { width: 1440, height: 0, scaleFactor: 2 }]);
  assert.deepEqual(rest, {
    os: 'macOS',
    osVersion: '27.1',
    arch: 'arm64',
    cpuModel: 'Chip  M9',
    cpuCores: 2,
    memoryGiB: 1.5,
    diskTotalGiB: null,
    diskFreeGiB: null,
    locale: 'de-AT',
    timeZone: 'Europe/Vienna',
    appVersion: '1.1.1',
  });
  await assert.rejects(execute({ action: 'a', all: true }, {}, holdOf()), fails('desktop_system_info_invalid'));
});

test('which command lines may run', () => {
  const refused: [string, RegExp][] = [
    ['VAR=1 sudo ls', /^Commands with sudo/],
    ['echo $(sudo id)', /^Commands with sudo/],
    ['ls; /usr/bin/su', /^Commands with sudo/],
    ["s'u'do ls", /^sudo is not allowed/],
    ['env -i A=1 timeout 5s vim x', /^vim is interactive/],
    ['ssh host uptime', /^ssh needs -o BatchMode=yes/],
    ['ls | python3', /^python3 without a script/],
    ['python3 -i a.py', /^python3 without a script/],
    ['node -q', /^node without a script/],
  ];
  for (const [command, why] of refused) assert.match(desktopCommandRefusal(command) ?? 'runs', why, command);
  const runs = ['ls -la', 'ssh -o BatchMode=yes host uptime', 'python3 a.py', 'node --version', 'echo sudoku', 'A=1'];
  for (const command of runs) assert.equal(desktopCommandRefusal(command), null, command);
  const elevated = { privilegedWorkflow: true };
  assert.equal(desktopCommandRefusal('sudo ls', elevated), null);
  assert.match(desktopCommandRefusal('ls; sudo ls', elevated)!, /^Commands with sudo/);
});

const HOME = { base: 'home', path: '' };
const command = (line: string, more: JsonRecord = {}) => ({
  action: 'desktop.run_command',
  command: line,
  timeoutMs: 10_000,
  cwd: HOME,
  ...more,
});

test('a command is read as strictly as it was confirmed', () => {
  const projectId = `workspace_project_${'a'.repeat(32)}`;
  const fine = [{}, { network: true }, { cwd: { base: 'project', projectId, path: 'a/b' } }, { timeoutMs: 120_000 }];
  for (const more of fine) parseDesktopCommandParams(command('ls\n\tls', more));
  const paths = ['/a', '~', 'a//b', 'a/../b', './a', 'a\\b', 'a/'];
  const bad: JsonRecord[] = [
    ...[' ls', 'ls\n', '', 'a\rb'].map(line => command(line)),
    ...[999, 120_001, 1000.5].map(timeoutMs => command('ls', { timeoutMs })),
    ...paths.map(path => command('ls', { cwd: { base: 'home', path } })),
    command('ls', { cwd: { ...HOME, projectId } }),
    command('ls', { network: null }),
    command('ls', { action: 'desktop.click' }),
  ];
  for (const params of bad) {
    assert.throws(
      () => parseDesktopCommandParams(params),
      fails('desktop_control_params_invalid'),
      JSON.stringify(params),
    );
  }
});

test('a command runs in the Runner or not at all', async t => {
  const { services, bind, home } = await boundDesk(t);
  const { rootId } = await bind({ 'a.txt': 'one' });
  const projectId = `workspace_project_${'a'.repeat(32)}`;
  let isGone = false;
  const { execute } = createDesktopCommandExtension({
    runnerExecute: request => (isGone ? Promise.reject(fails('runner_unavailable')) : services.runHostCommand(request)),
    runnerStop: services.stopHostCommand,
    rootIdForProject: id => (id === projectId ? rootId : null),
  });
  const inProject = { cwd: { base: 'project', projectId, path: '' } };
  const { command: told, ...rest } = (await execute(
    command('cat a.txt; head -c 10000 /dev/zero | tr "\\0" x >&2; exit 3', inProject),
    SOFAR,
    holdOf(),
  )) as { command: JsonRecord };
  assert.deepEqual(rest, { ...SOFAR, outcomeCode: 'desktop_command_finished' });
  assert.deepEqual(told, {
    exitCode: 3,
    signal: null,
    timedOut: false,
    stdoutTail: 'one',
    stderrTail: 'x'.repeat(4096),
    stdoutBytes: 3,
    stderrBytes: 10_000,
  });
  const other = { cwd: { ...inProject.cwd, projectId: projectId.replace(/a$/, 'b') } };
  await assert.rejects(execute(command('ls', other), {}, holdOf()), fails('desktop_command_folder_not_bound'));
  await assert.rejects(execute(command('sudo ls'), {}, holdOf()), fails('desktop_command_forbidden'));

  // The person takes over while it runs: the step ends at once, and so does the command.
  const takenOver = new Error('taken over');
  let isHeld = true;
  const checkpoint = () => {
    if (!isHeld) throw takenOver;
  };
  const begun = `${home}/site/begun`;
  const running = execute(command(`echo $$ > ${begun}; sleep 600; echo late`, inProject), {}, holdOf({ checkpoint }));
  const pid = await until('The command runs', () => existsSync(begun) && Number(readFileSync(begun, 'utf8')));
  isHeld = false;
  await assert.rejects(running, takenOver);
  const isRunning = () => {
    try {
      return process.kill(pid, 0);
    } catch {
      return false;
    }
  };
  await until('The command has ended', () => !isRunning());

  isGone = true;
  await assert.rejects(execute(command('ls'), {}, holdOf()), fails('desktop_command_runner_unavailable'));
  const bare = createDesktopCommandExtension({ rootIdForProject: () => null });
  await assert.rejects(bare.execute(command('ls'), {}, holdOf()), fails('desktop_command_unisolated_disabled'));
});

test('a command with an administrator’s rights asks the person, once', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'administrator-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const helperPath = join(folder, 'helper');
  writePrivilegedHelper(helperPath);
  const { prompts, spawn } = administratorPrompt(prompt => (prompt.includes('date') ? 'cancels' : 'authenticates'));
  const administrator = new PrivilegedCommandHost({
    helperPath,
    platform: 'darwin',
    spawn,
    folder,
    rootFolder: folder,
  });
  const { services } = await boundDesk(t, { administrator });
  const { execute } = createDesktopCommandExtension({
    runnerExecute: services.runHostCommand,
    rootIdForProject: () => null,
    asksForAdministrator: () => true,
  });
  const done = (await execute(command('sudo echo done'), {}, holdOf())) as { command: JsonRecord };
  assert.deepEqual([done.command['exitCode'], done.command['stdoutTail'], prompts.length], [0, 'done\n', 1]);
  await assert.rejects(execute(command('sudo date'), {}, holdOf()), fails('desktop_command_runner_refused'));
});

test('a command that may have run is never called refused', () => {
  const cases: [string, string][] = [
    ['sandbox_unavailable', 'desktop_command_sandbox_unavailable'],
    ['runner_home_scope_unsupported', 'desktop_command_home_scope_unsupported'],
    ['runner_process_run_unsupported', 'desktop_command_runner_unavailable'],
    ['runner_disconnected', 'desktop_command_outcome_unknown'],
    ['policy_denied', 'desktop_command_runner_refused'],
  ];
  for (const [code, told] of cases) assert.equal(desktopCommandRunnerError(code).code, told);
});

const script = (app: string, code: string, more: JsonRecord = {}) => ({
  action: 'desktop.app_script',
  app,
  language: app === 'blender' ? 'python' : 'jxa',
  script: code,
  timeoutMs: 5000,
  ...more,
});

test('which scripts are handed on', () => {
  const { taskRunId, intentLabel } = parseDesktopAppScriptParams(
    script('blender', 'render()', { cwd: 'a/b/', blender: { factory: true }, intentLabel: 'x', timeoutMs: 600_000 }),
    'task 1',
  );
  assert.deepEqual([taskRunId, intentLabel], [undefined, undefined]);
  const bad: [JsonRecord, string][] = [
    [script('photoshop', 'a'), 'The app is not allow-listed.'],
    [script('finder', 'a', { language: 'python' }), 'The language does not fit the app.'],
    [script('finder', ' '), 'The script is empty or too long.'],
    [script('finder', 'a'.repeat(32_769)), 'The script is empty or too long.'],
    [script('keynote', 'a', { timeoutMs: 600_000 }), 'The timeout is out of range.'],
    [script('music', 'a', { blender: {} }), 'blender options are only for Blender.'],
    [script('blender', 'a', { blender: null }), 'blender options are only for Blender.'],
    [script('music', 'a', { targetApp: 'x' }), 'The app script step has unknown parameters.'],
    ...['~/a', '/a', 'a/..', 'a//b', 'a/.', null].map((cwd): [JsonRecord, string] => [
      script('blender', 'a', { cwd }),
      'cwd is not a valid home folder.',
    ]),
  ];
  for (const [params, message] of bad) assert.throws(() => parseDesktopAppScriptParams(params, 't'), { message });
});

test('a script runs in the Runner, and its pictures go to Core', async t => {
  const { services } = await boundDesk(t);
  const { execute, available } = createDesktopAppScriptExtension({
    isSwitchedOn: () => isOn,
    runAppScript: services.runAppScript,
  });
  let isOn = true;
  const attached: string[] = [];
  const hold = holdOf({
    async attach(purpose, mimeType, bytes) {
      attached.push(`${purpose} ${mimeType} ${bytes.length > 60}`);
      return 'device_attachment_1';
    },
  });
  const { appScript, outcomeCode } = (await execute(script('blender', 'render()'), {}, hold)) as {
    appScript: JsonRecord;
    outcomeCode: string;
  };
  assert.equal(outcomeCode, 'desktop_app_script_finished');
  assert.deepEqual(attached, ['app_script_output image/png true']);
  assert.deepEqual(appScript['outputs'], [
    { name: 'render.png', mimeType: 'image/png', attachmentId: 'device_attachment_1' },
    { name: 'scene.blend' },
  ]);
  const wrong = (await execute(script('notes', 'error "No such note"'), {}, hold)) as { appScript: JsonRecord };
  assert.deepEqual([wrong.appScript['failure'], wrong.appScript['stderrTail']], ['script_error', 'No such note']);
  await assert.rejects(
    execute(script('notes', 'do shell script "id"'), {}, hold),
    fails('desktop_app_script_shell_not_allowed'),
  );
  assert.equal(available('darwin'), true);
  isOn = false;
  assert.equal(available('darwin'), false);
});

test('what the refusals of a script mean', () => {
  const cases: [code: string, reason: string | null, app: string, told: string][] = [
    ['app_script_invalid', 'app_not_allowed', 'notes', 'runner_outdated'],
    ['app_script_invalid', 'app_not_allowed', 'gimp', 'refused'],
    ['runner_method_unsupported', null, 'notes', 'runner_outdated'],
    ['runner_unavailable', null, 'notes', 'runner_unavailable'],
    ['runner_request_timeout', null, 'notes', 'outcome_unknown'],
    ['app_script_disabled', null, 'notes', 'disabled'],
  ];
  for (const [code, reason, app, told] of cases) {
    assert.equal(desktopAppScriptRunnerError(code, reason, app).code, `desktop_app_script_${told}`, code);
  }
  assert.match(desktopAppScriptRunnerError('x'.repeat(100)).message, /\(x{64}\)/);
});
