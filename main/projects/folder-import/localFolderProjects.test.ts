import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { PROJECT_WORKSPACE_LOCAL_IMPORT_V1_LIMITS as LIMITS } from '../../../core-contracts/projects/pathPolicy.ts';
import { silentLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { until } from '../../../shared/testing/until.ts';
import type { LocalFolderImportProgress } from '../../../window-contract/requests/projects.ts';
import { PersistentFileHashCache } from '../../shared/files/fileHashCache.ts';
import { listAsCloudDrive } from '../../shared/files/testing/cloudDrive.ts';
import { LocalFolderImportError } from '../../shared/stores/localFolderImportError.ts';
import { buildLocalFolderSnapshot, scanLocalFolder } from './folderSnapshot.ts';
import { defaultLocalFolderWatch, LOCAL_CHANGE_DEBOUNCE_MS, LOCAL_WRITE_BACK_ECHO_MS } from './folderWatch.ts';
import { createLocalFolderProjects } from './localFolderProjects.ts';
import type { LocalFolderImportRequest } from './localImportRequest.ts';

const id = (prefix: string, digit = '1') => `${prefix}_${digit.repeat(32)}`;
const sha256 = (text: string | Buffer) => createHash('sha256').update(text).digest('hex');
const NODE = id('device_node');

function folderWith(t: TestContext, files: Record<string, string | Buffer>) {
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'import-')));
  t.after(() => fs.rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'garden');
  for (const [path, content] of Object.entries(files)) {
    fs.mkdirSync(join(folder, path, '..'), { recursive: true });
    fs.writeFileSync(join(folder, path), content);
  }
  return folder;
}

const snapshotOf = async (folder: string, hashCache: ReadonlyMap<string, string> = new Map()) =>
  buildLocalFolderSnapshot(folder, await scanLocalFolder(folder), { hashCache });

test('what of a folder travels, and how', async t => {
  const folder = folderWith(t, {
    'readme.md': '\ufeffHello',
    'notes/latin.txt': Buffer.from([0xe9]),
    'notes/large.txt': 'x'.repeat(524_289),
    'pic.png': Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    'fake.png': 'no picture',
    'film.mp4': 'film',
    'cafe\u0301.txt': 'nfd',
    '.env': 'KEY=1',
    '.gitignore': '\ufeffbuild/\ncafe\u0301s/\n',
    'build/out.js': 'out',
    'caf\u00e9s/a.txt': 'a',
    'node_modules/x/index.js': 'x',
    'readme.md.partial': 'half',
  });
  fs.symlinkSync('/etc/hosts', join(folder, 'hosts'));
  const { files, manifest, usedHashes } = await snapshotOf(folder);
  assert.deepEqual(
    files.map(({ path, encoding, content }) => [path, encoding, content]),
    [
      ['.gitignore', 'omitted', undefined],
      ['caf\u00e9.txt', 'utf8', 'nfd'],
      ['fake.png', 'omitted', undefined],
      ['film.mp4', 'omitted', undefined],
      ['notes/large.txt', 'omitted', undefined],
      ['notes/latin.txt', 'omitted', undefined],
      ['pic.png', 'base64', 'iVBORw0KGgo='],
      ['readme.md', 'utf8', '\ufeffHello'],
    ],
  );
  assert.equal(files.at(-1)!.contentHash, sha256('\ufeffHello'));
  assert.deepEqual(manifest, { ignoredCount: 6, truncated: false });

  listAsCloudDrive(t);
  assert.deepEqual((await snapshotOf(folder)).files, files);

  // What travels is hashed anew, the rest is known.
  const wrong = new Map([...usedHashes.keys()].map(key => [key, 'f'.repeat(64)]));
  const again = await snapshotOf(folder, wrong);
  const known = again.files.filter(one => one.contentHash === 'f'.repeat(64)).map(one => one.path);
  assert.deepEqual(known, ['.gitignore', 'film.mp4', 'notes/large.txt']);
});

test('of two names that are one for Core, the file under the one that is written like Core’s travels', async t => {
  const first = ['caf\u00e9/a.txt', 'cafe\u0301/a.txt'];
  // A save finds the same one.
  const second = ['cafe\u0301/\u00fc.txt', 'cafe\u0301/u\u0308.txt'];
  for (const paths of [first, first.toReversed(), second, second.toReversed()]) {
    const folder = folderWith(t, Object.fromEntries(paths.map(path => [path, path])));
    const { files } = await snapshotOf(folder);
    assert.deepEqual(
      files.map(file => file.content),
      [paths.includes(first[0]!) ? first[0] : second[0]],
    );
  }
});

