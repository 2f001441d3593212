import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  projectFolderFactsOf,
  projectFolderSlug,
  readFolderAutoCreatePendingList,
  readProjectFolderSoftAsk,
} from '../../core-adapter/projects/projectFolderContracts.ts';
import { FOLDER_AUTO_CREATE_LOCATION } from '../../core-contracts/projects/projectFolders.ts';
import { recordingLog } from '../../shared/log.ts';
import { boundDesk } from '../runner/testing/boundDesk.ts';
import { type FolderIdentity, identityOf, isChosenFolder } from '../shared/files/folderIdentity.ts';
import { privateFiles } from '../shared/files/privateFiles.ts';
import { atEachLook } from '../shared/files/testing/atEachLook.ts';
import { openProjectFolders } from './openProjectFolders.ts';
import { createProjectFolders, type ProjectFoldersOptions } from './projectFolders.ts';

const projectId = `workspace_project_${'a'.repeat(32)}`;
const PROJECTS = 'Documents/VeskBrell Projects';

/** Binding is a note here; the disk is real. */
function setUp(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'projects-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const held = {
    picks: null as string | null,
    bind: async () => {},
    rebind: async () => true,
    check: (_path: string): void => {},
  };
  const reports: unknown[] = [];
  let bound = { path: '', root: null as FolderIdentity | null };
  const options: ProjectFoldersOptions = {
    home,
    files: privateFiles,
    statePath: join(home, 'state.json'),
    log: recordingLog(),
    documentsDir: () => join(home, 'Documents'),
    pickFolder: async () => held.picks,
    // The disk is a network drive whose clock is behind.
    now: () => Date.now() + 60_000,
    records: {
      bindingForProject: () => null,
      emitBindings() {},
      isRootThere: () => isChosenFolder(bound.path, bound.root, root => (bound = { ...bound, root })),
    },
    binding: {
      refuseProtected() {},
      checkMove: (_rootId, path) => held.check(path),
      async bindPickedFolder(path) {
        await held.bind();
        bound = { path, root: identityOf(path) };
        return { rootId: 'local_root_1', workspaceBindingId: 'b' } as never;
      },
      async rebindToPath(rootId, _path, migration) {
        reports.push(migration);
        return { binding: { rootId, label: 'mine' } as never, sourceRemovable: await held.rebind() };
      },
    },
  };
  const put = (files: Record<string, string>) => {
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(join(home, path, '..'), { recursive: true });
      writeFileSync(join(home, path), content);
    }
  };
  const read = (path: string) => readFileSync(join(home, path), 'utf8');
  return { home, held, reports, put, read, open: () => createProjectFolders(options) };
}

test('a project gets one folder, beside whatever has its name, also when binding fails at first', async t => {
  const { home, held, put, open } = setUp(t);
  put({ [`${PROJECTS}/Trip`]: 'a file' });
  const folders = open();
  held.bind = async () => Promise.reject(new Error('away'));
  await assert.rejects(folders.autoCreate({ projectId, slug: '../Trip' }));
  held.bind = async () => {};
  const [made, same] = await Promise.all([1, 2].map(() => open().autoCreate({ projectId, slug: 'Trip' })));
  assert.deepEqual(made, same);
  assert.ok(existsSync(join(home, PROJECTS, 'Trip 2')) && !existsSync(join(home, PROJECTS, 'Trip 3')));
  assert.ok(open().isAutoCreated('local_root_1'));
  assert.deepEqual(folders.projectsRoot(), { displayPath: `~/${PROJECTS}`, isDefault: true });
});

