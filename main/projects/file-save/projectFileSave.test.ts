import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { silentLog } from '../../../shared/log.ts';
import { identityOf, isChosenFolder } from '../../shared/files/folderIdentity.ts';
import { atEachLook } from '../../shared/files/testing/atEachLook.ts';
import type { SelfWrite } from '../folder-import/folderWatch.ts';
import { createLocalFolderProjects, type WriteBack } from '../folder-import/localFolderProjects.ts';
import { createProjectFileSaveHandler } from './projectFileSave.ts';
import type { RunnerProjectFiles } from './runnerFileSave.ts';

const hex = (prefix: string, of: string) => `${prefix}_${sha256(of).slice(0, 32)}`;
const sha256 = (content: string) => createHash('sha256').update(content).digest('hex');
const projectId = hex('workspace_project', 'p');
const checkpointId = hex('workspace_checkpoint', 'c');

/** `[what Core last knew, what it is now]`: null where there is or was no file. */
type Change = readonly [before: string | null, after: string | null, more?: object];

function project(t: TestContext, files: Record<string, string>) {
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'save-')));
  t.after(() => fs.rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'garden');
  fs.mkdirSync(folder);
  for (const [path, content] of Object.entries(files)) {
    fs.mkdirSync(join(folder, path, '..'), { recursive: true });
    fs.writeFileSync(join(folder, path), content);
  }
  const identity = identityOf(folder);
  const noted: SelfWrite[] = [];
  const held = {
    writeBack: null as
      | (WriteBack & { importedSince?: boolean; kept?: readonly string[]; unheld?: readonly string[] })
      | null,
    runner: null as RunnerProjectFiles | null,
    failed: 0,
    importedSince: null as Record<string, string> | null,
  };
  const values = new Map<string, unknown>();
  const none = () => Promise.reject(new Error('Nothing is imported here.'));
  function start() {
    const ledger = createLocalFolderProjects({
      store: { get: key => values.get(key), set: (key, value) => void values.set(key, value) },
      ownerKey: () => 'mia',
      deviceId: () => '',
      deviceNodeId: () => '',
      rootKey: () => new Uint8Array(32),
      pickFolder: none,
      importRequest: none,
      home: root,
      emit() {},
      watcher: null,
      log: silentLog,
    });
    const handler = createProjectFileSaveHandler({
      rootFor: () => folder,
      isRootThere: () => isChosenFolder(folder, identity, () => {}),
      runnerFilesFor: () => held.runner,
      ledger: {
        ...ledger,
        noteFailedSave(...told) {
          held.failed++;
          ledger.noteFailedSave(...told);
        },
        noteSelfWrites: (_projectId, writes) => void noted.push(...writes),
        recordWriteBack(...told) {
          held.writeBack = told[1];
          ledger.recordWriteBack(...told);
        },
      },
      log: silentLog,
    });
    return { ledger, handler };
  }
  let running = start();

  async function save(changes: Record<string, Change>, atCheckpoint: (time: number) => void = () => {}) {
    const contents = new Map<string, string>();
    const entries = Object.entries(changes).map(([relativePath, [before, after, more]]) => {
      const previousDigest = before === null ? null : sha256(before);
      if (after === null) return { relativePath, action: 'delete', previousDigest, ...more };
      const fileVersionId = hex('workspace_file_version', relativePath + after);
      contents.set(fileVersionId, after);
      const fileId = hex('workspace_file', relativePath);
      return { relativePath, fileId, fileVersionId, contentDigest: sha256(after), previousDigest, ...more };
    });
    const lease = { taskId: 't', leaseId: 'l', leaseToken: 's', generation: 1, fence: 1 };
    let times = 0;
    const { counts } = await running.handler.execute(
      { task: { projectId, checkpointId }, lease, args: {} },
      {
        checkpoint: () => atCheckpoint(++times),
        async coreGet(path) {
          if (path.endsWith('/hydrate')) {
            const since = Object.entries(held.importedSince ?? {}).map(([relativePath, text]) => ({
              relativePath,
              contentDigest: sha256(text),
            }));
            const later = held.importedSince
              ? [{ checkpointId: hex('workspace_checkpoint', 'i'), entries: since }]
              : [];
            return { hydrate: { checkpoints: [{ checkpointId, entries }, ...later] } };
          }
          const fileVersionId = new URL(path, 'https://core').searchParams.get('fileVersionId')!;
          const text = contents.get(fileVersionId)!;
          const data = Buffer.from(text).toString('base64');
          return { content: { encoding: 'base64', data, fileVersionId, contentDigest: sha256(text) } };
        },
      },
    );
    return Object.fromEntries(Object.entries(counts as object).filter(([, count]) => count > 0));
  }
  const read = (path: string) => fs.readFileSync(join(folder, path), 'utf8');
  const all = () => fs.readdirSync(folder, { recursive: true }).map(String).sort();
  return {
    root,
    folder,
    noted,
    held,
    save,
    read,
    all,
    ledger: () => running.ledger,
    restart() {
      running = start();
    },
  };
}