test('a name that is no text is left out and told, and holds up nothing else', async t => {
  const { folder, projects, sent } = desk(t, { 'a.txt': 'a', 'real\ufffd.txt': 'r' });
  // As an old archive writes "é.txt" and "où/".
  fs.writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), Buffer.from([0xe9]), Buffer.from('.txt')]), 'e');
  fs.mkdirSync(Buffer.concat([Buffer.from(`${folder}/o`), Buffer.from([0xf9])]));
  const summary = await projects.importFromPicker();
  assert.deepEqual([...summary!.unnamed].sort(), ['o\ufffd', '\ufffd.txt']);
  assert.deepEqual(
    sent[0]!.body.files.map(one => one.path),
    ['a.txt', 'real\ufffd.txt'],
  );
  assert.equal(sent[0]!.body.manifest.ignoredCount, 2);
});

test('what text needs in the body counts, not what it takes on the disk', async t => {
  const text = '\u0001'.repeat(LIMITS.utf8FileBytes);
  const folder = folderWith(t, Object.fromEntries(Array.from({ length: 14 }, (_, at) => [`${at}.txt`, text])));
  const { files } = await snapshotOf(folder);
  assert.ok(JSON.stringify(files).length <= LIMITS.requestBodyBytes);
  assert.deepEqual([files.length, files.filter(one => one.encoding === 'omitted').length], [14, 1]);
});

test('a file that cannot be read, or is gone since, never counts as deleted', async t => {
  const folder = folderWith(t, { 'a.txt': 'a', 'b.txt': 'b' });
  const scan = await scanLocalFolder(folder);
  fs.renameSync(join(folder, 'b.txt'), join(folder, 'c.txt'));
  const build = () => buildLocalFolderSnapshot(folder, scan, { hashCache: new Map() });
  await assert.rejects(build, { code: 'local_folder_changing' });
  fs.symlinkSync('a.txt', join(folder, 'b.txt'));
  await assert.rejects(build, { code: 'local_folder_changing' });
  fs.renameSync(join(folder, 'c.txt'), join(folder, 'b.txt'));
  fs.renameSync(folder, `${folder}-old`);
  fs.cpSync(`${folder}-old`, folder, { recursive: true });
  await assert.rejects(build, { code: 'local_folder_changing' });
});

test('a link that takes the place of a folder while it is read leads to nothing', async t => {
  const folder = folderWith(t, { 'sub/a.txt': 'a', '../outside/a.txt': 'secret' });
  const scan = await scanLocalFolder(folder);
  const swap = () => {
    fs.renameSync(join(folder, 'sub'), join(folder, '../was'));
    fs.symlinkSync('../outside', join(folder, 'sub'));
  };
  swap();
  const changing = { code: 'local_folder_changing' };
  await assert.rejects(buildLocalFolderSnapshot(folder, scan, { hashCache: new Map() }), changing);
  fs.rmSync(join(folder, 'sub'));
  fs.renameSync(join(folder, '../was'), join(folder, 'sub'));
  const { readdir } = fs.promises;
  t.mock.method(fs.promises, 'readdir', async (path: string, ...more: []) => {
    const listed = await readdir(path, ...more);
    if (!fs.existsSync(join(folder, '../was'))) swap();
    return listed;
  });
  await assert.rejects(scanLocalFolder(folder), changing);
});

test('a folder whose rules are too many to follow, or that can’t be listed in part, is not read at all', async t => {
  const rules = Array.from({ length: 5_001 }, (_, at) => `${at}.txt`);
  for (const written of [rules.join('\n'), '#'.repeat(300_000)]) {
    const folder = folderWith(t, { 'sub/.gitignore': written, 'sub/7.txt': 'secret' });
    await assert.rejects(scanLocalFolder(folder), { code: 'local_import_gitignore_too_long' });
  }
  const folder = folderWith(t, { 'a.txt': 'a', 'closed/b.txt': 'b', '.gitignore': rules.slice(1).join('\n') });
  assert.equal((await scanLocalFolder(folder)).files.length, 3);
  const { open } = fs.promises;
  t.mock.method(fs.promises, 'open', (path: string, ...more: []) =>
    path.endsWith('closed') ? Promise.reject(Object.assign(new Error(), { code: 'EACCES' })) : open(path, ...more),
  );
  await assert.rejects(scanLocalFolder(folder), { code: 'local_import_file_unreadable' });
});