test("a folder moves into the person's own, and nothing there or written meanwhile is lost", async t => {
  const { home, held, reports, put, read, open } = setUp(t);
  const folders = open();
  await folders.autoCreate({ projectId, slug: 'Trip' });
  const made = `${PROJECTS}/Trip`;
  put({ [`${made}/a.txt`]: 'new', [`${made}/b.txt`]: 'same', [`${made}/sub/c.txt`]: 'c' });
  put({ 'mine/a.txt': 'old', 'mine/b.txt': 'same', 'mine/sub': 'a file' });
  symlinkSync(home, join(home, made, 'link'));

  held.picks = join(home, made, 'sub');
  await assert.rejects(folders.bindMigrate('local_root_1'), { code: 'migrate_target_invalid' });
  held.picks = join(home, 'none');
  await assert.rejects(folders.bindMigrate('local_root_1'), { code: 'migrate_target_missing' });
  held.picks = join(home, 'mine');
  held.check = path => {
    throw new Error(path);
  };
  await assert.rejects(folders.bindMigrate('local_root_1'));
  assert.ok(!existsSync(join(home, 'mine/a (2).txt')), 'nothing is copied to where the project may not be');
  held.check = () => {};
  held.rebind = async () => Promise.reject(new Error('Core is away'));
  await assert.rejects(folders.bindMigrate('local_root_1'));
  assert.equal(read(`${made}/a.txt`), 'new');

  held.rebind = async () => {
    put({ [`${made}/late.txt`]: 'late', [`${made}/sub/c.txt`]: 'd' });
    return true;
  };
  const { movedFiles, identicalSkipped, sourceDeleted } = await open().bindMigrate('local_root_1');
  assert.deepEqual([movedFiles, identicalSkipped, sourceDeleted], [2, 3, true]);
  const names = ['a.txt', 'a (2).txt', 'b.txt', 'sub (2)/c.txt', 'sub (2)/c (2).txt', 'late.txt'];
  const merged = names.map(name => read(`mine/${name}`));
  assert.deepEqual(merged, ['old', 'new', 'same', 'c', 'd', 'late']);
  assert.ok(!existsSync(join(home, 'mine/a (3).txt')) && !existsSync(join(home, made)));
  const ids = reports.map(report => (report as { migrationId: string }).migrationId);
  assert.equal(ids[0], ids[1]);
});

test('what the person saves at any moment while a folder moves is in their own one, or still in the first', async t => {
  const made = `${PROJECTS}/Trip`;
  let edit = () => {};
  await atEachLook(
    t,
    () => edit(),
    async () => {
      const { home, held, put, open } = setUp(t);
      await open().autoCreate({ projectId, slug: 'Trip' });
      put({ [`${made}/a.txt`]: 'a', [`${made}/sub/b.txt`]: 'b', 'mine/a.txt': 'theirs' });
      const saved = ['a', 'b', 'theirs'];
      edit = () => {
        saved.splice(0, 2, 'new a', 'new b', 'new c');
        put({ [`${made}/a.txt`]: 'new a', [`${made}/c.txt`]: 'new c', 'new.txt': 'new b' });
        mkdirSync(join(home, made, 'sub'), { recursive: true });
        renameSync(join(home, 'new.txt'), join(home, made, 'sub/b.txt'));
      };
      held.picks = join(home, 'mine');
      await open().bindMigrate('local_root_1');
      const left = readdirSync(home, { recursive: true, withFileTypes: true }).filter(one => one.isFile());
      const texts = left.map(one => readFileSync(join(one.parentPath, one.name), 'utf8'));
      assert.deepEqual(
        saved.filter(text => !texts.includes(text)),
        [],
      );
    },
  );
});

test('what a link leads to is never deleted, and a folder with files is never discarded', async t => {
  const { home, held, put, open } = setUp(t);
  const folders = open();
  await folders.autoCreate({ projectId, slug: 'Trip' });
  put({ [`${PROJECTS}/Trip/a.txt`]: '1', 'mine/b.txt': '2' });
  renameSync(join(home, PROJECTS, 'Trip'), join(home, 'elsewhere'));
  symlinkSync(join(home, 'elsewhere'), join(home, PROJECTS, 'Trip'));
  held.picks = join(home, 'mine');
  assert.equal((await folders.bindMigrate('local_root_1')).sourceDeleted, false);
  assert.ok(existsSync(join(home, 'elsewhere/a.txt')));

  // Core goes on with the folder that was made.
  await folders.autoCreate({ projectId, slug: 'Kept' });
  put({ [`${PROJECTS}/Kept/a.txt`]: '1' });
  held.rebind = async () => false;
  assert.equal((await folders.bindMigrate('local_root_1')).sourceDeleted, false);
  assert.ok(existsSync(join(home, PROJECTS, 'Kept/a.txt')));

  await folders.autoCreate({ projectId, slug: 'Next' });
  put({ [`${PROJECTS}/Next/a.txt`]: '1' });
  await folders.discard(projectId);
  assert.ok(existsSync(join(home, PROJECTS, 'Next/a.txt')) && !folders.isAutoCreated('local_root_1'));
});

