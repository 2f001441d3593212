/** Plays the system's prompt for an administrator, and the helper that then works with their rights: here with our own. */
import assert from 'node:assert/strict';
import { type SpawnOptions, spawn, type spawn as startProcess } from 'node:child_process';
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { resolve } from 'node:path';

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

const HELPER = resolve(import.meta.dirname, '../../../../stand-ins/companion/bin/veskbrell-privileged-helper');

/** The one of the played desktop, which finds this test's Node. */
export function writePrivilegedHelper(path: string): void {
  writeFileSync(path, readFileSync(HELPER, 'utf8').replace('/usr/bin/env node', process.execPath));
  chmodSync(path, 0o755);
}
