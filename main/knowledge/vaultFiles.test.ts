import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { fileHashCacheKey } from '../shared/files/fileHashCache.ts';
import { holdFolder } from '../shared/files/heldFolder.ts';
import { atEachLook } from '../shared/files/testing/atEachLook.ts';
import { listAsCloudDrive } from '../shared/files/testing/cloudDrive.ts';
import { normalizeVaultRelativePath, textHash, vaultChangeRelevant } from './vaultPaths.ts';
import { enumerateVault, readVaultBatch } from './vaultReads.ts';
import {
  atomicWriteNote,
  createVaultDirs,
  executeVaultWrites,
  parseVaultWriteItems,
  resolveVaultWriteTarget,
  type VaultWriteItem,
} from './vaultWrites.ts';

const top = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'vault-')));
after(() => fs.rmSync(top, { recursive: true }));
let count = 0;

/** A vault with these files, beside a secret that lies outside of it. */
function vaultOf(files: Record<string, string | Buffer>, links: Record<string, string> = {}) {
  const root = join(top, String(++count), 'vault');
  const put = (name: string, content: string | Buffer) => {
    fs.mkdirSync(dirname(join(root, name)), { recursive: true });
    fs.writeFileSync(join(root, name), content);
  };
  fs.mkdirSync(root, { recursive: true });
  put('../outside/secret.md', 'secret');
  for (const [name, content] of Object.entries(files)) put(name, content);
  for (const [name, to] of Object.entries(links)) fs.symlinkSync(to, join(root, name));
  return { root, put, text: (name: string) => fs.readFileSync(join(root, name), 'utf8') };
}

let ids = 0;
const item = (path: string, expectedHash: string | null, content: string | null): VaultWriteItem => {
  const writeId = `vault_write_${String(++ids).padStart(32, '0')}`;
  return content === null
    ? { writeId, path, expectedHash, mode: 'remove', contentHash: null }
    : { writeId, path, expectedHash, mode: 'write', contentHash: textHash(content), content };
};

test('only notes inside the vault have a path, and only their changes count', () => {
  const deep = `${'a/'.repeat(31)}b.md`;
  for (const path of ['a.md', 'A/b c.MD', deep]) assert.equal(normalizeVaultRelativePath(path), path);
  const bad = [
    '.md',
    '/a.md',
    'a.md/',
    'a//b.md',
    '../a.md',
    'a/./b.md',
    '.obsidian/a.md',
    'C:a.md',
    'a\\b.md',
    'a.txt',
  ];
  for (const path of [...bad, `a/${deep}`, `${'é'.repeat(512)}.md`, 'a\n.md', null]) {
    assert.equal(normalizeVaultRelativePath(path), null, String(path));
  }
  for (const name of [null, '', 'a.md', 'folder', 'x/Y.MD'])
    assert.equal(vaultChangeRelevant(name), true, String(name));
  for (const name of ['.obsidian/app.md', 'a/.veskbrell-write-1.tmp', 'picture.png']) {
    assert.equal(vaultChangeRelevant(name), false, name);
  }
});

test('a list and a batch hold notes of the vault alone, and follow no link', async () => {
  const files = {
    'a.md': 'A',
    'b/c.md': '\ufeffmarked',
    'b/zero.md': 'a\0b',
    'b/latin.md': Buffer.from([0xe9, 0x20]),
    'big.md': 'x'.repeat(1024 * 1024 + 1),
    'picture.png': 'p',
    '.obsidian/hidden.md': 'h',
  };
  const links = { 'link.md': 'a.md', 'leaves.md': '../outside/secret.md', out: '../outside', inside: 'b' };
  const { root } = vaultOf(files, links);
  const found = await enumerateVault(root, {}, new Map());
  assert.deepEqual(
    found.manifest.map(one => [one.path, one.contentHash]),
    [
      ['a.md', textHash('A')],
      ['b/c.md', textHash('marked')],
    ],
  );
  assert.deepEqual(found.skipped, { symlink: 2, file_too_large: 1, not_utf8: 1, binary_content: 1 });
  assert.equal((await enumerateVault(root, { manifestEntries: 1 }, new Map())).truncated, true);
  const [{ path, size, mtimeMs }] = found.manifest as [(typeof found.manifest)[0]];
  const known = new Map([[fileHashCacheKey(path, size, mtimeMs), 'known']]);
  assert.equal((await enumerateVault(root, {}, known)).manifest[0]?.contentHash, 'known');

  const ask = ['b/c.md', 'none.md', 'link.md', 'leaves.md', 'out/secret.md', 'inside/c.md', 'b/zero.md', 'big.md'];
  const batch = await readVaultBatch(
    root,
    ask.map(path => ({ path })),
  );
  assert.deepEqual(batch.files, [{ path: 'b/c.md', contentHash: textHash('marked'), content: 'marked' }]);
  assert.deepEqual(Object.fromEntries(batch.missing.map(one => [one.path, one.reason])), {
    'none.md': 'not_found',
    'link.md': 'symlink',
    'leaves.md': 'outside_root',
    'out/secret.md': 'outside_root',
    'inside/c.md': 'symlink',
    'b/zero.md': 'binary_content',
    'big.md': 'file_too_large',
  });
  await assert.rejects(readVaultBatch(root, [{ path: 'a.md' }, { path: '../outside/secret.md' }]), {
    code: 'vault_path_rejected',
  });
});