test('what lies on a drive that is gone is neither moved nor counted as deleted, and nothing is made in its place', async t => {
  const { home, held, reports, put, read, open } = setUp(t);
  const [root, drive] = [join(home, 'disk'), join(home, 'drive')];
  mkdirSync(root);
  held.picks = root;
  await open().chooseProjectsRoot();
  await open().autoCreate({ projectId, slug: 'Trip' });
  put({ 'disk/Trip/a.txt': '1', 'mine/b.txt': '2' });
  held.picks = join(home, 'mine');
  const unplug = () => {
    renameSync(root, drive);
    mkdirSync(root);
  };
  unplug();
  const other = projectId.replaceAll('a', 'b');
  await assert.rejects(open().autoCreate({ projectId: other, slug: 'Next' }), { code: 'projects_root_unavailable' });
  await assert.rejects(open().autoCreate({ projectId, slug: 'Trip' }), { code: 'binding_root_unavailable' });
  await assert.rejects(open().bindMigrate('local_root_1'), { code: 'binding_root_unavailable' });
  assert.deepEqual([reports, readdirSync(root), readdirSync(join(home, 'mine'))], [[], [], ['b.txt']]);

  rmSync(root, { recursive: true });
  renameSync(drive, root);
  held.rebind = async () => {
    unplug();
    return true;
  };
  const { movedFiles, sourceDeleted } = await open().bindMigrate('local_root_1');
  assert.deepEqual([movedFiles, sourceDeleted, read('mine/a.txt'), read('drive/Trip/a.txt')], [1, false, '1', '1']);
});

test('Core asks for a folder, and it is made, bound and known to Core', async t => {
  const desk = await boundDesk(t);
  const { core, user } = desk.device;
  const item = { projectId, conversationId: 'c1', name: 'Trip', slug: 'Trip', resumeRunId: null };
  core.folderRequests.put(user.userId, { items: [{ ...item, location: FOLDER_AUTO_CREATE_LOCATION }] });
  const { handlers } = openProjectFolders({
    ...desk.services,
    link: desk.runner.link,
    files: privateFiles,
    home: desk.home,
    userData: desk.home,
    log: desk.log,
    ownerKey: () => desk.owner.key,
    isDeskReady: () => true,
    pickFolder: async () => null,
    documentsDir: () => join(desk.home, 'Documents'),
    onPolled() {},
  });
  await handlers['projectFolders:make'](null);
  const [folder] = desk.handlers['localRunner:listBindings'](null);
  assert.deepEqual([folder?.displayPath, folder?.projectId], [`~/${PROJECTS}/Trip`, projectId]);
  assert.equal(folder?.coreRegistration.state, 'registered');
});

test('names and facts of Core', () => {
  const names: [unknown, string][] = [
    ['Trip', 'Trip'],
    ['..', 'project'],
    ['. .x', 'x'],
    ['../x', 'x'],
    ['a/b\u0000c', 'a b c'],
    [null, 'project'],
    ['a'.repeat(90), 'a'.repeat(80)],
    ['😀'.repeat(90), '😀'.repeat(60)],
  ];
  for (const [name, expected] of names) assert.equal(projectFolderSlug(name), expected, String(name));
  const base = { projectId, name: 'Trip', slug: 'Trip', location: FOLDER_AUTO_CREATE_LOCATION, resumeRunId: 'run_1' };
  const ask = { ...base, kind: 'folder_auto_create', blocking: false };
  assert.ok(readProjectFolderSoftAsk(ask));
  for (const changed of [{ blocking: true }, { more: 1 }, { resumeRunId: undefined }]) {
    assert.equal(readProjectFolderSoftAsk({ ...ask, ...changed }), null, JSON.stringify(changed));
  }
  const item = { ...base, conversationId: 'c', resumeRunId: null };
  const { resumeRunId: _, ...torn } = item;
  assert.equal(readFolderAutoCreatePendingList({ ok: true, items: [...Array(60).fill(item)] })?.length, 50);
  assert.deepEqual(readFolderAutoCreatePendingList({ ok: true, items: [torn] }), []);
  assert.equal(readFolderAutoCreatePendingList({ items: [] }), null);
  const events = [{ type: 'run_succeeded', payload: { folderAutoCreate: ask } }, { type: 'run_created' }];
  assert.ok(projectFolderFactsOf(events));
  assert.equal(projectFolderFactsOf([...events, { type: 'run_succeeded', payload: {} }]), null);
});
