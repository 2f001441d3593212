import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { projectRoutes } from '../../core-contracts/projects/routes.ts';
import { silentLog } from '../../shared/log.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { NOTHING, sha256 } from '../../stand-ins/core/projects/projects.ts';
import { nodeIdOf } from '../../stand-ins/core/runner/agentRuns.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import { PersistentFileHashCache } from '../shared/files/fileHashCache.ts';
import { createProjectFileSaveHandler } from './file-save/projectFileSave.ts';
import { DESKTOP_PROJECT_SAVE_TEMP } from './file-save/saveManifest.ts';
import { createLocalFolderProjects } from './folder-import/localFolderProjects.ts';

const core = await createLocalCore();
after(core.close);
const desktop = createTestDesktop(core);
await desktop.login();
await desktop.register();
const { userId } = core.accounts.byToken(desktop.token)!;

const PATHS = ['a.md', 'A.md', 'c.md', 'd/e.md', '\u00fc.md'];
const STEPS = 24;

/** The same each time for a number, so that what fails can be played again. */
function randomFrom(seed: number) {
  let state = seed * 7_919 + 1;
  return (below: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * below);
  };
}

/** A folder and its project, each changed by its own side while saves and syncs go well, fail, or are cut off. */
async function live(t: TestContext, seed: number) {
  const random = randomFrom(seed);
  const oneOf = <T>(list: readonly T[]) => list[random(list.length)]!;
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'sides-')));
  t.after(() => fs.rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'garden');
  fs.mkdirSync(folder);
  fs.writeFileSync(join(folder, 'a.md'), 'theirs 0');
  const values = new Map<string, unknown>();
  const store = {
    get: (key: string) => values.get(key),
    set: (key: string, value: unknown) => void values.set(key, value),
  };
  const trail: string[] = [];
  let texts = 0;
  let isAnswerLost = false;

  function start() {
    const ledger = createLocalFolderProjects({
      store,
      hashCache: new PersistentFileHashCache(store, 'hashes'),
      ownerKey: () => 'mia',
      deviceId: () => desktop.deviceId,
      deviceNodeId: () => nodeIdOf(desktop.deviceId),
      rootKey: () => new Uint8Array(32),
      home: '/nowhere',
      pickFolder: async () => folder,
      async importRequest(path, bodyText) {
        const { importFolder, importFolderAgain } = signedDeviceRoutes;
        const route = path === importFolder.path() ? importFolder : importFolderAgain;
        const { status, body } = await desktop.signed(route, path, JSON.parse(bodyText));
        if (isAnswerLost) throw Object.assign(new Error('lost'), { code: 'core_unreachable' });
        return { status, data: body };
      },
      emit() {},
      watcher: null,
      log: silentLog,
    });
    const { rootFor, isRootThere } = ledger;
    const deps = { ledger, rootFor, isRootThere, runnerFilesFor: () => null, log: silentLog };
    return { ledger, handler: createProjectFileSaveHandler(deps) };
  }
  let running = start();
  const { projectId } = (await running.ledger.importFromPicker())!;
  const { projects } = core;
  const project = () => projects.get(projectId, userId)!;
  const inFolder = () => {
    // The next process removes what one that was killed has left.
    const isWhole = (name: string) => !DESKTOP_PROJECT_SAVE_TEMP.test(basename(name));
    const names = fs.readdirSync(folder, { recursive: true }).map(String).filter(isWhole).sort();
    const files = names.filter(name => fs.statSync(join(folder, name)).isFile());
    return Object.fromEntries(files.map(name => [name, fs.readFileSync(join(folder, name), 'utf8')]));
  };
  const inProject = () =>
    Object.fromEntries(
      projects
        .active(project())
        .map(
          file => [file.relativePath, projects.versionOf(project(), file.currentFileVersionId).contentDigest] as const,
        )
        .map(([path, digest]) => [path, projects.content(digest).toString()] as const)
        .sort(([one], [other]) => (one < other ? -1 : 1)),
    );

  function editHere() {
    const path = oneOf(PATHS);
    const text = random(4) > 0 ? `theirs ${++texts}` : null;
    trail.push(`${path} here: ${text}`);
    fs.mkdirSync(dirname(join(folder, path)), { recursive: true });
    if (text === null) fs.rmSync(join(folder, path), { force: true });
    else fs.writeFileSync(join(folder, path), text);
  }
  function editThere() {
    const changes = Array.from({ length: 1 + random(3) }, () => {
      const content = random(5) > 0 ? Buffer.from(`ours ${++texts}`) : null;
      return { relativePath: oneOf(PATHS), content, source: { ...NOTHING, domain: 'assistant' } };
    });
    trail.push(`there: ${changes.map(one => `${one.relativePath} ${one.content}`)}`);
    projects.commit(project(), changes, `changeset ${texts}`);
  }
  async function sync(isLost = false) {
    isAnswerLost = isLost;
    await running.ledger.resync(projectId).catch(error => assert.equal(error.code, 'core_unreachable'));
    isAnswerLost = false;
    trail.push(`sync${isLost ? ', answer lost' : ''}`);
  }

  async function save(how: 'well' | 'fails' | 'killed' | 'unheard' | 'late' = 'well') {
    const { checkpoints } = project();
    const checkpoint = checkpoints.at(how === 'late' ? -1 - random(Math.min(3, checkpoints.length)) : -1)!;
    const { rename } = fs.promises;
    const killed = Promise.withResolvers<null>();
    const renaming = t.mock.method(fs.promises, 'rename', (from: string, to: string) => {
      if (how === 'fails' && random(2) > 0)
        return Promise.reject(Object.assign(new Error(), { code: 'EIO', syscall: 'rename' }));
      if (how !== 'killed' || random(2) > 0) return rename(from, to);
      killed.resolve(null);
      return new Promise(() => {});
    });
    const lease = { taskId: 't', leaseId: 'l', leaseToken: 's', generation: 1, fence: 1 };
    const work = { task: { projectId, checkpointId: checkpoint.checkpointId }, lease, args: {} };
    const coreGet = async (path: string) => (await desktop.ask(projectRoutes.hydrate, path)).body;
    const saving = running.handler.execute(work, { checkpoint() {}, coreGet }).catch(() => null);
    const evidence = await Promise.race([saving, killed.promise]);
    renaming.mock.restore();
    trail.push(
      `save ${checkpoints.indexOf(checkpoint)}, ${how}: ${evidence ? JSON.stringify(evidence['counts']) : 'cut off'}`,
    );
    if (how === 'killed' && !evidence) running = start();
    if (!evidence || how === 'unheard') return;
    const now = project();
    const known = { ...now.folder!.known };
    for (const { path, action } of evidence['files'] as { path: string; action: string }[]) {
      const entry = checkpoint.entries.find(one => one.relativePath === path);
      if (action === 'deleted' || action === 'absent') delete known[path];
      else if (action !== 'conflict' && entry) known[path] = entry.contentDigest;
    }
    projects.put({ ...now, folder: { ...now.folder!, known } });
  }

  /** Where Core hears of all that is done, it takes none of its own texts for one of the person's. */
  const isHeard = seed % 2 === 0;
  for (let step = 0; step < STEPS; step++) {
    const kind = random(4);
    if (kind === 0) editHere();
    else if (kind === 1) editThere();
    else {
      const before = Object.values(inFolder()).filter(text => text.startsWith('theirs'));
      if (kind === 2) await save(oneOf(['fails', 'killed', 'well', 'late', isHeard ? 'fails' : 'unheard']));
      else await sync(!isHeard && random(4) === 0);
      const kept = new Set([
        ...Object.values(inFolder()).map(sha256),
        ...project().versions.map(one => one.contentDigest),
      ]);
      assert.deepEqual(
        before.filter(text => !kept.has(sha256(text))),
        [],
        `${seed} has lost something:\n${trail.join('\n')}`,
      );
    }
  }
  for (let times = 0; times < 2; times++) {
    await save();
    await sync();
  }
  await save();
  assert.deepEqual(inFolder(), inProject(), `${seed} never agrees:\n${trail.join('\n')}`);
  const copies = Object.entries(inFolder()).filter(
    ([path, text]) => path.includes('(garden') && text.startsWith('ours'),
  );
  if (isHeard) assert.deepEqual(copies, [], `${seed} has taken its own for theirs:\n${trail.join('\n')}`);
}

test('whatever fails between a folder and its project, nothing that the person wrote is lost, and both agree in the end', async t => {
  // In the last one the folder is synced after a save that was cut off.
  for (const seed of [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 180]) await live(t, seed);
});
