import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { displayPath, numberedNames } from './fileNames.ts';
import { holdFolder } from './heldFolder.ts';
import { takeArchivesForFiles } from './plainArchives.ts';
import { sweepDrafts } from './privateFiles.ts';
import { openRegular, readRegular, sameContent } from './readRegular.ts';
import { claim, discardStaged, replaceFile, stage } from './stagedFiles.ts';
import { onWindows } from './testing/onWindows.ts';

const root = await fs.realpath(await fs.mkdtemp(join(tmpdir(), 'files-')));
after(() => fs.rm(root, { recursive: true, force: true }));
const newFolder = async (name: string) => {
  const path = join(root, name);
  await fs.mkdir(path, { recursive: true });
  return path;
};
const read = (...path: string[]) => fs.readFile(join(...path), 'utf8');

test('a staged file is whole before it has a name, and takes only a free one', async () => {
  const path = await newFolder('claim');
  await fs.writeFile(join(path, 'a.txt'), 'theirs');
  await fs.symlink('nowhere', join(path, 'a (2).txt'));
  const folder = await holdFolder(path);
  const staged = await stage(folder, Buffer.from('ours'), { mode: 0o755 });
  assert.deepEqual([staged.sha256, staged.byteLength], [createHash('sha256').update('ours').digest('hex'), 4]);
  assert.equal(await claim(folder, staged, ['a.txt']), null);
  assert.equal(await claim(folder, staged, numberedNames('a.txt')), 'a (3).txt');
  assert.deepEqual((await fs.readdir(path)).sort(), ['a (2).txt', 'a (3).txt', 'a.txt']);
  assert.deepEqual([await read(path, 'a.txt'), await read(path, 'a (3).txt')], ['theirs', 'ours']);
  assert.equal((await fs.stat(join(path, 'a (3).txt'))).mode & 0o777, 0o755);

  await replaceFile(folder, await stage(folder, Buffer.from('new')), 'a.txt');
  await discardStaged(folder, await stage(folder, Buffer.from('unwanted')));
  const failing = (async function* () {
    yield Buffer.from('half');
    throw new Error('The line broke.');
  })();
  await assert.rejects(stage(folder, failing), { message: 'The line broke.' });
  assert.deepEqual((await fs.readdir(path)).sort(), ['a (2).txt', 'a (3).txt', 'a.txt']);
  assert.equal(await read(path, 'a.txt'), 'new');
  await folder.close();
});

test('on Windows a file is saved while a program looks into it, and on a stick without links', async t => {
  const path = await newFolder('held');
  await fs.writeFile(join(path, 'a.txt'), 'old');
  const { rename } = fs;
  const failing = (code: string) => Promise.reject(Object.assign(new Error(code), { code }));
  let tries = 0;
  t.mock.method(fs, 'link', () => failing('EISDIR'));
  const renamed = t.mock.method(fs, 'rename', (from: string, to: string) =>
    ++tries % 3 ? failing('EPERM') : rename(from, to),
  );
  const folder = await holdFolder(path);
  await replaceFile(folder, await stage(folder, Buffer.from('new')), 'a.txt');
  assert.equal(await claim(folder, await stage(folder, Buffer.from('more')), numberedNames('a.txt')), 'a (2).txt');
  assert.deepEqual([await read(path, 'a.txt'), await read(path, 'a (2).txt'), tries], ['new', 'more', 6]);

  // The program that has it open saves it, and lets go.
  renamed.mock.mockImplementation(async (from: string, to: string) => {
    if ((await read(path, 'a.txt')) === 'their edit') return rename(from, to);
    await fs.writeFile(join(path, 'a.txt'), 'their edit');
    return failing('EBUSY');
  });
  await assert.rejects(replaceFile(folder, await stage(folder, Buffer.from('newer')), 'a.txt'), { code: 'EBUSY' });
  assert.equal(await read(path, 'a.txt'), 'their edit');
  renamed.mock.mockImplementation(async (_from: string, to: string) => {
    if (to.endsWith('b.txt')) await fs.writeFile(to, 'theirs, too');
    return failing('EBUSY');
  });
  for (const name of ['b.txt', 'c.txt']) {
    await assert.rejects(claim(folder, await stage(folder, Buffer.from('new')), [name]), { code: 'EBUSY' });
  }
  assert.deepEqual(
    [await read(path, 'b.txt'), (await folder.entries()).some(one => one.name === 'c.txt')],
    ['theirs, too', false],
  );
  await folder.close();
});

