import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import { control } from '../control.ts';
import { shell } from './shell.ts';

afterEach(() => control.reset());

test('trashed items are moved, never over one another', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'trash-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const trash = join(folder, 'trash');
  control.set({ trashFolder: trash });
  const originals = ['one', 'two', 'three'].map(name => join(folder, name, 'note.txt'));
  for (const [index, path] of originals.entries()) {
    mkdirSync(join(path, '..'));
    writeFileSync(path, `${index}`);
  }
  await Promise.all(originals.map(path => shell.trashItem(path)));
  assert.deepEqual(originals.map(existsSync), [false, false, false]);
  const kept = readdirSync(join(trash, 'files'));
  assert.deepEqual(kept.map(name => readFileSync(join(trash, 'files', name), 'utf8')).sort(), ['0', '1', '2']);
  await assert.rejects(shell.trashItem(originals[0]!));
  assert.equal(readdirSync(join(trash, 'info')).length, 3);
});

test('in a test addresses and paths are only recorded', async () => {
  await shell.openExternal('https://example.com/');
  await assert.rejects(shell.openExternal('no address'));
  control.set({ openPathError: 'No program' });
  assert.equal(await shell.openPath('/a'), 'No program');
  assert.deepEqual(
    control.calls().map(call => [call.member, ...call.args]),
    [
      ['shell.openExternal', 'https://example.com/'],
      ['shell.openExternal', 'no address'],
      ['shell.openPath', '/a'],
    ],
  );
});
