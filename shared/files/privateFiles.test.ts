import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { createPrivateFiles } from './privateFiles.ts';

const root = fs.mkdtempSync(join(tmpdir(), 'private-files-'));
after(() => fs.rmSync(root, { recursive: true, force: true }));
const platform = { fs, dirname, processId: 7 };
const files = createPrivateFiles(platform);
const mode = (path: string) => (fs.statSync(path).mode & 0o777).toString(8);

test('a file is written for its owner only, also over an open one, in folders closed to others', () => {
  const path = join(root, 'a', 'b', 'key.json');
  files.writeJson(path, { key: 1 });
  assert.equal(fs.readFileSync(path, 'utf8'), '{\n  "key": 1\n}\n');
  assert.deepEqual([mode(path), mode(dirname(path)), mode(join(root, 'a'))], ['600', '700', '700']);

  fs.chmodSync(path, 0o644);
  fs.chmodSync(dirname(path), 0o755);
  files.writeText(path, 'new');
  assert.deepEqual([mode(path), mode(dirname(path))], ['600', '755']);
  assert.deepEqual(fs.readdirSync(dirname(path)), ['key.json']);

  files.makeFolder(dirname(path));
  assert.equal(mode(dirname(path)), '700');
});

test('a draft left by a crash is replaced, and a link in its place is not followed', () => {
  const path = join(root, 'linked.json');
  const foreign = join(root, 'foreign');
  fs.writeFileSync(foreign, 'theirs');
  fs.symlinkSync(foreign, `${path}.7.tmp`);
  files.writeText(path, 'ours');
  assert.equal(fs.readFileSync(path, 'utf8'), 'ours');
  assert.equal(fs.readFileSync(foreign, 'utf8'), 'theirs');
});

test('a write that fails throws, keeps the old file and leaves no draft', () => {
  const path = join(root, 'full.json');
  files.writeText(path, 'old');
  const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  const failing = createPrivateFiles({
    ...platform,
    fs: {
      ...fs,
      writeFileSync(file: number, text: string) {
        fs.writeFileSync(file, text.slice(0, 1));
        throw full;
      },
    },
  });
  assert.throws(() => failing.writeText(path, 'new'), full);
  assert.equal(fs.readFileSync(path, 'utf8'), 'old');
  assert.equal(fs.existsSync(`${path}.7.tmp`), false);
});

test('a file that another program has for a moment is written all the same', () => {
  const path = join(root, 'held.json');
  files.writeText(path, 'old');
  let tries = 0;
  const renameSync = (from: string, to: string) => {
    if (++tries < 4) throw Object.assign(new Error(), { code: 'EPERM' });
    fs.renameSync(from, to);
  };
  createPrivateFiles({ ...platform, fs: { ...fs, renameSync } }).writeText(path, 'new');
  assert.equal(fs.readFileSync(path, 'utf8'), 'new');
});

test('reading tells a missing file from one that is there and cannot be read', () => {
  const path = join(root, 'read.json');
  assert.deepEqual(files.readJson(path), { state: 'missing' });
  files.writeText(path, '{"half":');
  assert.deepEqual(files.readJson(path), { state: 'unreadable', code: 'invalid_json' });
  assert.deepEqual(files.readText(path), { state: 'found', text: '{"half":' });
  assert.deepEqual(files.readText(root), { state: 'unreadable', code: 'EISDIR' });
  files.remove(path);
  files.remove(path);
  assert.deepEqual(files.readText(path), { state: 'missing' });
});

test("a file that has to be trusted is no link, nobody else's and closed to others", () => {
  const path = join(root, 'trusted.json');
  const link = join(root, 'link.json');
  files.writeText(path, '1');
  fs.symlinkSync(path, link);
  const uid = process.getuid?.() ?? 0;
  const own = createPrivateFiles({ ...platform, userId: uid });
  const foreign = createPrivateFiles({ ...platform, userId: uid + 1 });
  const refused = (code: string) => ({ state: 'unreadable', code });
  assert.deepEqual(own.readJson(path, 'closed'), { state: 'found', value: 1 });
  assert.deepEqual(own.readText(link), { state: 'found', text: '1' });
  assert.deepEqual(own.readText(link, 'own'), refused('not_a_file'));
  assert.deepEqual(own.readText(root, 'own'), refused('not_a_file'));
  assert.deepEqual(own.readText(join(root, 'none'), 'own'), { state: 'missing' });
  assert.deepEqual(foreign.readText(path, 'own'), refused('foreign_owner'));
  fs.chmodSync(path, 0o640);
  assert.deepEqual(own.readText(path, 'closed'), refused('open_to_others'));
  assert.deepEqual(own.readText(path, 'own'), { state: 'found', text: '1' });
});