test('a note that is there is listed, also while it lies online or can’t be read', async t => {
  const { root, put } = vaultOf({ 'a.md': 'A', 'b/c.md': 'C', 'b/d.md': 'D', 'e.md': 'E' }, { 'link.md': 'a.md' });
  const list = (known = new Map<string, string>()) => enumerateVault(root, {}, known);
  const { manifest } = await list();
  const known = new Map(manifest.map(one => [fileHashCacheKey(one.path, one.size, one.mtimeMs), one.contentHash]));
  listAsCloudDrive(t);
  assert.deepEqual(await list(), { manifest, skipped: { symlink: 1 }, truncated: false });

  put('a.md', 'changed');
  const { open } = fs.promises;
  t.mock.method(fs.promises, 'open', (path: string, ...more: []) =>
    /a\.md$|\/b$/.test(path) ? Promise.reject(Object.assign(new Error(), { code: 'EBUSY' })) : open(path, ...more),
  );
  const { lstat } = fs.promises;
  // As a program does that deletes the old note before it writes the new one.
  t.mock.method(fs.promises, 'lstat', (path: string, ...more: []) =>
    path.endsWith('e.md') ? Promise.reject(Object.assign(new Error(), { code: 'ENOENT' })) : lstat(path, ...more),
  );
  assert.deepEqual((await list(known)).manifest, manifest, 'as it was, so that it is read later');
  fs.rmSync(join(root, 'a.md'));
  assert.deepEqual((await list(known)).manifest, manifest.slice(1));
});

test('what does not fit into one answer is kept for the next', async () => {
  const names = Array.from({ length: 10 }, (_, at) => `${at}0.md`);
  const { root } = vaultOf(Object.fromEntries(names.map(name => [name, 'x'.repeat(1024 * 1024)])));
  const { files, deferred } = await readVaultBatch(
    root,
    names.map(path => ({ path })),
  );
  assert.deepEqual([files.length, deferred], [7, names.slice(7)]);
});

test('a note is written only as Core knew it, and never through a link', async () => {
  const { root, text } = vaultOf(
    { 'same.md': 'old', 'changed.md': 'mine', 'gone.md': 'old', 'file.md': 'x', 'there.md': 'mine' },
    { out: '../outside', 'link.md': '../outside/secret.md' },
  );
  const old = textHash('old');
  const items = [
    item('same.md', old, 'new'),
    item('changed.md', old, 'new'),
    item('there.md', null, 'new'),
    item('new/folder/note.md', null, 'new'),
    item('gone.md', old, null),
    item('file.md', old, null),
    item('gone-before.md', old, null),
    item('out/secret.md', textHash('secret'), 'new'),
    item('link.md', textHash('secret'), 'new'),
    item('../outside/secret.md', textHash('secret'), 'new'),
    { ...item('file.md', textHash('x'), 'new'), contentHash: textHash('other') } as VaultWriteItem,
  ];
  const trashed: string[] = [];
  const trashItem = async (path: string) => {
    trashed.push(path);
    fs.renameSync(path, join(top, `trash-${++count}`));
  };
  const results = await executeVaultWrites(root, items, { trashItem });
  assert.deepEqual(
    results.map(one => one.failureCode ?? one.outcome),
    [
      ...['written', 'conflict', 'conflict', 'written', 'written', 'conflict', 'written'],
      ...['vault_path_symlink', 'vault_path_symlink', 'vault_path_rejected', 'vault_write_content_mismatch'],
    ],
  );
  assert.equal(results[1]?.diskHash, textHash('mine'));
  assert.deepEqual([text('same.md'), text('changed.md'), text('there.md')], ['new', 'mine', 'mine']);
  assert.equal(text('new/folder/note.md'), 'new');
  assert.equal(text('../outside/secret.md'), 'secret');
  assert.deepEqual(trashed, [join(root, 'gone.md')]);
  // The same task once more, after a lost lease.
  const again = await executeVaultWrites(root, items.slice(0, 5), { trashItem });
  assert.deepEqual(
    again.map(one => one.outcome),
    ['written', 'conflict', 'conflict', 'written', 'written'],
  );
  assert.equal(trashed.length, 1);
  assert.deepEqual(
    fs.readdirSync(root).filter(name => name.startsWith('.')),
    [],
  );
});

