import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readRunNextActions, terminalRunLine } from './finishedRun.ts';

test("a folder's name is never run", context => {
  const home = mkdtempSync(join(tmpdir(), 'terminal-line-'));
  context.after(() => rmSync(home, { recursive: true }));
  const name = `a'; echo leaked; '$(echo out)`;
  const folder = join(home, name);
  mkdirSync(folder);
  const printed = execFileSync('/bin/sh', ['-c', terminalRunLine('pwd -P', folder)], { encoding: 'utf8' });
  assert.ok(printed.endsWith(`/${name}\n`) && !printed.includes('\nleaked'), printed);
});

test('next actions are found where the Runner or Core writes them', () => {
  const action = { kind: 'run_in_terminal', command: 'npm test', cwd: '' };
  for (const value of [{ nextActions: [action] }, { next_actions: [action] }, [action]]) {
    assert.deepEqual(readRunNextActions(value), [action], JSON.stringify(value));
  }
  assert.deepEqual(readRunNextActions(null), []);
});
