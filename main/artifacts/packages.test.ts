import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { artifactGatewayRoutes } from '../../core-contracts/artifacts/routes.ts';
import type { SavedResult } from '../../window-contract/requests/artifactNative.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { markOf } from '../shared/files/fileMark.ts';
import { createArtifactPackages } from './artifactPackages.ts';
import { artifactsOnCore } from './testing/artifactsOnCore.ts';
import { buildZip, dosDateTime } from './zipWriter.ts';

const root = await fs.realpath(await fs.mkdtemp(join(tmpdir(), 'packages-')));
after(() => fs.rm(root, { recursive: true, force: true }));
const file = (content: string | Buffer) => ({
  bytes: Buffer.from(content as string),
  contentDigest: createHash('sha256').update(content).digest('hex'),
  leaseId: 'lease',
});

test('an archive that others read, with every field where it belongs', async () => {
  const at = new Date(2024, 1, 29, 13, 45, 31);
  const noise = randomBytes(100);
  const entries = [
    { name: 'docs/é.txt', bytes: Buffer.alloc(1_048_576, 'a') },
    { name: 'empty', bytes: Buffer.alloc(0) },
    { name: 'noise.bin', bytes: noise },
  ];
  const zip = await buildZip(entries, at);
  const path = join(root, 'a.zip');
  await fs.writeFile(path, zip);
  const hasUnzip = await fs.access('/usr/bin/unzip').then(
    () => true,
    () => false,
  );
  if (hasUnzip) assert.match(execFileSync('unzip', ['-t', path]).toString(), /No errors detected/);
  const end = zip.subarray(-22);
  const names = entries.reduce((sum, { name }) => sum + Buffer.byteLength(name), 0);
  const [count, size, offset] = [end.readUInt16LE(10), end.readUInt32LE(12), end.readUInt32LE(16)];
  assert.deepEqual([count, size, offset + size + 22], [3, 3 * 46 + names, zip.length]);
  const central = zip.subarray(offset);
  const { time, date } = dosDateTime(at);
  assert.deepEqual([time, date], [13 * 2048 + 45 * 32 + 15, 44 * 512 + 2 * 32 + 29]);
  assert.deepEqual(
    [4, 6, 8, 10, 12, 14].map(at => central.readUInt16LE(at)),
    [0x031e, 20, 0x0800, 8, time, date],
  );
  assert.deepEqual(
    [24, 38, 42].map(at => central.readUInt32LE(at)),
    [1_048_576, 0x81a40000, 0],
  );
  assert.deepEqual([(await buildZip([])).length, dosDateTime(new Date(1979, 0, 1)).date], [22, 33]);
  for (const names of [['a', 'a'], ['../a'], ['/a'], ['']]) {
    await assert.rejects(
      buildZip(names.map(name => ({ name, bytes: noise }))),
      { message: 'Invalid ZIP entry name.' },
      JSON.stringify(names),
    );
  }
});

function desk(answers: { zip?: string | null; folder?: string | null }, maxBytes?: number) {
  const asked: string[] = [];
  const packages = createArtifactPackages({
    async ask(name) {
      asked.push(name);
      return answers.zip ? { path: answers.zip, folder: null, replaces: await markOf(answers.zip) } : null;
    },
    async pickFolder() {
      asked.push('folder');
      return answers.folder ?? null;
    },
    downloadsDir: root,
    ...(maxBytes && { maxBytes }),
  });
  let made = 0;
  const add = (format: 'zip' | 'folder', total: number, title = 'Report') =>
    packages.add({ packageId: `p${++made}`, format, total, title });
  const write = async (of: ReturnType<typeof add>, path: string, content: string) => {
    await packages.packageDestination(of, path);
    return packages.writePackageFile(of, path, file(content));
  };
  return { asked, packages, add, write };
}

