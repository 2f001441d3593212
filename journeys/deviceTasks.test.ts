import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { artifactGatewayRoutes } from '../core-contracts/artifacts/routes.ts';
import { signedDeviceRoutes } from '../core-contracts/device-node/routes.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { allowDesktop, say, signIn, signOut, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const { controlComplete, controlFail, taskComplete, taskFail } = signedDeviceRoutes;
const button = (name: string) => ({ role: 'button', name });

test('each kind of step on the desktop is done, and told to Core and to the person as it was', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start({ onMac: true });
  const { page, electron } = application;
  const { core } = desk;
  await signIn(page, core.people.user);
  await allowDesktop(page);

  const targetApp = 'TextEdit';
  const [text, corner] = [
    { kind: 'point', x: 300, y: 200 },
    { kind: 'point', x: 300, y: 100 },
  ];
  const command = { command: 'echo harbour', timeoutMs: 60_000, cwd: { base: 'home', path: '' } };
  const script = { app: 'notes', language: 'applescript', script: 'tell application "Notes" to make new note' };
  const steps: [action: string, params: object, outcomeCode: string, told?: string][] = [
    ['observe_screen', { elements: true }, 'desktop_screen_observed'],
    ['observe_screen', { include: ['windows'] }, 'desktop_screen_observed', 'Sign in to Harbour Mail'],
    ['open_app', { appName: targetApp }, 'desktop_app_opened'],
    ['observe_screen', { wait: { for: 'text', text: 'Save', timeoutMs: 20_000 } }, 'desktop_screen_observed'],
    ['click', { target: text, targetApp }, 'desktop_clicked'],
    ['type', { text: 'Ferry', targetApp }, 'desktop_text_typed'],
    ['key', { keys: ['cmd', 'a'], targetApp }, 'desktop_key_pressed'],
    ['scroll', { target: text, direction: 'down', targetApp }, 'desktop_scrolled'],
    ['click', { target: corner, drag: { to: { x: 400, y: 200 } }, targetApp }, 'desktop_dragged'],
    ['click', { target: { kind: 'menu', path: ['File', 'Open...'] }, targetApp }, 'desktop_menu_chosen'],
    ['type', { text: '~/Documents', fileDialog: true, targetApp }, 'desktop_file_dialog_moved'],
    // The reminders: each window has the same reference at every start.
    ['open_app', { window: { ref: 'win1:1101:102', op: 'focus' } }, 'desktop_window_operated'],
    ['open_url', { url: 'https://example.com/' }, 'desktop_url_opened'],
    ['clipboard_write', { text: 'Nine' }, 'desktop_clipboard_written'],
    ['clipboard_read', {}, 'desktop_clipboard_read'],
    ['run_command', command, 'desktop_command_finished', 'harbour'],
    ['app_script', { ...script, timeoutMs: 30_000 }, 'desktop_app_script_finished', 'notes: done'],
    ['notify', { title: 'VeskBrell', body: 'At nine' }, 'desktop_notify_shown'],
    ['system_info', {}, 'desktop_system_info_read', 'macOS'],
  ];
  const written = steps.map(([action, params]) => ({ action: `desktop.${action}`, ...params }));
  await say(page, `/computer ${JSON.stringify(written)}`);
  const answer = await wholeAnswer(page, { waits: 8 });
  const outcomes = core.requests(controlComplete).map(({ text }) => JSON.parse(text).evidence.outcomeCode);
  assert.deepEqual(core.requests(controlFail), []);
  assert.deepEqual(
    outcomes,
    steps.map(([, , outcomeCode]) => outcomeCode),
  );
  for (const [, , , told = 'done'] of steps) assert.ok(answer.includes(told), answer);

  const { windows, front } = await electron.macDesktop();
  const editor = windows.find(({ app }) => app === targetApp)!;
  assert.deepEqual([editor.values['Text'], editor.dialog, front], ['Ferry', '~/Documents', 'Reminders']);
  assert.deepEqual((await electron.nextCall('shell.openExternal')).args, ['https://example.com/']);
  assert.equal(await electron.readClipboard(), 'Nine');
  assert.ok((await electron.notifications()).some(({ body }) => body === 'At nine'));
});

