import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { guardedOpenPath, isLaunchable } from './openPathGuard.ts';

const root = mkdtempSync(join(tmpdir(), 'open-path-'));
after(() => rmSync(root, { recursive: true, force: true }));
const file = (name: string, mode = 0o644) => {
  const path = join(root, name);
  writeFileSync(path, '');
  chmodSync(path, mode);
  return path;
};
const link = (name: string, target: string) => {
  symlinkSync(target, join(root, name));
  return join(root, name);
};

test('documents open, and what the system would run does not', async () => {
  mkdirSync(join(root, 'Evil.app'));
  mkdirSync(join(root, 'folder'));
  const cases: [string, string | null][] = [
    [file('report.pdf'), null],
    [file('script.py', 0o755), null],
    [file('README'), null],
    [join(root, 'folder'), null],
    [join(root, 'missing.txt'), null],
    ['', 'open_path_invalid'],
    ['report.pdf', 'open_path_invalid'],
    ['/a\0.pdf', 'open_path_invalid'],
    [`${join(root, 'Evil.app')}//`, 'open_path_launchable'],
    [join(root, 'missing.COMMAND'), 'open_path_launchable'],
    [join(root, 'setup.exe. '), 'open_path_launchable'],
    ...['a.hta', 'a.jnlp', 'a.mobileconfig', 'a.scf', 'a.sparseimage', 'a.flatpak', 'a.xll'].map(
      (name): [string, string] => [join(root, name), 'open_path_launchable'],
    ),
    [link('holiday.jpg', join(root, 'Evil.app')), 'open_path_launchable'],
    [file('tool', 0o755), 'open_path_executable'],
    [link('notes.txt', join(root, 'tool')), 'open_path_executable'],
  ];
  for (const [path, refusal] of cases) {
    const opened: string[] = [];
    const log = recordingLog();
    const open = guardedOpenPath(async it => {
      opened.push(it);
      return 'answer of the system';
    }, log);
    const answer = await open(path);
    assert.deepEqual(opened, refusal ? [] : [path], path);
    if (refusal) {
      assert.match(answer, /^VeskBrell does not open apps, scripts, installers or executables from here\./);
      assert.deepEqual(log.lines, [`warn: Refused to open a path with the system (${refusal}).`]);
    } else assert.equal(answer, 'answer of the system');
  }
});

test('Windows runs more than others, and under more names', () => {
  const rows: [path: string, onWindows: boolean, elsewhere: boolean][] = [
    ['C:\\a\\tool.py', true, false],
    ['C:\\a\\tool.JS ', true, false],
    ['C:\\a\\setup.exe::$DATA', true, false],
    ['C:\\a\\report.pdf', false, false],
    ['C:\\a.exe\\notes.txt', false, false],
    ['/a/At 10:30.app', true, true],
  ];
  for (const [path, onWindows, elsewhere] of rows) {
    assert.deepEqual([isLaunchable(path, 'win32'), isLaunchable(path, 'darwin')], [onWindows, elsewhere], path);
  }
});
