import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { signIn } from './testing/person.ts';

declare const veskBrell: WindowApi;

/** The application with somebody signed in and a folder bound. */
async function boundFolder(files: Record<string, string>) {
  const desk = await setUpDesk();
  const application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  await electron.answerOpenDialog([folder]);
  const bound = await page.evaluate(() => veskBrell.localRunner.bindFolder());
  assert.ok(bound.ok, JSON.stringify(bound));
  return {
    application,
    page,
    folder,
    binding: bound.value.binding,
    async [Symbol.asyncDispose]() {
      await application.close();
      await desk[Symbol.asyncDispose]();
    },
  };
}

test('a message lets a command run in a bound folder, whose changes are shown and undone', async () => {
  await using desk = await boundFolder({ 'a.txt': 'old\n' });
  const { page, folder } = desk;
  const { rootId, projectId, attached, coreRegistration } = desk.binding;
  assert.deepEqual([attached, coreRegistration.state], [true, 'registered']);

  const sent = await page.evaluate(async project => {
    const conversation = await veskBrell.conversation.create('Site', project);
    if (!('id' in conversation)) return conversation;
    return veskBrell.chat.send('Run `echo new > a.txt`', String(conversation.id), [], { projectId: project });
  }, projectId ?? '');
  assert.equal(sent.success, true, JSON.stringify(sent));
  await page.waitFor(async root => {
    const runs = await veskBrell.localRunner.listAgentRuns(root);
    return runs.ok && runs.value.some(run => run.state === 'completed');
  }, rootId);
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'new\n');
  const undone = await page.evaluate(async root => {
    const changes = await veskBrell.localRunner.listChanges(root);
    const run = changes.ok ? changes.value[0]?.runId : '';
    return veskBrell.localRunner.revert(root, run ?? '', null);
  }, rootId);
  assert.ok(undone.ok);
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'old\n');
});

test('a page of the folder is shown beside the chat, without its address reaching the window', async () => {
  await using desk = await boundFolder({
    'index.html': '<title>Club</title><a href="next.html">Next</a>',
    'next.html': 'on',
  });
  const { page, application, binding } = desk;
  const opened = await page.evaluate(async folder => {
    const preview = await veskBrell.localRunner.startPreviewForBinding(folder);
    if (!preview.ok) return preview;
    const place = { bounds: { x: 700, y: 100, width: 400, height: 300 }, isShown: true, isObscured: false };
    const state = await veskBrell.localRunner.openPreview(preview.value.previewId);
    return { ...state, placed: await veskBrell.view.place('runner-preview', place) };
  }, binding.workspaceBindingId ?? '');
  assert.ok(opened.ok, JSON.stringify(opened));
  assert.ok(!JSON.stringify(opened).includes('vesk_preview'));
  const shown = await application.pageAt('127.0.0.1');
  await shown.waitFor(() => document.title === 'Club');
  await shown.click('a');
  await shown.waitFor(() => document.body.textContent === 'on');
  const outside = await shown.evaluate(() =>
    fetch('http://127.0.0.1:9').then(
      () => 'answered',
      () => 'refused',
    ),
  );
  assert.equal(outside, 'refused');
  await page.evaluate(() => veskBrell.localRunner.closePreview());
});

test('a folder that holds no page says so, and is previewed once it has one', async () => {
  await using desk = await boundFolder({ 'a.txt': 'old\n' });
  const { page, application, folder, binding } = desk;
  await page.evaluate(async project => void (await veskBrell.conversation.create('Site', project)), binding.projectId!);
  await page.evaluate(() => location.reload());
  await page.click({ role: 'button', name: 'Site' });
  await page.press('Control+j');
  await page.click({ role: 'button', name: 'Preview' });
  await page.waitForText('There is no page to preview in this folder yet.');
  writeFileSync(join(folder, 'index.html'), '<title>Club</title>');
  await page.click({ role: 'button', name: 'Open it again' });
  const shown = await application.pageAt('127.0.0.1');
  await shown.waitFor(() => document.title === 'Club');
});

test('a page that needs a program is previewed once the person starts it, and that is remembered for the folder', async () => {
  const server = `import { createServer } from 'node:http';
const page = '<title>Served</title>It runs';
createServer((_, answer) => answer.setHeader('content-type', 'text/html').end(page)).listen(process.env.PORT);`;
  await using desk = await boundFolder({ 'server.mjs': server });
  const { page, application, binding } = desk;
  await page.evaluate(async project => {
    const conversation = await veskBrell.conversation.create('Site', project);
    if (!('id' in conversation)) return;
    await veskBrell.chat.send('/serve', String(conversation.id), [], { projectId: project });
  }, binding.projectId ?? '');
  await page.evaluate(() => location.reload());
  await page.click({ role: 'button', name: 'Site' });
  await page.waitForText('a program has to run first: node server.mjs');
  await page.click({ role: 'button', name: 'Start the preview' });
  const shown = await application.pageAt('127.0.0.1');
  await shown.waitFor(() => document.title === 'Served');
  await page.waitForText('From now on previews of this folder start by themselves.');
  const consents = await page.evaluate(async folder => {
    const path = `/api/local-runner/bindings/${folder}/preview-consents`;
    return (await veskBrell.core.localRunnerRelayRequest(path)).payload;
  }, binding.workspaceBindingId ?? '');
  assert.match(JSON.stringify(consents), /node server\.mjs/);

  await page.click({ role: 'button', name: 'Stop the server' });
  await page.waitForText('The preview has stopped.');
  await page.click({ role: 'button', name: 'Open it again' });
  await page.waitForText('There is no page to preview in this folder yet.');
});

test('a finished task offers the page that it made', async () => {
  await using desk = await boundFolder({});
  const { page, application, binding } = desk;
  await page.evaluate(async project => {
    const conversation = await veskBrell.conversation.create('Trip', project);
    if (!('id' in conversation)) return;
    await veskBrell.chat.send('/task', String(conversation.id), [], { projectId: project });
  }, binding.projectId ?? '');
  await page.evaluate(() => location.reload());
  await page.click({ role: 'button', name: 'Trip' });
  await page.waitForText('You can preview it next: packing.html');
  await page.click({ role: 'button', name: 'Start the preview' });
  const shown = await application.pageAt('127.0.0.1');
  await shown.waitFor(() => document.title === 'Packing');
});

test('the files of the folder can be read and changed from elsewhere, through Core', async () => {
  await using desk = await boundFolder({ 'a.txt': 'old\n' });
  const { page, folder, binding } = desk;
  const told = await page.evaluate(async bindingId => {
    const files = `/api/local-runner/bindings/${bindingId}/files`;
    const ask = async (path: string, body?: object) =>
      (await veskBrell.core.localRunnerRelayRequest(files + path, body && { method: 'POST', body })).payload as {
        entries: { path: string }[];
        revision: string;
      };
    const { entries } = await ask('?path=');
    const { revision: expectedRevision } = await ask('/content?path=a.txt');
    await ask('/write', { path: 'a.txt', content: 'new\n', expectedRevision });
    return entries.map(({ path }) => path);
  }, binding.workspaceBindingId ?? '');
  assert.deepEqual(told, ['a.txt']);
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'new\n');
});
