/** Plays the system's prompt for an administrator, and the helper that then works with their rights: here with our own. */
import assert from 'node:assert/strict';
import { type SpawnOptions, spawn, type spawn as startProcess } from 'node:child_process';
import { chmodSync, writeFileSync } from 'node:fs';

const STATEMENT = /^do shell script (".*") with administrator privileges with prompt (".*")$/s;

/** `decide` is the person at the prompt. Each program that is started in another way fails the test. */
export function administratorPrompt(decide: (prompt: string) => 'authenticates' | 'cancels' | 'waits') {
  const prompts: string[] = [];
  const start = ((program: string, args: string[], options: SpawnOptions & { env: NodeJS.ProcessEnv }) => {
    assert.deepEqual([program, args.length, args[0]], ['/usr/bin/osascript', 2, '-e']);
    assert.deepEqual(Object.keys(options.env).sort(), ['LANG', 'PATH']);
    const [, command = '', prompt = ''] = STATEMENT.exec(args[1]!) ?? assert.fail(`No statement: ${args[1]}`);
    prompts.push(JSON.parse(prompt));
    const played = { authenticates: JSON.parse(command), cancels: 'exit 1', waits: 'exec sleep 30' };
    return spawn('/bin/sh', ['-c', played[decide(prompts.at(-1)!)]], options);
  }) as unknown as typeof startProcess;
  return { prompts, spawn: start };
}

/** Runs the one command of its request, watches for the cancel marker, and prints one record. */
export function writePrivilegedHelper(path: string): void {
  writeFileSync(path, `#!${process.execPath}\n${HELPER}`);
  chmodSync(path, 0o755);
}

const HELPER = `
const { existsSync, readFileSync, writeFileSync } = require('node:fs');
const { spawn } = require('node:child_process');
const { constants } = require('node:os');
const [request, folder] = process.argv.slice(2);
const { argv, cwd, timeoutMs } = JSON.parse(readFileSync(request, 'utf8'));
const isCancelled = () => existsSync(folder + '/cancel');
const say = record => console.log(JSON.stringify(record));
if (isCancelled()) say({ ok: false });
else {
  writeFileSync(folder + '/running', '', { flag: 'wx', mode: 0o600 });
  const child = spawn(argv[0], argv.slice(1), { cwd });
  const output = { stdout: '', stderr: '' };
  for (const name of ['stdout', 'stderr']) child[name].on('data', chunk => (output[name] += chunk));
  let [cancelled, timedOut] = [false, false];
  const watch = setInterval(() => {
    if (isCancelled()) cancelled = child.kill();
  }, 10);
  const limit = setTimeout(() => (timedOut = child.kill()), timeoutMs);
  child.on('close', (exitCode, signal) => {
    clearInterval(watch);
    clearTimeout(limit);
    const { stdout, stderr } = output;
    const [stdoutBytes, stderrBytes] = [stdout, stderr].map(text => Buffer.byteLength(text));
    say({ ok: true, exitCode, signal: signal && constants.signals[signal], ...output, stdoutBytes, stderrBytes, cancelled, timedOut });
  });
}
`;