test('a ZIP comes whole or not at all, and replaces only what the person chose', async () => {
  const other = join(root, 'Report.zip');
  await fs.writeFile(other, 'somebody else’s');
  const answers = { zip: join(root, 'Report') };
  const { add, write, asked, packages } = desk(answers, 1_000);
  const first = add('zip', 2);
  assert.equal(await write(first, 'a.txt', 'a'), null);
  assert.equal(await write(first, 'a.txt', 'a'), null, 'the same file again');
  assert.deepEqual(
    (await fs.readdir(root)).filter(name => name.startsWith('Report')),
    ['Report.zip'],
  );
  assert.equal((await write(first, 'b/ü.txt', 'b'))?.path, join(root, 'Report (2).zip'));
  assert.deepEqual([await fs.readFile(other, 'utf8'), asked], ['somebody else’s', ['Report.zip']]);

  answers.zip = other;
  assert.equal((await write(add('zip', 1), 'a.txt', 'a'))?.path, other);
  assert.notEqual(await fs.readFile(other, 'utf8'), 'somebody else’s');

  const large = add('zip', 2);
  await write(large, 'a', 'x'.repeat(600));
  await assert.rejects(write(large, 'b', 'x'.repeat(600)), { code: 'native_artifact_package_too_large' });
  await assert.rejects(write(large, 'c', 'x'), { code: 'native_artifact_package_too_large' });
  answers.zip = '';
  const closed = add('zip', 2);
  for (const name of ['a', 'b'])
    await assert.rejects(write(closed, name, 'x'), { code: 'native_artifact_save_cancelled' }, name);
  assert.equal(asked.length, 4, 'the person is not asked again');
  packages.forget(closed.packageId, new NativeArtifactError('x', 'x'));
  assert.equal(packages.get(closed.packageId), null);
});

test('a folder of its own takes every file, and goes along when the person renames it', async () => {
  const parent = join(root, 'parent');
  await fs.mkdir(join(parent, 'Report'), { recursive: true });
  const { add, write, asked, packages } = desk({ folder: parent });
  const of = add('folder', 5);
  const all = Promise.all([write(of, 'a.txt', 'a'), write(of, 'docs/b.txt', 'b')]);
  assert.deepEqual([(await all).filter(Boolean).length, asked], [1, ['folder']]);
  await fs.rename(join(parent, 'Report (2)'), join(parent, 'Mine'));
  await write(of, 'docs/c.txt', 'c');
  // Two names that are one once their letters are composed: neither file is lost.
  await write(of, 'e\u0301.txt', 'one');
  await fs.symlink(root, join(parent, 'Mine', 'out'));
  await assert.rejects(write(of, 'out/x.txt', 'x'), { code: 'native_artifact_write_failed' });
  await fs.rm(join(parent, 'Mine', 'out'));
  for (const path of ['../x', '/x', 'a/../../x', '.git/x']) {
    await assert.rejects(write(of, path, 'x'), { code: 'native_artifact_request_invalid' }, path);
  }
  assert.deepEqual(await write(of, '\u00e9.txt', 'two'), { path: join(parent, 'Mine'), digest: null });
  assert.deepEqual((await fs.readdir(join(parent, 'Mine'), { recursive: true })).sort(), [
    ...['a.txt', 'docs', 'docs/b.txt', 'docs/c.txt', '\u00e9 (2).txt', '\u00e9.txt'],
  ]);

  packages.forget(of.packageId, new NativeArtifactError('x', 'x'));

  for (let n = 3; n <= 50; n++) await fs.mkdir(join(parent, `Report (${n})`));
  await fs.mkdir(join(parent, 'Report (2)'));
  const message = 'The download folder could not be created.';
  await assert.rejects(write(add('folder', 1), 'a', 'a'), { code: 'native_artifact_write_failed', message });
});