test('a state of the project lands in its folder, and no edit of the person is lost', async t => {
  const long = `${'花'.repeat(80)}.md`;
  const of = project(t, {
    'a.md': 'a1',
    'mine.md': 'my edit',
    'gone.md': 'g1',
    'kept.md': 'changed',
    'same.md': 's2',
    'cafe\u0301.md': 'c1',
    'run.sh': '#!1',
  });
  fs.chmodSync(join(of.folder, 'run.sh'), 0o755);
  const changes: Record<string, Change> = {
    'a.md': ['a1', 'a2'],
    'mine.md': ['m1', 'm2'],
    'gone.md': ['g1', null],
    'kept.md': ['k1', null],
    'same.md': ['s1', 's2'],
    'new/deep/n.md': [null, 'n'],
    [long]: [null, 'long'],
    'away.md': ['x', null],
    'caf\u00e9.md': ['c1', 'c2'],
    'run.sh': ['#!1', '#!2'],
  };
  assert.deepEqual(await of.save(changes), {
    created: 2,
    updated: 3,
    unchanged: 1,
    deleted: 1,
    absent: 1,
    conflict: 2,
  });
  assert.deepEqual(of.all(), [
    ...['a.md', 'cafe\u0301.md', 'kept.md', 'mine.md', 'new', 'new/deep', 'new/deep/n.md', 'run.sh', 'same.md', long],
  ]);
  assert.deepEqual(['a.md', 'mine.md', 'cafe\u0301.md'].map(of.read), ['a2', 'my edit', 'c2']);
  assert.equal(fs.statSync(join(of.folder, 'run.sh')).mode & 0o777, 0o755);
  assert.deepEqual(
    of.noted.filter(one => one.digest === 'folder').map(one => one.absolutePath),
    [join(of.folder, 'new'), join(of.folder, 'new/deep')],
  );
  // The next one knows what this one wrote.
  assert.equal(of.held.writeBack?.digests['a.md'], sha256('a2'));
  assert.equal(of.held.writeBack?.digests['mine.md'], sha256('m1'));
});

test('what the person has deleted comes back only with something new in it', async t => {
  const of = project(t, {});
  await of.save({ 'a.md': [null, 'a1'], 'b.md': [null, 'b1'], 'c.md': [null, 'c1'] });
  for (const name of of.all()) fs.rmSync(join(of.folder, name));
  for (const _ of ['first', 'again']) {
    assert.deepEqual(await of.save({ 'a.md': ['a1', 'a1'], 'c.md': ['c1', null] }), { conflict: 1, absent: 1 });
  }
  assert.deepEqual(await of.save({ 'a.md': ['a1', 'a2'], 'c.md': [null, 'c1'] }), { created: 2 });
});

test('a state that an import has overtaken brings nothing back, and what Core has not heard of yet is no edit', async t => {
  const of = project(t, { 'a.md': 'a1', 'edited.md': 'e2' });
  await of.save({ 'a.md': ['a1', 'a2'] });
  assert.deepEqual(await of.save({ 'a.md': ['a1', 'a3'] }), { updated: 1 });
  of.held.importedSince = { 'a.md': 'a3', 'edited.md': 'e2', 'new.md': 'n', 'rewritten.md': 'r2' };
  const state: Record<string, Change> = {
    'deleted.md': ['d1', 'd1'],
    'rewritten.md': ['r0', 'r1'],
    'edited.md': ['e1', 'e1'],
    'new.md': [null, 'n'],
  };
  assert.deepEqual(await of.save(state), { created: 1, conflict: 3 });
  assert.deepEqual(of.all(), ['a.md', 'edited.md', 'new.md']);

  // Its receipt never arrived, and a later state was saved since.
  const later = { checkpointId: hex('workspace_checkpoint', 'i'), digests: { 'a.md': sha256('a3') } };
  of.ledger().recordWriteBack(projectId, { ...later, written: [] });
  assert.deepEqual(await of.save({ 'a.md': ['a1', 'a2'] }), { conflict: 1 });
  assert.deepEqual(await of.save({ 'a.md': ['a3', null] }), { conflict: 1 });
  assert.equal(of.read('a.md'), 'a3');
});

