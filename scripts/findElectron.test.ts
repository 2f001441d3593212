import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { findElectron, sandboxTrouble } from './findElectron.ts';

const notLinux = process.platform !== 'linux';
const installs = `
  const fs = require('node:fs');
  fs.mkdirSync(__dirname + '/dist');
  fs.writeFileSync(__dirname + '/dist/program', '');
  fs.writeFileSync(__dirname + '/path.txt', 'program');`;

test('Electron is fetched once, and a start does not wait again for one that did not come', async t => {
  const cases: [string, string, boolean][] = [
    ['comes', installs, true],
    ['fails', 'process.exit(1)', false],
    ['hangs', 'setInterval(() => {}, 1000)', false],
  ];
  for (const [name, install, isFound] of cases) {
    const packageFolder = mkdtempSync(join(tmpdir(), 'electron-package-'));
    t.after(() => rmSync(packageFolder, { recursive: true, force: true }));
    writeFileSync(join(packageFolder, 'install.js'), install);
    const said: string[] = [];
    const note = join(packageFolder, 'cache', 'note');
    const options = {
      packageFolder,
      note,
      fetchWithinMs: name === 'hangs' ? 300 : 10_000,
      say: (line: string) => said.push(line),
    };
    for (let start = 0; start < 2; start++) {
      assert.equal(await findElectron(options), isFound ? join(packageFolder, 'dist', 'program') : null, name);
    }
    assert.deepEqual([said.length, existsSync(note)], [1, !isFound], name);
  }
});

test('a system that gives Electron no sandbox is found out before it ends the start', { skip: notLinux }, t => {
  const folder = mkdtempSync(join(tmpdir(), 'electron-program-'));
  const { PATH } = process.env;
  process.env.PATH = folder;
  t.after(() => {
    process.env.PATH = PATH;
    rmSync(folder, { recursive: true, force: true });
  });
  const troubleWith = (namespaces: 'allowed' | 'refused') => {
    writeFileSync(join(folder, 'unshare'), `#!/bin/sh\nexit ${namespaces === 'allowed' ? 0 : 1}`, { mode: 0o755 });
    return sandboxTrouble(join(folder, 'electron'));
  };
  assert.equal(troubleWith('refused'), null, 'a program without the helper');
  const helper = join(folder, 'chrome-sandbox');
  writeFileSync(helper, '', { mode: 0o755 });
  assert.equal(troubleWith('allowed'), null);
  assert.match(troubleWith('refused') ?? '', /sudo chown root .*chrome-sandbox/);
  if (process.getuid?.() !== 0) return;
  chmodSync(helper, 0o4755);
  assert.equal(troubleWith('refused'), null);
});