test('the rules hold however the editor and the disk write them', async t => {
  const folder = folderWith(t, {
    '.gitignore': 'build/',
    'Build/a.txt': 'a',
    'sub/.gitignore': Buffer.from('\ufeffkey.txt\r\n', 'utf16le'),
    'sub/key.txt': 'secret',
  });
  const found = async () => (await scanLocalFolder(folder)).files.map(file => file.path);
  assert.deepEqual(await found(), ['.gitignore', 'Build/a.txt', 'sub/.gitignore']);
  const { lstat, open } = fs.promises;
  t.mock.method(fs.promises, 'lstat', (path: string) => lstat(path.replace('.GITIGNORE', '.gitignore')));
  assert.deepEqual(await found(), ['.gitignore', 'sub/.gitignore']);
  // While an editor saves it, there may be none for a moment.
  t.mock.method(fs.promises, 'open', (path: string, flags: number) =>
    open(path.endsWith('.gitignore') ? `${path}.gone` : path, flags),
  );
  await assert.rejects(scanLocalFolder(folder), { code: 'local_folder_changing' });
});

/** What `git check-ignore` says of the files, but for folders that it leaves out themselves. */
test('what a repository leaves out further up does not travel from a folder inside it', async t => {
  const files = {
    'app/web/a.md': 'a',
    'app/web/key.txt': 'secret',
    'app/web/out/b.md': 'b',
    'app/web/sub/key.txt': 'k',
  };
  const all = Object.keys(files).map(path => path.slice('app/web/'.length));
  const rows: [above: Record<string, string | Buffer>, kept: string[]][] = [
    [{ '.gitignore': 'key.txt\nout/' }, ['a.md']],
    [{ '.gitignore': '/app/web/key.txt\n/out\n/web' }, ['a.md', 'out/b.md', 'sub/key.txt']],
    [{ '.gitignore': 'key.txt', 'app/.gitignore': '!web/key.txt\nweb/out' }, ['a.md', 'key.txt']],
    [{ '.gitignore': '*\n!*/\n!*.md' }, ['a.md', 'out/b.md']],
    // The person chose it all the same.
    [{ '.gitignore': '*\nkey.txt' }, ['a.md', 'out/b.md']],
    [{ '.gitignore': 'web/\nout' }, ['a.md', 'key.txt', 'sub/key.txt']],
    // Another repository begins below, and none at all.
    [{ '.gitignore': '*.txt', 'app/.git': 'gitdir: ../.git/modules/app' }, all],
    [{ '.gitignore': '*.txt', 'app/web/.git/HEAD': '' }, all],
  ];
  const keptIn = async (folder: string, warn = () => {}) => {
    const scan = await scanLocalFolder(join(folder, 'app/web'), { log: { warn } });
    return scan.files.map(file => file.path);
  };
  for (const [above, kept] of rows) {
    const folder = folderWith(t, { ...files, '.git/HEAD': '', ...above });
    assert.deepEqual(await keptIn(folder), kept, JSON.stringify(above));
  }
  assert.deepEqual(await keptIn(folderWith(t, { ...files, '.gitignore': '*.txt' })), all, 'no repository');

  const folder = folderWith(t, { ...files, '.git/HEAD': '', 'app/.gitignore': 'out' });
  fs.symlinkSync('app/.gitignore', join(folder, '.gitignore'));
  const warnings: string[] = [];
  assert.deepEqual(
    await keptIn(folder, (...told: string[]) => void warnings.push(told.join(' '))),
    all.filter(path => path !== 'out/b.md'),
  );
  assert.equal(warnings.length, 1);
  assert.ok(!warnings[0]!.includes('garden'));

  // Saved while the folder is read, or too long to follow.
  const scan = await scanLocalFolder(join(folder, 'app/web'));
  fs.writeFileSync(join(folder, 'app/.gitignore'), 'key.txt');
  const build = () => buildLocalFolderSnapshot(join(folder, 'app/web'), scan, { hashCache: new Map() });
  await assert.rejects(build, { code: 'local_folder_changing' });
  fs.writeFileSync(join(folder, 'app/.gitignore'), 'x\n'.repeat(150_000));
  await assert.rejects(keptIn(folder), { code: 'local_import_gitignore_too_long' });
});