test('all files of a version arrive by one press, also when one of them fails', async t => {
  const { make, person, ask, confirm, poll, work, updates, folders, core, actions, restart } = await artifactsOnCore(t);
  const version = make([
    { filePath: 'index.html', mimeType: 'text/html', content: '<h1>' },
    { filePath: 'img/a.svg', mimeType: 'image/svg+xml', content: '<svg>' },
  ]);
  /** After the first file, also behind a hidden window. */
  const asksForMore: boolean[] = [];
  const all = async (format: string, afterFirst = () => {}) => {
    const { plan } = await ask('artifactNative:preparePackage', { ...version, format, title: 'My: page' });
    await confirm(plan);
    await poll();
    await core.deviceTasks.settled(core.deviceTasks.all().at(-2)!.task.taskId);
    asksForMore.push(actions.hasPendingCommands());
    afterFirst();
    await work();
    assert.ok(!actions.hasPendingCommands());
    return updates.findLast(one => one.commandId === plan.commandId)!;
  };
  const { phase, files, saved } = await all('folder');
  assert.equal(person.waitedFor, 2, 'after the confirmation and the first file');
  assert.deepEqual([phase, files, saved?.displayPath], ['succeeded', { done: 2, total: 2 }, '~/Downloads/My page']);
  assert.equal(await fs.readFile(join(folders.downloads, 'My page', 'img', 'a.svg'), 'utf8'), '<svg>');
  person.savesAs = join(folders.downloads, 'page.zip');
  assert.equal((await all('zip')).saved?.kind, 'zip');

  core.steer(artifactGatewayRoutes.grantedContent, { body: 'false', times: 1 });
  const half = await all('folder');
  assert.deepEqual([half.phase, half.files, half.saved?.fileName], ['failed', { done: 1, total: 2 }, 'My page (2)']);
  core.steer(artifactGatewayRoutes.grantedContent, { body: 'false', times: 1 });
  person.savesAs = join(folders.downloads, 'half.zip');
  const lost = await all('zip');
  assert.deepEqual([lost.phase, lost.files.done], ['failed', 0]);
  person.savesAs = join(folders.downloads, 'late.zip');
  const late = await all('zip', () => core.steer(artifactGatewayRoutes.grantedContent, { status: 404, times: 1 }));
  assert.deepEqual([late.phase, late.files.done], ['failed', 0]);
  assert.deepEqual(asksForMore, [true, true, true, false, true]);
  assert.deepEqual((await fs.readdir(folders.downloads)).sort(), ['My page', 'My page (2)', 'page.zip']);

  restart();
  const { value } = await ask('artifactNative:savedResults');
  const isPart = (path: string) => value.find((one: SavedResult) => one.fileName === path).isPart;
  assert.deepEqual([isPart('My page'), isPart('My page (2)')], [undefined, true]);
});

test('a package that has ended stays as it ended, whatever else comes of it', async t => {
  const { make, person, ask, confirm, work, updates, core } = await artifactsOnCore(t);
  const version = make(['a', 'b', 'c'].map(name => ({ filePath: name, mimeType: 'text/plain', content: name })));
  const all = async () => {
    const { plan } = await ask('artifactNative:preparePackage', { ...version, format: 'folder', title: 'Page' });
    await confirm(plan);
    await work();
    return () => updates.filter(one => one.commandId === plan.commandId).map(one => `${one.phase} ${one.failureCode}`);
  };
  const saved = await all();
  assert.equal(saved().at(-1), 'succeeded undefined');
  // Core never heard that the last file had arrived.
  const { taskId } = core.deviceTasks.all().at(-1)!.task;
  core.deviceTasks.giveAgain(taskId);
  await work();
  assert.deepEqual(
    [core.deviceTasks.get(taskId)?.task.lifecycle, saved().at(-1)],
    ['completed', 'succeeded undefined'],
  );

  person.picks = null;
  const closed = await all();
  const ends = closed().slice(closed().findIndex(told => told.startsWith('failed')));
  assert.deepEqual([...new Set(ends)], ['failed native_artifact_save_cancelled']);
});