test('a project that went back before its last changes were saved takes the folder along', async t => {
  const of = project(t, { 'a.md': 'a1' });
  await of.save({ 'a.md': ['a1', 'a2'] });
  of.held.importedSince = { 'a.md': 'a1' };
  assert.deepEqual(await of.save({ 'a.md': ['a2', 'a3'], 'new.md': [null, 'n'] }), { conflict: 2 });
  assert.deepEqual(await of.save({ 'a.md': ['a3', 'a4'] }), { conflict: 1 });
  of.held.importedSince = null;
  assert.deepEqual(await of.save({ 'a.md': ['a4', 'a1'] }), { updated: 1 });
  assert.deepEqual([of.all(), of.read('a.md')], [['a.md'], 'a1']);
});

test('what the person does while it saves stays', async t => {
  const of = project(t, { 'a.md': 'a1', 'b.md': 'b1', 'c.md': 'c1' });
  // Left by a process that was killed.
  const left = join(of.folder, '.a.md.vesk-save-0123456789ab.tmp');
  fs.writeFileSync(left, 'half');
  fs.utimesSync(left, 0, 0);
  const edit = (time: number) => {
    if (time !== 2) return;
    fs.writeFileSync(join(of.folder, 'a.md'), 'edited now');
    fs.writeFileSync(join(of.folder, 'b.md'), 'this, too');
    fs.writeFileSync(join(of.folder, 'new.md'), 'mine');
  };
  const changes: Record<string, Change> = {
    'a.md': ['a1', 'a2'],
    'b.md': ['b1', null],
    'c.md': ['c1', 'c2'],
    'new.md': [null, 'n'],
  };
  assert.deepEqual(await of.save(changes, edit), { updated: 1, conflict: 3 });
  assert.deepEqual(['a.md', 'b.md', 'c.md', 'new.md'].map(of.read), ['edited now', 'this, too', 'c2', 'mine']);
  assert.equal(of.all().length, 4, 'nothing half-written is left');

  const stop = (time: number) => {
    if (time === 2) throw Object.assign(new Error('x'), { code: 'desktop_task_context_changed' });
  };
  await assert.rejects(of.save({ 'c.md': ['c2', 'c3'], 'd.md': [null, 'd'] }, stop), { code: /context_changed/ });
  assert.deepEqual([of.read('c.md'), of.all().length], ['c2', 4]);
});

test('what the person saves right before their file is replaced or deleted stays', async t => {
  let edit = () => {};
  await atEachLook(
    t,
    () => edit(),
    async () => {
      const of = project(t, { 'a.md': 'a1', 'b.md': 'b1' });
      let isEdited = false;
      edit = () => {
        isEdited = true;
        for (const name of ['a.md', 'b.md']) {
          fs.writeFileSync(join(of.root, name), 'mine');
          fs.renameSync(join(of.root, name), join(of.folder, name));
        }
      };
      await of.save({ 'a.md': ['a1', 'a2'], 'b.md': ['b1', null] });
      const found = of.all().map(name => [name, of.read(name)]);
      assert.deepEqual(
        found,
        isEdited
          ? [
              ['a.md', 'mine'],
              ['b.md', 'mine'],
            ]
          : [['a.md', 'a2']],
      );
    },
  );
});

test('a name that Windows can’t hold keeps its file in the project, and holds up no other', async t => {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  t.after(() => Object.defineProperty(process, 'platform', platform));
  const names = ['What is it?.md', 'CON.md', 'notes.', 'aux/a.md', 'a.md', 'Console.md'];
  const changes = Object.fromEntries(names.map((name): [string, Change] => [name, [null, name]]));
  for (const [value, saved, all] of [
    ['linux', { created: 6 }, [...names, 'aux']],
    ['win32', { created: 2, conflict: 4 }, names.slice(-2)],
  ] as const) {
    Object.defineProperty(process, 'platform', { value });
    const of = project(t, {});
    assert.deepEqual([await of.save(changes), of.all()], [saved, all.toSorted()], value);
    const { unheld, kept } = of.held.writeBack!;
    assert.deepEqual([unheld, kept], [value === 'win32' ? names.slice(0, 4) : [], []]);
  }
});