test('an edit of an ignore file further up counts as one in the folder', async t => {
  const folder = folderWith(t, { '.git/HEAD': '', 'app/web/a.md': 'a' });
  let heard = 0;
  const watcher = defaultLocalFolderWatch(join(folder, 'app/web'), name => void (name === null && heard++));
  t.after(() => watcher.close());
  for (const above of ['', 'app']) {
    const before = heard;
    let edits = 0;
    // The system begins to watch in its own time.
    await until(`The edit ${above ? `in ${above}` : 'at the top'} is heard of`, () => {
      fs.writeFileSync(join(folder, above, '.gitignore'), `${edits++}`);
      return heard > before;
    });
  }
});

/** The service with a Core that takes what it is sent, and a watcher that the test moves. */
function desk(t: TestContext, files: Record<string, string> = { 'a.txt': 'a' }) {
  const folder = folderWith(t, files);
  const clock = new TestClock();
  const held = new Map<string, unknown>();
  const store = {
    get: (key: string) => held.get(key),
    set: (key: string, value: unknown) => void held.set(key, value),
  };
  const state = {
    owner: 'mia',
    picked: folder as string | null,
    onEvent: (_: LocalFolderImportProgress): void => {},
    answer: (body: LocalFolderImportRequest): unknown => answerFor(id('workspace_project'), body),
  };
  const sent: { path: string; body: LocalFolderImportRequest; key: string }[] = [];
  const events: LocalFolderImportProgress[] = [];
  const heard = new Map<string, (name: string | null) => void>();
  const projects = createLocalFolderProjects({
    store,
    clock,
    log: silentLog,
    home: join(folder, '..', 'home'),
    hashCache: new PersistentFileHashCache(store, 'hashes'),
    ownerKey: () => state.owner,
    deviceId: () => 'd'.repeat(64),
    deviceNodeId: () => NODE,
    rootKey: () => Buffer.alloc(32, 7),
    pickFolder: async () => state.picked,
    async importRequest(path, text, key) {
      const body = JSON.parse(text) as LocalFolderImportRequest;
      sent.push({ path, body, key });
      return { status: 201, data: await state.answer(body) };
    },
    emit(event) {
      events.push(event);
      state.onEvent(event);
    },
    watcher(root, listener) {
      heard.set(root, listener);
      return { close: () => void heard.delete(root) };
    },
  });
  /** As the system tells of a changed file, until the change is counted. */
  async function edit(...names: (string | null)[]) {
    for (const name of names) heard.get(folder)?.(name);
    await clock.advance(LOCAL_CHANGE_DEBOUNCE_MS);
    return projects.settleLocalChanges(id('workspace_project'));
  }
  return { folder, clock, held, state, sent, events, heard, projects, edit };
}

function answerFor(projectId: string, body: LocalFolderImportRequest) {
  const none = { runId: null, conversationId: null, artifactId: null, artifactVersionId: null };
  const counts = { created: 1, updated: 0, deleted: 0, unchanged: 0, omitted: 0, preserved: 0, conflicts: 0 };
  return {
    ok: true,
    replayed: false,
    origin: { kind: 'local_folder', rootLabel: body.rootLabel, deviceNodeId: NODE },
    project: { projectId, product: 'veskbrell', title: body.title, binding: { domain: 'assistant', ...none } },
    import: {
      type: 'project_workspace.local_folder_import.v1',
      importId: id('local_import'),
      projectId,
      sequence: 1,
      deviceNodeId: NODE,
      createdProject: true,
      checkpointId: id('workspace_checkpoint'),
      counts,
      conflicts: [],
      checkpointCreated: true,
      createdAt: '2026-01-01T00:00:00Z',
      manifest: body.manifest,
    },
  };
}

