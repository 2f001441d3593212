import assert from 'node:assert/strict';
import { test } from 'node:test';
import { boundDesk } from '../testing/boundDesk.ts';
import { sanitizeProcessRunInput } from './processRunInput.ts';

test('only what was named reaches the command runner', () => {
  const run = { argv: ['ls'], purpose: 'user_run' };
  const step = { argv: ['ls'], purpose: 'desktop_step' };
  const root = { rootId: 'local_root_1' };
  const refused: object[] = [
    { ...run, argv: Array(65).fill('a') },
    { ...run, argv: ['a\0'] },
    { ...run, argv: ['a'.repeat(8_193)] },
    { ...run, cwd: 'src/../..' },
    { ...run, cwd: '/tmp' },
    { ...run, network: true },
    { ...run, homeCwd: '' },
    { ...step, ...root, homeCwd: '' },
    { ...step, homeCwd: 'a/./b' },
    { ...step, homeAccess: 'read_write', writable: true },
    { ...run, purpose: 'other' },
  ];
  for (const input of refused) assert.equal(sanitizeProcessRunInput(input), null, JSON.stringify(input).slice(0, 99));
  const taken = sanitizeProcessRunInput({
    ...run,
    ...root,
    cwd: './src',
    timeoutMs: 'abc',
    outputLimitBytes: 5e6,
    privilegedChatCommands: 'true',
    shell: true,
  });
  assert.deepEqual(taken, {
    ...run,
    wait: true,
    ...root,
    cwd: './src',
    network: 'off',
    timeoutMs: 1_000,
    outputLimitBytes: 1_048_576,
  });
  assert.deepEqual(sanitizeProcessRunInput({ ...step, network: true, homeCwd: '', timeoutMs: 9e7 }), {
    ...step,
    wait: true,
    network: true,
    timeoutMs: 28_800_000,
    homeCwd: '',
  });
});

test('a command that the Runner can not run as asked is not run elsewhere', async t => {
  const { services, bind, runner } = await boundDesk(t, {
    switches: { without: ['process.run.home_access.v1', 'process.run.privileged.v1'] },
  });
  const { rootId } = await bind({ 'a.txt': 'one' });
  const step = { argv: ['cat', 'a.txt'], purpose: 'desktop_step' };
  const answer = (await services.runHostCommand({ ...step, rootId })) as { stdout: string };
  assert.equal(answer.stdout, 'one');
  const refused: [object, string][] = [
    [{ homeAccess: 'read', argv: [] }, 'runner_home_access_unsupported'],
    [{ ...step, privilegedChatCommands: true }, 'runner_privileged_commands_unsupported'],
    [{ ...step, argv: [] }, 'runner_command_invalid'],
  ];
  for (const [input, code] of refused) await assert.rejects(services.runHostCommand(input), { code });
  runner.connection.rpc.close();
  await assert.rejects(services.runHostCommand(step), { code: 'runner_unavailable' });
});