test('a note that got other letters in its name does not go with its old one', async () => {
  const { root, text } = vaultOf({ 'plan.md': 'p', 'Plan.md': '', 'b.md': 'b', 'B.md': '', 'c.md': 'c', 'C.md': 'c' });
  // As many disks do, this one finds the first two by either name.
  for (const [name, other] of [
    ['plan.md', 'Plan.md'],
    ['b.md', 'B.md'],
  ] as const) {
    fs.rmSync(join(root, other));
    fs.linkSync(join(root, name), join(root, other));
  }
  const trashed: string[] = [];
  const trashItem = async (path: string) => {
    trashed.push(path);
    fs.rmSync(path);
  };
  const items = [
    ...[item('Plan.md', null, 'p'), item('plan.md', textHash('p'), null)],
    ...[item('B.md', null, 'new'), item('b.md', textHash('b'), null)],
    ...[item('C.md', null, 'c'), item('c.md', textHash('c'), null)],
  ];
  const results = await executeVaultWrites(root, items, { trashItem });
  assert.deepEqual(
    results.map(one => one.outcome),
    ['written', 'written', 'conflict', 'conflict', 'written', 'written'],
  );
  assert.deepEqual([text('Plan.md'), text('B.md'), text('C.md'), results[1]?.diskHash], ['p', 'b', 'c', null]);
  assert.deepEqual(trashed, [join(root, 'c.md')]);
});

test('what ends in the middle of a task leaves the other notes as they are', async () => {
  const { root, text } = vaultOf({ 'second.md': 'old' });
  const checkpoint = () => {
    if (fs.existsSync(join(root, 'first.md'))) throw new Error('The grant has ended.');
  };
  const trashItem = async (path: string) => fs.rmSync(path);
  const items = [item('first.md', null, '1'), item('second.md', textHash('old'), null)];
  await assert.rejects(executeVaultWrites(root, items, { checkpoint, trashItem }), /has ended/);
  assert.deepEqual([text('first.md'), text('second.md')], ['1', 'old']);
});

test('a note that changes while its new text is written keeps the change', async () => {
  const { root, put, text } = vaultOf({ 'a.md': 'old' });
  const folder = await holdFolder(root);
  put('a.md', 'mine');
  assert.equal(await atomicWriteNote(folder, 'a.md', 'new', textHash('old')), 'conflict');
  put('b.md', 'mine');
  assert.equal(await atomicWriteNote(folder, 'b.md', 'new', null), 'conflict');
  await folder.close();
  assert.deepEqual([text('a.md'), text('b.md'), fs.readdirSync(root)], ['mine', 'mine', ['a.md', 'b.md']]);
});

test('what the person saves right before their note is written stays', async t => {
  let edit = () => {};
  await atEachLook(
    t,
    () => edit(),
    async () => {
      const { root, put, text } = vaultOf({ 'a.md': 'old' });
      let isEdited = false;
      edit = () => {
        isEdited = true;
        put('../mine.md', 'mine');
        fs.renameSync(join(root, '../mine.md'), join(root, 'a.md'));
      };
      await executeVaultWrites(root, [item('a.md', textHash('old'), 'new')], {});
      assert.equal(text('a.md'), isEdited ? 'mine' : 'new');
    },
  );
});

test('a link that takes the place of a folder in the middle of a write leads nothing outside', async () => {
  const { root } = vaultOf({ 'a/b.md': 'x' });
  const { missingDirs } = await resolveVaultWriteTarget(root, 'a/new/c.md');
  fs.renameSync(join(root, 'a'), join(root, 'moved'));
  fs.symlinkSync('../outside', join(root, 'a'));
  await assert.rejects(createVaultDirs(root, missingDirs), { code: 'vault_path_not_directory' });
  fs.renameSync(root, `${root}-moved`);
  fs.symlinkSync('outside', root);
  await assert.rejects(createVaultDirs(root, [join(root, 'new')]), { code: 'vault_path_outside_root' });
  assert.deepEqual(fs.readdirSync(join(root, '../outside')), ['secret.md']);
});

test('a task with one bad write is not begun', () => {
  const good = item('a.md', null, 'x');
  assert.equal(parseVaultWriteItems([good])?.length, 1);
  const bad = [
    [],
    [good, good],
    [good, { ...item('b.md', null, 'x'), mode: 'move' }],
    [item('c.md', null, null)],
    null,
  ];
  for (const list of bad) assert.equal(parseVaultWriteItems(list), null, JSON.stringify(list));
});
