import assert from 'node:assert/strict';
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { artifactGatewayRoutes } from '../../core-contracts/artifacts/routes.ts';
import { commandRoutes } from '../../core-contracts/commands/routes.ts';
import { signedDeviceRoutes } from '../../core-contracts/device-node/routes.ts';
import { COMMAND_FOLLOW_TIMEOUT_MS } from './artifactCommands.ts';
import { artifactsOnCore } from './testing/artifactsOnCore.ts';

const text = (path: string) => fs.readFile(path, 'utf8');

test('what the assistant made is saved into the library, found again after a new start, opened and shown', async t => {
  const desk = await artifactsOnCore(t);
  const { act, one, person, folders, ask, updates } = desk;
  const version = one('# Report');
  const { phase, saved, taskId } = await act('persist', version);
  assert.equal(phase, 'succeeded');
  const path = join(folders.documents, 'VeskBrell Artifacts', 'Documents', 'Report.md');
  assert.equal(await text(path), '# Report');
  assert.equal(saved?.displayPath, '~/Documents/VeskBrell Artifacts/Documents/Report.md');
  assert.deepEqual(
    [...new Set(updates.map(one => one.phase))],
    ['awaiting_confirmation', 'confirmed', 'running', 'succeeded'],
  );
  assert.deepEqual(person.boxes, ['root']);
  for (const _ of ['once', 'again']) {
    assert.equal((await act('reveal', version, { savedByTaskId: taskId })).phase, 'succeeded');
  }
  assert.deepEqual(person.shown.splice(0), [path, path]);

  desk.restart();
  const { value } = await ask('artifactNative:savedResults');
  assert.deepEqual(value, [{ ...saved, savedAt: value[0].savedAt }]);
  assert.ok((await ask('artifactNative:openSaved', saved!.id)).success);
  assert.ok((await ask('artifactNative:revealSaved', saved!.id)).success);
  assert.deepEqual([person.opened, person.shown], [[path], [path]]);
  person.cannotOpen = 'Nothing opens it.';
  assert.equal((await ask('artifactNative:openSaved', saved!.id)).code, 'native_artifact_open_failed');

  await fs.writeFile(path, 'My own words');
  assert.equal((await ask('artifactNative:revealSaved', saved!.id)).code, 'native_artifact_saved_copy_changed');
  assert.ok((await ask('artifactNative:revealSaved', saved!.id, true)).success);
  // Saved once more, it lands beside what the person changed.
  assert.equal((await act('persist', version)).saved?.fileName, 'Report (2).md');
  assert.equal(await text(path), 'My own words');
  await fs.rm(path);
  assert.equal((await ask('artifactNative:openSaved', saved!.id)).code, 'native_artifact_saved_copy_missing');
  desk.held.context = { ...desk.held.context, contextId: `context_${'b'.repeat(32)}` };
  assert.deepEqual((await ask('artifactNative:savedResults')).value, []);
});

test('a title of any length becomes a file', async t => {
  const { act, make } = await artifactsOnCore(t);
  const version = make([{ filePath: 'a.md', mimeType: 'text/markdown', content: 'x' }], 'Long '.repeat(20_000));
  const { phase, saved } = await act('persist', version);
  assert.deepEqual([phase, saved?.fileName.slice(0, 9)], ['succeeded', 'Long Long']);
});

test('a chosen place is written over only when the person saw what stands there', async t => {
  const { act, refused, one, person, folders, ask } = await artifactsOnCore(t);
  const path = join(folders.downloads, 'notes.md');
  const choose = async (name = path) => {
    person.savesAs = name;
    return {
      destinationToken: (await ask('artifactNative:chooseSaveDestination', { fileName: '/a/b?.md' })).value.token,
    };
  };
  const token = await choose();
  assert.equal((await act('save_as', one('one'), token)).saved?.fileName, 'notes.md');
  assert.equal((await refused('save_as', one('one'), token)).code, 'native_artifact_save_destination_expired');
  assert.equal((await act('save_as', one('two'), await choose())).saved?.fileName, 'notes.md');
  assert.equal(await text(path), 'two');

  // On Windows while it is open in another program.
  const { rename } = fs;
  const held = t.mock.method(fs, 'rename', (from: string, to: string) =>
    to.endsWith('notes.md') ? Promise.reject(Object.assign(new Error(), { code: 'EPERM' })) : rename(from, to),
  );
  assert.equal((await act('save_as', one('held'), await choose())).trouble, 'file_in_use');
  assert.equal(await text(path), 'two');
  held.mock.restore();

  const seen = await choose();
  await fs.writeFile(path, 'changed since');
  assert.equal((await act('save_as', one('three'), seen)).saved?.fileName, 'notes (2).md');
  assert.equal(await text(path), 'changed since');

  const gone = await choose(join(folders.downloads, 'sub', 'x.md'));
  assert.equal((await act('save_as', one('four'), gone)).trouble, 'folder_gone');
  // Its drive is unplugged before the file comes.
  const away = await choose(join(folders.downloads, 'away.md'));
  await fs.rename(folders.downloads, `${folders.downloads}-drive`);
  await fs.mkdir(folders.downloads);
  assert.equal((await act('save_as', one('away'), away)).trouble, 'folder_gone');
  await fs.rmdir(folders.downloads);
  await fs.rename(`${folders.downloads}-drive`, folders.downloads);
  person.savesAs = null;
  assert.equal((await act('export', one('five'))).failureCode, 'native_artifact_save_cancelled');
  assert.deepEqual((await fs.readdir(folders.downloads)).sort(), ['notes (2).md', 'notes.md']);
});