test('what landed before a save was cut off is no edit of the person', async t => {
  for (const isKilled of [false, true]) {
    const of = project(t, { 'a.md': 'a1', 'b.md': 'b1', 'old.md': 'o1' });
    await of.save({ 'a.md': ['a1', 'a1'], 'b.md': ['b1', 'b1'], 'old.md': ['o1', 'o1'] });
    const { rename } = fs.promises;
    const [reached, over] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    const open = t.mock.method(fs.promises, 'rename', (from: string, to: string) => {
      if (!to.endsWith('b.md')) return rename(from, to);
      if (!isKilled) return Promise.reject(Object.assign(new Error(), { code: 'EBUSY', syscall: 'rename' }));
      reached.resolve();
      return over.promise;
    });
    const first: Record<string, Change> = { 'old.md': ['o1', null], 'a.md': ['a1', 'a2'], 'b.md': ['b1', 'b2'] };
    const saving = of.save({ ...first, 'c.md': [null, 'c2'] });
    if (isKilled) await reached.promise;
    else await assert.rejects(saving, { code: 'desktop_project_write_failed' });
    assert.deepEqual([of.all().includes('old.md'), of.read('a.md'), of.read('b.md')], [false, 'a2', 'b1']);
    open.mock.restore();
    of.restart();
    // Core has heard of none of it.
    const next: Record<string, Change> = { 'old.md': ['o1', 'o1'], 'a.md': ['a1', 'a3'], 'b.md': ['b1', 'b3'] };
    assert.deepEqual(await of.save({ ...next, 'c.md': [null, 'c2'] }), { created: 2, updated: 2 });
    if (isKilled) over.reject(new Error('killed'));
    await saving.catch(() => {});
  }
});

test('nothing is written outside the folder, nor anything false', async t => {
  const of = project(t, { 'a.md': 'a1' });
  fs.symlinkSync(of.root, join(of.folder, 'out'));
  fs.symlinkSync(join(of.root, 'x'), join(of.folder, 'link.md'));
  const refused: [Record<string, Change>, string][] = [
    [{ '../x': [null, 'x'] }, 'desktop_project_path_rejected'],
    [{ '/etc/x': [null, 'x'] }, 'desktop_project_path_rejected'],
    [{ '.git/hooks/x': [null, 'x'] }, 'desktop_project_path_rejected'],
    [{ '.env': [null, 'x'] }, 'desktop_project_path_rejected'],
    [{ '.a.vesk-save-0123456789ab.tmp': [null, 'x'] }, 'desktop_project_path_rejected'],
    [{ 'out/x': [null, 'x'] }, 'desktop_project_path_rejected'],
    [{ 'link.md': [null, 'x'] }, 'desktop_project_path_rejected'],
    [{ 'b.md': [null, 'x', { byteLength: 2 }] }, 'desktop_project_write_failed'],
    [{ 'b.md': [null, 'x', { byteLength: -1 }] }, 'desktop_project_write_failed'],
    [{ 'b.md': [null, 'x', { contentDigest: sha256('y') }] }, 'desktop_project_write_failed'],
    [{ 'b.md': [null, 'x', { action: 'move' }] }, 'desktop_project_write_failed'],
  ];
  for (const [change, code] of refused) {
    await assert.rejects(of.save({ 'a.md': ['a1', 'a2'], ...change }), { code }, JSON.stringify(change));
  }
  // More than is ever held at once, though no entry tells its size.
  const large = 'x'.repeat(17 * 1024 * 1024);
  const four = Object.fromEntries(['1', '2', '3', '4'].map((name): [string, Change] => [name, [null, large]]));
  await assert.rejects(of.save(four), { code: 'desktop_project_write_failed' });
  assert.deepEqual([of.read('a.md'), fs.readdirSync(of.root), fs.readdirSync(of.folder).length], ['a1', ['garden'], 3]);
  assert.equal(of.held.failed, refused.length + 1, 'the person can see that the folder is behind');
  fs.renameSync(of.folder, join(of.root, 'moved'));
  await assert.rejects(of.save({}), { code: 'desktop_project_root_unbound' });
  fs.symlinkSync(join(of.root, 'moved'), of.folder);
  await assert.rejects(of.save({}), { message: 'The project folder moved since it was imported.' });
});

test('what stands in the place of a drive that is gone takes no change, and costs no file', async t => {
  // At first, once the content is there, and right before the first file changes.
  for (const unpluggedAt of [0, 1, 2]) {
    const of = project(t, { 'a.md': 'a1', 'old.md': 'o1' });
    const changes: Record<string, Change> = { 'a.md': ['a1', 'a2'], 'old.md': ['o1', null], 'new/n.md': [null, 'n'] };
    const drive = join(of.root, 'drive');
    const unplug = (time: number) => {
      if (time !== unpluggedAt) return;
      fs.renameSync(of.folder, drive);
      fs.mkdirSync(of.folder);
    };
    unplug(0);
    await assert.rejects(of.save(changes, unplug), { code: 'desktop_project_root_unbound' }, `${unpluggedAt}`);
    assert.deepEqual([of.all(), of.held.writeBack, of.held.failed], [[], null, 1]);
    fs.rmdirSync(of.folder);
    fs.renameSync(drive, of.folder);
    assert.deepEqual(['a.md', 'old.md'].map(of.read), ['a1', 'o1']);
    assert.deepEqual(await of.save(changes), { created: 1, updated: 1, deleted: 1 });
  }
});