test('a folder is imported, its edits wait, and a sync takes them along', async t => {
  const { folder, sent, events, projects, edit, state } = desk(t);
  const projectId = id('workspace_project');
  assert.equal((await projects.importFromPicker())?.projectId, projectId);
  const { path, body } = sent[0]!;
  assert.deepEqual(
    [path, body.title, body.files[0]?.content],
    ['/v1/project-workspaces/local-folder-imports', 'garden', 'a'],
  );
  assert.equal(JSON.stringify(body).includes(folder), false);
  assert.deepEqual([...new Set(events.map(one => one.phase))], ['scanning', 'reading', 'uploading', 'succeeded']);
  assert.equal(projects.infoFor(projectId)?.localChangesPending, false);
  assert.equal(await edit('a.txt', 'a.txt', '.DS_Store', 'x/.a.vesk-save-0123456789ab.tmp', null), 2);

  // An edit while the snapshot is on its way is not in it.
  state.answer = async given => {
    await edit('b.txt');
    return answerFor(projectId, given);
  };
  await projects.resync(projectId);
  assert.equal(sent[1]!.path, `/v1/project-workspaces/${projectId}/local-folder-imports`);
  assert.notEqual(sent[0]!.key, sent[1]!.key);
  assert.equal(projects.localChangesFor(projectId)?.count, 1);

  state.owner = 'ada';
  assert.equal(projects.rootFor(projectId), null);
  await assert.rejects(projects.resync(projectId), { code: 'local_folder_not_on_this_device' });
});

test('one folder has one project', async t => {
  const { folder, projects, state, heard, edit } = desk(t);
  const editMeanwhile = (projectId: string) => async (body: LocalFolderImportRequest) => {
    await edit('late.txt');
    return answerFor(projectId, body);
  };
  state.answer = editMeanwhile(id('workspace_project'));
  await projects.importFromPicker();
  assert.equal(projects.localChangesFor(id('workspace_project'))?.count, 1);
  await projects.importFromPicker();
  assert.equal(projects.all().length, 1);
  state.answer = editMeanwhile(id('workspace_project', '2'));
  await projects.importFromPicker();
  assert.equal(projects.localChangesFor(id('workspace_project', '2'))?.count, 1);
  assert.deepEqual(
    projects.active().map(one => one.projectId),
    [id('workspace_project', '2')],
  );
  assert.equal(projects.all().length, 2);

  state.answer = () => {
    throw new LocalFolderImportError('project_workspace_archived', 'It is archived.', 409);
  };
  await assert.rejects(projects.resync(id('workspace_project', '2')), {
    code: 'project_workspace_archived',
    status: 409,
  });
  assert.deepEqual([projects.active(), heard.size], [[], 0]);
  assert.ok(fs.existsSync(folder));
});

test('what stands in the way of an import', async t => {
  const { folder, projects, state, sent, events } = desk(t);
  const projectId = id('workspace_project');
  const root = join(folder, '..');
  fs.mkdirSync(join(root, 'home'));
  const refused = async (picked: string, code: string) => {
    state.picked = picked;
    await assert.rejects(projects.importFromPicker(), { code }, picked);
  };
  await refused('garden', 'local_folder_invalid');
  await refused(join(folder, 'a.txt'), 'local_folder_invalid');
  for (const broad of ['/', root, join(root, 'home')]) await refused(broad, 'local_folder_too_broad');
  state.picked = folder;
  assert.deepEqual(events, []);

  const both = await Promise.allSettled([projects.importFromPicker(), projects.importFromPicker()]);
  assert.deepEqual(both.map(one => one.status).sort(), ['fulfilled', 'rejected']);
  fs.renameSync(folder, `${folder}2`);
  await assert.rejects(projects.resync(projectId), { code: 'local_folder_unavailable' });
  fs.symlinkSync(`${folder}2`, folder);
  await assert.rejects(projects.resync(projectId), { code: 'local_folder_moved' });
  fs.rmSync(folder);
  fs.mkdirSync(folder);
  await assert.rejects(projects.resync(projectId), { code: 'local_folder_moved' });
  fs.rmdirSync(folder);
  fs.renameSync(`${folder}2`, folder);

  // Somebody else signs in while the folder is read: nothing leaves for their account.
  const before = sent.length;
  state.onEvent = ({ phase }) => {
    if (phase === 'scanning') state.owner = 'ada';
  };
  await assert.rejects(projects.resync(projectId), { code: 'not_signed_in' });
  assert.equal(sent.length, before);
  state.owner = '';
  await assert.rejects(projects.importFromPicker(), { code: 'not_signed_in' });
});