test('a task that comes again after its receipt was lost does nothing twice', async t => {
  const { act, one, core, folders, held, store, work, person, restart } = await artifactsOnCore(t);
  await act('persist', one());
  const [first] = core.deviceTasks.all();
  const library = join(folders.documents, 'VeskBrell Artifacts', 'Documents');
  const again = async () => {
    const { capability } = first!.task;
    core.deviceTasks.giveAgain(first!.task.taskId);
    await work();
    assert.equal(capability, 'artifact.native.persist');
    return fs.readdir(library);
  };
  assert.deepEqual(await again(), ['Report.md']);
  // Killed between the landing and its record.
  const records = store.get('artifactTaskRecords');
  store.set('artifactTaskRecords', { [first!.task.taskId]: { at: records[first!.task.taskId].at } });
  assert.deepEqual(await again(), ['Report.md']);
  assert.equal(core.deviceTasks.get(first!.task.taskId)?.task.lifecycle, 'completed');

  person.savesAs = join(folders.downloads, 'mine.md');
  await act('export', one('mine'));
  const { taskId } = core.deviceTasks.all().at(-1)!.task;
  store.set('artifactTaskRecords', { [taskId]: { at: 0, path: person.savesAs } });
  restart();
  core.deviceTasks.giveAgain(taskId);
  await work();
  assert.deepEqual([await fs.readdir(folders.downloads), person.boxes], [['mine.md'], ['root', 'Save artifact as']]);

  person.cannotOpen = 'Nothing opens it.';
  await act('open', one('odd'));
  const opening = core.deviceTasks.all().at(-1)!.task.taskId;
  core.deviceTasks.giveAgain(opening);
  await work();
  assert.equal(core.deviceTasks.get(opening)?.task.failureCode, 'native_artifact_open_failed');
  assert.equal(core.deviceTasks.get(opening)?.task.lifecycle, 'failed');
  assert.deepEqual((await fs.readdir(library)).sort(), ['Report (2).md', 'Report.md']);
  assert.ok(held.deviceToken);
});

test('what belongs into a project is left to that, and a Core without places to land in names none', async t => {
  const { refused, act, one, core } = await artifactsOnCore(t);
  const instruction = { location: 'project_folder', deliverable: {}, destination: { bindingId: 'root' } };
  core.steer(artifactGatewayRoutes.deliver, { body: { ok: true, instruction }, times: 1 });
  const answer = await refused('persist', one());
  assert.deepEqual([answer.code, answer.bindingId], ['artifact_deliver_project_folder', 'root']);
  assert.equal(core.requests(artifactGatewayRoutes.nativeActions).length, 0);
  core.steer(artifactGatewayRoutes.deliver, { status: 404, body: { ok: false }, times: 1 });
  assert.equal((await act('persist', one())).phase, 'succeeded');
});

test('cancelled, it stays cancelled: nothing lands, whatever comes later', async t => {
  const { ask, one, confirm, work, updates, folders, core, clock, current, poll } = await artifactsOnCore(t);
  const { plan } = await ask('artifactNative:prepare', { action: 'persist', ...one() });
  await confirm(plan);
  // Core refuses the cancel: the task is on its way.
  core.steer(commandRoutes.cancel, { status: 409, body: { ok: false }, times: 1 });
  assert.equal((await ask('artifactNative:cancel', plan.commandId)).update?.phase, 'cancelled');
  const [task] = await work();
  assert.equal(task?.failureCode, 'native_artifact_cancelled_by_user');
  assert.equal(updates.at(-1)?.phase, 'cancelled');
  assert.equal(await fs.access(folders.documents).catch(() => 'none'), 'none');
  assert.equal((await confirm(plan)).code, 'native_artifact_command_unknown');

  const second = (await ask('artifactNative:prepare', { action: 'persist', ...one() })).plan;
  await confirm(second);
  core.steer(signedDeviceRoutes.claim, { body: { ok: true, work: null } });
  await clock.advance(COMMAND_FOLLOW_TIMEOUT_MS + 1);
  await poll();
  assert.deepEqual([updates.at(-1)?.phase, updates.at(-1)?.failureCode], ['expired', 'native_artifact_watch_timeout']);
  current().sessionEnded();
  assert.equal(updates.at(-1)?.phase, 'expired');
});

test('what Core has confirmed is saved, also when its answer was lost', async t => {
  const { act, one, core } = await artifactsOnCore(t);
  for (const lose of ['cut', 'error'] as const) {
    core.steer(commandRoutes.confirm, { lose, times: 1 });
    assert.equal((await act('persist', one('# Report'))).phase, 'succeeded', lose);
  }
});

test('a broken download is taken up again, and a false one lands nowhere', async t => {
  const { act, one, core, folders, clock } = await artifactsOnCore(t);
  core.steer(artifactGatewayRoutes.grantedContent, { body: 'other bytes', times: 1 });
  const failed = await act('persist', one('right bytes'));
  assert.equal(failed.failureCode, 'native_artifact_digest_mismatch');
  assert.deepEqual(await fs.readdir(join(folders.documents, 'VeskBrell Artifacts', 'Documents')), []);

  core.steer(artifactGatewayRoutes.grantedContent, { cutAfterBytes: 5, times: 2 });
  await clock.runUntil(act('persist', one('right bytes')), 100);
  assert.equal(await text(join(folders.documents, 'VeskBrell Artifacts', 'Documents', 'Report.md')), 'right bytes');
});