test('a file that got other letters in its name is not deleted by its old one', async t => {
  const of = project(t, { 'README.md': 'r1', 'NOTES.md': 'n1' });
  // As many disks do, this one finds the file by either name.
  fs.linkSync(join(of.folder, 'README.md'), join(of.folder, 'Readme.md'));
  fs.linkSync(join(of.folder, 'NOTES.md'), join(of.folder, 'Notes.md'));
  const changes: Record<string, Change> = {
    'README.md': ['r1', null],
    'Readme.md': [null, 'r1'],
    'Notes.md': [null, 'n2'],
    'NOTES.md': ['n1', null],
  };
  assert.deepEqual(await of.save(changes), { updated: 1, unchanged: 1, absent: 2 });
  assert.deepEqual(['README.md', 'Readme.md', 'Notes.md'].map(of.read), ['r1', 'r1', 'n2']);
});

test('a folder that the Local Runner has is written by the Runner alone', async t => {
  const of = project(t, { 'a.md': 'on the disk' });
  const files = new Map([
    ['a.md', 'a1'],
    ['busy.md', 'b1'],
    ['old.md', 'o1'],
  ]);
  let refusal: string | null = null;
  let deletes = false;
  const failure = (code: string) => ({ ok: false as const, code });
  of.held.runner = {
    rootEvidence: 'root:1',
    unavailable: () => null,
    async read(path) {
      const text = files.get(path);
      return text === undefined
        ? failure('file_not_found')
        : { ok: true, value: { revision: sha256(text), size: text.length } };
    },
    async write(path, base64, expectedRevision) {
      if (refusal && path === 'a.md') return failure(refusal);
      const now = files.get(path);
      if (path === 'busy.md' || (now === undefined ? null : sha256(now)) !== expectedRevision) {
        return failure('revision_conflict');
      }
      files.set(path, Buffer.from(base64, 'base64').toString());
      return { ok: true, value: { revision: sha256(files.get(path)!) } };
    },
    canDelete: () => deletes,
    async remove(path, previousRevision) {
      files.delete(path);
      return { ok: true, value: { previousRevision } };
    },
  } as RunnerProjectFiles;
  const changes: Record<string, Change> = {
    'a.md': ['a1', 'a2'],
    'busy.md': ['b1', 'b2'],
    'new.md': [null, 'n'],
    'old.md': ['o1', null],
  };
  assert.deepEqual(await of.save(changes), { created: 1, updated: 1, conflict: 2 });
  deletes = true;
  files.set('Old.md', 'o1');
  assert.deepEqual(await of.save({ 'old.md': ['o1', null], 'Old.md': [null, 'o1'] }), { unchanged: 1, absent: 1 });
  files.delete('Old.md');
  assert.deepEqual(await of.save({ 'old.md': ['o1', null] }), { deleted: 1 });
  assert.deepEqual(
    [...files],
    [
      ['a.md', 'a2'],
      ['busy.md', 'b1'],
      ['new.md', 'n'],
    ],
  );
  assert.equal(of.read('a.md'), 'on the disk');
  for (const [code, told] of [
    ['fs_binding_busy', 'desktop_project_runner_files_busy'],
    ['policy_denied', 'desktop_project_runner_files_policy_denied'],
    ['path_denied', 'desktop_project_path_rejected'],
    ['Other', 'desktop_project_write_failed'],
  ] as const) {
    refusal = code;
    await assert.rejects(of.save({ 'new.md': ['n', 'n2'], 'a.md': ['a2', 'a3'] }), { code: told });
    assert.equal(of.ledger().lastSaved(projectId).get('new.md'), sha256('n2'));
  }
  refusal = null;
  files.clear();
  of.held.runner = { ...of.held.runner, rootEvidence: 'root:2' };
  const whole: Record<string, Change> = { 'new.md': ['n2', 'n2'], 'a.md': ['a2', 'a2'] };
  assert.deepEqual(await of.save(whole), { created: 2 }, 'Of another folder nobody has deleted anything.');
});
