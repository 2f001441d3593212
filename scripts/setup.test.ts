import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

/** Plays npm: notes that it was asked, takes a moment, and fails when the lock file says so. */
const npm = `
  const fs = require('node:fs');
  fs.appendFileSync('asked', process.argv[2] + ' ');
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  if (fs.readFileSync('package-lock.json', 'utf8') === 'broken') process.exit(1);
  fs.mkdirSync('node_modules', { recursive: true });`;

test('commands that start together install once, and neither a killed nor a failed one holds up the next', async t => {
  const root = mkdtempSync(join(tmpdir(), 'setup-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const at = (...names: string[]) => join(root, ...names);
  mkdirSync(at('scripts'));
  for (const name of ['setup.mjs', 'lock.mjs']) copyFileSync(join(import.meta.dirname, name), at('scripts', name));
  writeFileSync(at('npm.js'), npm);
  const setUp = async (packages: string) => {
    writeFileSync(at('package-lock.json'), packages);
    const env = { ...process.env, npm_execpath: at('npm.js') };
    const commands = Array.from({ length: 3 }, () =>
      spawn(process.execPath, [at('scripts', 'setup.mjs')], { env, stdio: 'ignore' }),
    );
    const ends = await Promise.all(commands.map(command => once(command, 'exit')));
    return ends.map(([status]) => status);
  };

  // What a command leaves that was killed while it installed.
  writeFileSync(at('.install-lock'), String(spawnSync(process.execPath, ['--version']).pid));
  assert.deepEqual(await setUp('broken'), [1, 1, 1]);
  assert.deepEqual(await setUp('good'), [0, 0, 0]);
  assert.equal(readFileSync(at('asked'), 'utf8'), 'ci ci ci ci ');
  assert.equal(existsSync(at('.install-lock')), false);

  // Where the packages bring no Node, an older one than needed is named, before anything fails by it.
  const older = `data:text/javascript,Object.defineProperty(process, 'versions', { value: { node: '20.1.0' } })`;
  const withOlder = spawnSync(process.execPath, ['--import', older, at('scripts', 'setup.mjs')], { encoding: 'utf8' });
  assert.match(withOlder.stderr, /Install Node 24/);
  assert.equal(withOlder.status, 1);
});