test('many who want the same name at once each get their own', async () => {
  const path = await newFolder('many');
  const taken = await Promise.all(
    Array.from({ length: 20 }, async (_, at) => {
      const folder = await holdFolder(path);
      const name = await claim(folder, await stage(folder, Buffer.from(`${at}`)), numberedNames('a.txt'));
      await folder.close();
      return [await read(path, name!), `${at}`];
    }),
  );
  for (const [found, written] of taken) assert.equal(found, written);
  assert.equal((await fs.readdir(path)).length, 20);
});

test('on Windows a folder below another is held, too, and no link is followed', async t => {
  const path = await newFolder('windows');
  await fs.mkdir(join(path, 'src', 'deep'), { recursive: true });
  await fs.writeFile(join(path, 'src', 'deep', 'a.txt'), 'ours');
  await fs.symlink('src', join(path, 'link'));
  await fs.symlink('src/deep/a.txt', join(path, 'link.txt'));
  const load = onWindows(t);
  const from = (name: string) => join(import.meta.dirname, name);
  const { holdFolder: hold } = await load<{ holdFolder: typeof holdFolder }>(from('heldFolder.ts'));
  const { readRegular: readThere } = await load<{ readRegular: typeof readRegular }>(from('readRegular.ts'));
  const folder = await hold(path, ['src', 'deep']);
  assert.deepEqual(
    (await folder.entries()).map(({ name }) => name),
    ['a.txt'],
  );
  assert.ok((await folder.at('a.txt')).endsWith('\\windows\\src\\deep\\a.txt'));
  await assert.rejects(folder.at('..\\a.txt'), { code: 'name_invalid' });
  await folder.close();
  for (const names of [['link'], ['src', 'deep', 'a.txt']]) {
    await assert.rejects(hold(path, names), { code: 'not_a_folder' });
  }
  assert.deepEqual(await readThere(join(path, 'link.txt'), 9), { state: 'refused', code: 'not_regular' });
  assert.equal((await readThere(join(path, 'src/deep/a.txt'), 9)).state, 'found');
});

test('a link that appears in the middle leads nothing out of the folder', async () => {
  const path = await newFolder('project');
  const outside = await newFolder('outside');
  const folder = await holdFolder(path, ['src', 'deep'], { create: 0o755 });
  const staged = await stage(folder, Buffer.from('ours'));
  await fs.rename(join(path, 'src'), join(path, 'moved'));
  await fs.symlink(outside, join(path, 'src'));
  await fs.mkdir(join(outside, 'deep'));
  assert.equal(await claim(folder, staged, ['a.txt']), 'a.txt');
  await replaceFile(folder, await stage(folder, Buffer.from('more')), 'b.txt');
  await folder.close();
  assert.deepEqual(await fs.readdir(join(outside, 'deep')), []);
  assert.deepEqual((await fs.readdir(join(path, 'moved', 'deep'))).sort(), ['a.txt', 'b.txt']);

  await assert.rejects(holdFolder(path, ['src', 'deep']), { code: 'not_a_folder' });
  await assert.rejects(holdFolder(path, ['src'], { create: 0o755 }), { code: 'not_a_folder' });
  await assert.rejects(holdFolder(path, ['moved', 'deep', 'a.txt']), { code: 'not_a_folder' });
  await assert.rejects(holdFolder(path, ['none']), { code: 'ENOENT' });
  for (const name of ['..', '.', '', 'a/b', 'a\0']) {
    await assert.rejects(holdFolder(path, [name]), { code: 'name_invalid' }, name);
  }
});

test('where the system cannot name an open folder, its path is looked at before each use', async t => {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  t.after(() => Object.defineProperty(process, 'platform', platform));
  Object.defineProperty(process, 'platform', { value: 'win32' });
  const path = await newFolder('by-path');
  const outside = await newFolder('by-path-outside');
  const folder = await holdFolder(path, ['src'], { create: 0o755 });
  const staged = await stage(folder, Buffer.from('ours'));
  assert.equal(await claim(folder, staged, ['a.txt']), 'a.txt');
  await fs.rename(join(path, 'src'), join(path, 'moved'));
  await fs.symlink(outside, join(path, 'src'));
  await assert.rejects(stage(folder, Buffer.from('ours')), { code: 'moved' });
  await folder.close();
  assert.deepEqual(await fs.readdir(outside), []);
});

