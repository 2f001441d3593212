import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { findElectron } from './findElectron.ts';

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