test('a folder whose import ends after a change of account belongs to who chose it', async t => {
  const { folder, projects, state } = desk(t);
  const projectId = id('workspace_project');
  state.answer = body => {
    state.owner = 'ada';
    return answerFor(projectId, body);
  };
  await assert.rejects(projects.importFromPicker(), { code: 'not_signed_in' });
  const known = () => [projects.rootFor(projectId), projects.active().length, projects.lastInFolder(projectId).size];
  assert.deepEqual(known(), [null, 0, 0]);
  state.owner = 'mia';
  assert.deepEqual(known(), [folder, 1, 1]);
});

test('while the drive of a folder is gone, nothing there is taken for the folder', async t => {
  const { folder, held, projects, heard, state, sent } = desk(t);
  const projectId = id('workspace_project');
  await projects.importFromPicker();
  const drive = `${folder}-drive`;
  const unplug = () => {
    fs.renameSync(folder, drive);
    fs.mkdirSync(folder);
  };
  const plugIn = () => {
    fs.rmdirSync(folder);
    fs.renameSync(drive, folder);
  };
  const shows = (isAway: boolean) =>
    until(`The folder is ${isAway ? 'away' : 'there'}`, () => projects.infoFor(projectId)?.isAway === isAway);
  // As older versions kept it: with its number alone, and without any.
  const older = [(root: { number: string }) => ({ rootInode: root.number }), () => ({})];
  for (const kept of [null, ...older]) {
    const [binding] = held.get('localFolderBindings') as { root: { number: string } }[];
    if (kept) held.set('localFolderBindings', [{ ...binding, root: undefined, ...kept(binding!.root) }]);
    unplug();
    assert.deepEqual([projects.isRootThere(projectId), projects.authorizedRoots()], [false, []]);
    await shows(true);
    assert.equal(heard.size, 0);
    await assert.rejects(projects.resync(projectId), { code: 'local_folder_moved' });
    await assert.rejects(
      projects.importFromPicker(),
      { code: 'local_folder_unavailable' },
      'not even when it is picked',
    );
    plugIn();
    await shows(false);
    assert.equal(heard.size, 1);
    assert.equal(projects.active()[0]?.root?.number, binding?.root.number);
  }
  assert.equal(sent.length, 1);

  // It came back from a backup: the person chooses it again.
  fs.renameSync(folder, drive);
  fs.cpSync(drive, folder, { recursive: true });
  await assert.rejects(projects.resync(projectId), { code: 'local_folder_moved' });
  state.picked = folder;
  await projects.importFromPicker();
  await projects.resync(projectId);
  await shows(false);
});

test('what is saved here from Core is no edit', async t => {
  const { folder, clock, projects, edit } = desk(t, { 'a.txt': 'a', 'b.txt': 'b' });
  const projectId = id('workspace_project');
  await projects.importFromPicker();
  const absolutePath = join(folder, 'a.txt');
  const written = [
    { absolutePath, digest: sha256('new') },
    { absolutePath: join(folder, 'gone.txt'), digest: null },
    { absolutePath: join(folder, 'made'), digest: 'folder' as const },
  ];
  // Some disks tell of it in another Unicode form.
  written.push({ absolutePath: join(folder, 'caf\u00e9.txt'), digest: sha256('new') });
  fs.writeFileSync(join(folder, 'cafe\u0301.txt'), 'new');
  const digests = { 'a.txt': sha256('new'), x: 'no digest' };
  fs.writeFileSync(absolutePath, 'new');
  fs.mkdirSync(join(folder, 'made'));
  const landed = { 'a.txt': sha256('half'), 'b.txt': null };
  projects.noteFailedSave(projectId, landed);
  projects.noteFailedSave(projectId, { 'c.txt': sha256('c') });
  assert.equal(projects.infoFor(projectId)?.isBehind, true);
  const known = { ...landed, 'c.txt': sha256('c') };
  for (const knows of [projects.lastSaved, projects.lastInFolder]) {
    assert.deepEqual(Object.fromEntries(knows(projectId)), known);
  }
  const saved = { checkpointId: id('workspace_checkpoint'), digests, written };
  projects.recordWriteBack(projectId, { ...saved, kept: ['b.txt'] });
  assert.equal(projects.infoFor(projectId)?.isBehind, false);
  projects.recordWriteBack(projectId, saved);
  const { keptFiles, localChangesPending } = projects.infoFor(projectId)!;
  assert.deepEqual([keptFiles, localChangesPending], [['b.txt'], true], 'it still waits');
  assert.equal(await edit('a.txt', 'gone.txt', 'made', 'cafe\u0301.txt'), 0);
  assert.deepEqual(projects.lastWriteBack(projectId), {
    checkpointId: id('workspace_checkpoint'),
    digests: { 'a.txt': sha256('new') },
  });
  assert.equal(projects.lastInFolder(projectId).get('b.txt'), undefined);
  projects.noteFailedSave(projectId, landed);
  await projects.resync(projectId);
  assert.equal(projects.lastSaved(projectId).size, 0, 'the import has looked at it');
  assert.deepEqual(projects.infoFor(projectId)?.keptFiles, []);
  assert.equal(projects.lastInFolder(projectId).get('b.txt'), sha256('b'));
  fs.writeFileSync(absolutePath, 'mine');
  assert.equal(await edit('a.txt'), 1);
  fs.writeFileSync(join(folder, 'gone.txt'), 'mine');
  await edit('gone.txt');
  await projects.resync(projectId);
  fs.rmSync(join(folder, 'gone.txt'));
  assert.equal(await edit('gone.txt'), 1, 'this time the person has deleted it');
  fs.writeFileSync(absolutePath, 'new');
  await clock.advance(LOCAL_WRITE_BACK_ECHO_MS);
  assert.equal(await edit('a.txt'), 2);
});