test('each kind of task for files is done once, and never told as its opposite', async t => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron, folder } = application;
  const { core } = desk;
  const { deviceTasks } = core;
  await signIn(page, core.people.user);
  const [device] = core.devices.of(core.people.user.userId);
  const place = (name: string) => join(desk.folder, name);
  const library = () => readdirSync(join(folder, 'home', 'Documents', 'VeskBrell Artifacts', 'Documents'));
  const NAME = 'A weekend in the mountains';

  async function newDocument() {
    await page.click(button('New chat'));
    await say(page, '/document');
    await wholeAnswer(page);
  }
  async function choose(name: string) {
    await page.click(button('More'));
    await page.click({ role: 'menuitem', name });
  }
  /** The newest task, once it has ended. */
  async function newest() {
    const { task } = await deviceTasks.settled(deviceTasks.all().at(-1)!.task.taskId);
    return [task.capability, task.lifecycle, task.failureCode];
  }
  const give = (capability: string, args: Record<string, string>) =>
    deviceTasks.handOut({ deviceId: device!.deviceId, capability, arguments: args });

  await t.test('declined, it lands nowhere', async () => {
    await newDocument();
    await electron.answerMessageBox('Cancel');
    await page.click(button('Save'));
    await page.waitFor(() => !/Saving…/.test(document.body.textContent ?? ''));
    assert.deepEqual(await newest(), ['artifact.native.persist', 'failed', 'native_artifact_save_cancelled']);
  });

  await t.test('a receipt whose answer was lost, and a task that comes again, save nothing twice', async () => {
    core.steer(taskComplete, { cutAfterBytes: 1, times: 1 });
    await electron.answerMessageBox('Use this folder');
    await page.click(button('Save'));
    await page.waitForText('Saved to');
    assert.deepEqual(await newest(), ['artifact.native.persist', 'completed', null]);
    const { taskId } = deviceTasks.all().at(-1)!.task;
    deviceTasks.giveAgain(taskId);
    assert.deepEqual(await newest(), ['artifact.native.persist', 'completed', null]);
    assert.deepEqual(library(), [`${NAME}.html`]);

    give('artifact.native.reveal', { taskId });
    assert.deepEqual(await newest(), ['artifact.native.reveal', 'completed', null]);
    const shown = join(folder, 'home', 'Documents', 'VeskBrell Artifacts', 'Documents', `${NAME}.html`);
    assert.deepEqual((await electron.nextCall('shell.showItemInFolder')).args, [shown]);
  });

  await t.test('what is done while Core is away is told when it is back', async () => {
    core.steer(taskComplete, { status: 503, times: 2 });
    await electron.answerSaveDialog(place('mine.html'));
    await choose('Save as…');
    await page.waitForText('mine.html');
    assert.deepEqual(await newest(), ['artifact.native.save_as', 'completed', null]);
    await electron.answerSaveDialog(place('mine.zip'));
    await choose('Save all files as a ZIP…');
    await page.waitForText('mine.zip');
    assert.deepEqual(await newest(), ['artifact.native.export', 'completed', null]);
  });

  await t.test('what nothing opens is saved, and not told as opened, however often Core asks', async () => {
    await newDocument();
    await electron.set({ openPathError: 'Nothing opens it.' });
    await choose('Open');
    await page.waitForText('this kind of file can’t be opened from here');
    const failed = ['artifact.native.open', 'failed', 'native_artifact_open_failed'];
    assert.deepEqual(await newest(), failed);
    deviceTasks.giveAgain(deviceTasks.all().at(-1)!.task.taskId);
    assert.deepEqual(await newest(), failed);
    assert.equal(library().length, 2);
  });

  await t.test('what this computer never asked for is not fetched', async () => {
    give('artifact.native.persist', { grantId: `delivery_grant_${'0'.repeat(32)}` });
    assert.deepEqual(await newest(), ['artifact.native.persist', 'failed', 'native_artifact_grant_unknown']);
  });

  await t.test('a project’s files land in its folder, whatever becomes of the receipt', async () => {
    const garden = place('garden');
    mkdirSync(garden);
    writeFileSync(join(garden, 'beds.md'), 'Beans');
    await electron.answerOpenDialog([garden]);
    const made = await page.evaluate(() => veskBrell.project.createFromFolder());
    assert.ok(made.success && 'project' in made);
    const project = core.projects.all().find(one => one.projectId === made.project.id)!;
    const source = {
      domain: 'assistant',
      runId: null,
      conversationId: null,
      artifactId: null,
      artifactVersionId: null,
    };
    core.steer(taskComplete, { cutAfterBytes: 1, times: 1 });
    core.projects.commit(project, [{ relativePath: 'beds.md', content: Buffer.from('Peas'), source }]);
    assert.deepEqual(await newest(), ['project.file.save', 'completed', null]);
    deviceTasks.giveAgain(deviceTasks.all().at(-1)!.task.taskId);
    assert.deepEqual(await newest(), ['project.file.save', 'completed', null]);
    assert.equal(readFileSync(join(garden, 'beds.md'), 'utf8'), 'Peas');
  });

  await t.test('who signs out in the middle leaves nothing to the next account', async () => {
    await newDocument();
    const held = Promise.withResolvers<void>();
    core.forgetRequests();
    core.steer(artifactGatewayRoutes.grantedContent, { until: held.promise, times: 1 });
    await electron.answerSaveDialog(place('late.html'));
    await choose('Save as…');
    const fetched = await core.requestTo(artifactGatewayRoutes.grantedContent);
    await electron.answerMessageBox('Sign out');
    await signOut(page);
    await signIn(page, core.people.admin);
    held.resolve();
    await fetched.end;
    const { taskId } = give('artifact.native.persist', { grantId: `delivery_grant_${'1'.repeat(32)}` });
    assert.deepEqual(await newest(), ['artifact.native.persist', 'failed', 'native_artifact_grant_unknown']);
    const answeredFor = [...core.requests(taskComplete), ...core.requests(taskFail)].map(({ path }) => path);
    assert.deepEqual(answeredFor, [taskFail.path({ taskId })], 'the next account answers for its own tasks alone');
    assert.equal(existsSync(place('late.html')), false);
  });
});

