import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { watchFolder } from './watchFolder.ts';

test('every edit is heard, also of files and folders that took the place of others', { timeout: 20_000 }, async t => {
  const root = fs.mkdtempSync(join(tmpdir(), 'watch-'));
  const put = (name: string, content = '') => {
    fs.mkdirSync(dirname(join(root, name)), { recursive: true });
    fs.writeFileSync(join(root, name), content);
  };
  put('a.md');
  put('sub/b.md');
  put('skipped/c.md');
  let wanted = '';
  let found = () => {};
  const all = new Set<string>();
  const watcher = watchFolder(root, {
    heard(name) {
      all.add(name ?? '');
      if (name === wanted) found();
    },
    isIgnored: name => name.startsWith('skipped'),
  });
  t.after(() => {
    watcher.close();
    fs.rmSync(root, { recursive: true });
  });
  async function heard(name: string, edit: () => void) {
    const { promise, resolve } = Promise.withResolvers<void>();
    [wanted, found] = [name, resolve];
    edit();
    await promise;
  }
  put('skipped/c.md', 'c');
  for (const name of ['a.md', 'sub/b.md', 'new/deep/d.md']) {
    await heard(name, () => put(name, '1'));
    // As most editors save.
    put('.saved', '2');
    await heard(name, () => fs.renameSync(join(root, '.saved'), join(root, name)));
    await heard(name, () => fs.appendFileSync(join(root, name), '3'));
    await heard(name, () => fs.rmSync(join(root, name)));
    await heard(name, () => put(name, '4'));
  }
  fs.renameSync(join(root, 'sub'), join(root, 'was'));
  await heard('sub/b.md', () => put('sub/b.md', '5'));
  await heard('was/b.md', () => put('was/b.md', '6'));
  assert.ok(!all.has('skipped/c.md'));
});