test('a folder is not imported while a save writes there', async t => {
  const { folder, projects, sent, state } = desk(t);
  const projectId = id('workspace_project');
  await projects.importFromPicker();
  const { promise, resolve } = Promise.withResolvers<void>();
  const save = projects.inTurn(projectId, async () => {
    await promise;
    fs.writeFileSync(join(folder, 'a.txt'), 'saved');
  });
  const synced = projects.resync(projectId);
  await pause(50);
  resolve();
  await Promise.all([save, synced]);
  assert.equal(sent[1]!.body.files[0]!.content, 'saved');

  // Nobody's folder is read for who signs in meanwhile.
  const reads = t.mock.method(fs.promises, 'readdir');
  const last = projects.inTurn(projectId, async () => {
    await until('The folder is being synced', projects.busy);
    state.owner = 'ada';
  });
  await assert.rejects(projects.resync(projectId), { code: 'not_signed_in' });
  await last;
  assert.equal(reads.mock.callCount(), 0);
});

test('what the person has deleted is known as deleted, also after a sync that did not arrive', async t => {
  const { folder, projects, state } = desk(t, { 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' });
  const projectId = id('workspace_project');
  await projects.importFromPicker();
  fs.rmSync(join(folder, 'a.txt'));
  fs.writeFileSync(join(folder, 'b.txt'), 'edited');
  const { answer } = state;
  state.answer = () => {
    throw new Error('Core is away.');
  };
  const lastHere = () => ['a', 'b', 'c'].map(name => projects.lastInFolder(projectId).get(`${name}.txt`));
  for (const _ of ['once', 'again']) {
    await assert.rejects(projects.resync(projectId));
    assert.deepEqual(lastHere(), ['a', 'b', 'c'].map(sha256));
  }
  state.answer = answer;
  await projects.resync(projectId);
  assert.deepEqual(lastHere(), [undefined, ...['edited', 'c'].map(sha256)]);
});

test('what one project saves in the folder of another is news to that one', async t => {
  const { folder, clock, projects, heard, state } = desk(t, { 'a.txt': 'a', 'shop/b.txt': 'b' });
  const [outer, inner] = [id('workspace_project'), id('workspace_project', '2')];
  await projects.importFromPicker();
  state.picked = join(folder, 'shop');
  state.answer = body => answerFor(inner, body);
  await projects.importFromPicker();
  const absolutePath = join(folder, 'shop/b.txt');
  fs.writeFileSync(absolutePath, 'new');
  const written = [{ absolutePath, digest: sha256('new') }];
  projects.recordWriteBack(outer, { checkpointId: id('workspace_checkpoint'), digests: {}, written });
  heard.get(folder)?.('shop/b.txt');
  heard.get(state.picked)?.('b.txt');
  await clock.advance(LOCAL_CHANGE_DEBOUNCE_MS);
  assert.deepEqual([await projects.settleLocalChanges(outer), await projects.settleLocalChanges(inner)], [0, 1]);
});