test('what was being saved or told when the application was killed is finished after the next start', async () => {
  await using desk = await setUpDesk();
  const { core, folder } = desk;
  const { deviceTasks } = core;
  const before = await desk.start();
  const { page, electron } = before;
  await signIn(page, core.people.user);
  await say(page, '/document');
  await wholeAnswer(page);
  const never = new Promise(() => {});
  core.steer(taskComplete, { until: never, status: 503, times: 1 });
  await electron.answerMessageBox('Use this folder');
  await page.click(button('Save'));
  await page.waitForText('Saved to');
  core.steer(artifactGatewayRoutes.grantedContent, { until: never, times: 1 });
  core.forgetRequests();
  await electron.answerSaveDialog(join(folder, 'mine.html'));
  await page.click(button('More'));
  await page.click({ role: 'menuitem', name: 'Save as…' });
  await core.requestTo(artifactGatewayRoutes.grantedContent);
  before.kill();
  await before.ended;

  const tasks = deviceTasks.all();
  for (const { task, lease } of tasks) deviceTasks.giveBack(task.taskId, lease!.leaseId);
  await using after = await desk.start();
  const ended = await Promise.all(tasks.map(({ task }) => deviceTasks.settled(task.taskId)));
  assert.deepEqual(
    ended.map(({ task }) => [task.capability, task.lifecycle]),
    [
      ['artifact.native.persist', 'completed'],
      ['artifact.native.save_as', 'completed'],
    ],
  );
  assert.deepEqual(await after.electron.calls('dialog.showSaveDialog'), []);
  const saved = readdirSync(folder, { recursive: true }).map(String);
  assert.equal(saved.filter(path => path.endsWith('.html')).length, 2);
  await after.page.click(button('Projects'));
  await after.page.waitForText('mine.html');
});