test('a process that ends between any two steps leaves the old file or the new one, never half of it', async () => {
  const text = 'new '.repeat(1000);
  const writer = join(import.meta.dirname, 'testing', 'killedWriter.ts');
  const run = (way: string, folder: string, killAt: number) =>
    new Promise<boolean>((resolve, reject) => {
      execFile(process.execPath, [writer, way, folder, text, String(killAt)], (error, _, stderr) => {
        if (error && error.signal !== 'SIGKILL') reject(new Error(stderr));
        else resolve(error === null);
      });
    });
  /** For each way: what may stand under the name that was free or taken before. */
  const ways: [string, string | null, (string | null)[]][] = [
    ['private', 'old', ['old', text]],
    ['replace', 'old', ['old', text]],
    ['claim', null, [null, text]],
    ['claim', 'old', ['old']],
    // Without hard links the name is taken first, by an empty file.
    ['claim-without-links', null, [null, '', text]],
  ];
  await Promise.all(
    ways.map(async ([way, before, allowed], at) => {
      let isDone = false;
      let step = 1;
      for (; !isDone; step++) {
        const folder = await newFolder(`killed/${at}-${step}`);
        if (before !== null) await fs.writeFile(join(folder, 'a.txt'), before);
        isDone = await run(way, folder, step);
        const found = await read(folder, 'a.txt').catch(() => null);
        assert.ok(allowed.includes(found), `${way}, killed before step ${step}: ${found?.length}`);
        const others = (await fs.readdir(folder)).filter(name => !/^a\.txt$|\.partial$|\.tmp$/.test(name));
        for (const other of others) assert.equal(await read(folder, other), text, other);
        if (isDone) assert.equal(found ?? '', allowed.at(-1));
        if (way !== 'private') continue;
        sweepDrafts(folder);
        assert.deepEqual(await fs.readdir(folder), ['a.txt']);
      }
      assert.ok(step > 5, `${way} has steps to be killed at`);
    }),
  );
});

test('only a regular file is read, and not beyond its bound', async () => {
  const path = await newFolder('read');
  const file = join(path, 'file');
  await fs.writeFile(file, '12345');
  await fs.symlink(file, join(path, 'link'));
  await new Promise(resolve => execFile('mkfifo', [join(path, 'pipe')], resolve));
  const found = await readRegular(file, 5);
  assert.equal(found.state === 'found' && found.bytes.toString(), '12345');
  assert.deepEqual(await readRegular(file, 4), { state: 'refused', code: 'too_large' });
  assert.deepEqual(await readRegular(join(path, 'none'), 4), { state: 'missing' });
  for (const name of ['link', 'pipe', '.']) {
    assert.deepEqual(await readRegular(join(path, name), 4), { state: 'refused', code: 'not_regular' }, name);
  }
  assert.equal((await openRegular(path)).state, 'refused');

  await fs.writeFile(join(path, 'same'), '12345');
  await fs.writeFile(join(path, 'other'), '12346');
  assert.equal(await sameContent(file, join(path, 'same')), true);
  assert.equal(await sameContent(file, join(path, 'other')), false);
  assert.equal(await sameContent(file, join(path, 'link')), false);
});

test('an archive of the person is a file, unless the application lies in one itself', () => {
  for (const [folder, noAsar] of [
    ['/opt/app/dist', true],
    ['C:\\App\\resources\\app.asar\\dist', false],
  ] as const) {
    const platform: { noAsar?: boolean } = {};
    takeArchivesForFiles(folder, platform);
    assert.equal(platform.noAsar, noAsar, folder);
  }
});

test('a path is shown as its owner reads it', () => {
  const shown = { '/home/jo': '~', '/home/jo/a/../b': '~/b', '/home/jo2/x': '/home/jo2/x', '/': '/' };
  for (const [given, expected] of Object.entries(shown)) assert.equal(displayPath(given, '/home/jo'), expected);
});

test('numbered names keep their ending and fit the disk', () => {
  const first = (name: string, options = {}) => [...numberedNames(name, { last: 2, ...options })];
  assert.deepEqual(first('a.txt'), ['a.txt', 'a (2).txt']);
  assert.deepEqual(first('.notes'), ['.notes', '.notes (2)']);
  assert.deepEqual(first('notes.old folder'), ['notes.old folder', 'notes (2).old folder']);
  const long = first(`${'字'.repeat(100)}.html`);
  assert.deepEqual(
    long.map(name => [Buffer.byteLength(name), name.slice(-6)]),
    [
      [254, '字.html'],
      [255, ').html'],
    ],
  );
  assert.deepEqual(first('👍👍👍.md', { maxUnits: 9 }), ['👍👍👍.md', '👍 (2).md']);
  assert.equal([...numberedNames('a')].length, 999);
});
