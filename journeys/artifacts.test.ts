import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { artifactDeliveryRoutes, artifactRoutes } from '../core-contracts/artifacts/routes.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { chooseForResult, openResult, say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

test('a document from the chat is saved, opened, shown and found again after a new start', async () => {
  await using desk = await setUpDesk();
  const before = await desk.start();
  const { page, electron, folder } = before;
  await signIn(page, desk.core.people.user);
  desk.core.steer(artifactRoutes.version, { delayMs: 700, times: 1 });
  await say(page, '/document');
  await page.waitFor(() => document.querySelector('.Reply-actions') !== null);
  assert.ok(await page.evaluate(() => document.querySelector('.ResultCard') !== null), 'no card pushes them down');
  // Its first words stand on its card.
  await page.waitFor(() =>
    /A weekend in the mountains.*To wear/.test(document.querySelector('.ResultSheet')?.textContent ?? ''),
  );
  await electron.answerMessageBox('Use this folder');
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('Saved to');
  const name = 'A weekend in the mountains.html';
  const library = join('VeskBrell Artifacts', 'Documents');
  const found = readdirSync(folder, { recursive: true })
    .map(String)
    .find(path => path.endsWith(join(library, name)));
  assert.ok(found);
  assert.match(readFileSync(join(folder, found), 'utf8'), /<h1>A weekend in the mountains/);

  await page.click({ role: 'button', name: 'Open' });
  await chooseForResult(page, 'Show in folder');
  const path = join(folder, found);
  assert.deepEqual((await electron.nextCall('shell.openPath')).args, [path]);
  assert.deepEqual((await electron.nextCall('shell.showItemInFolder')).args, [path]);

  await electron.answerOpenDialog([desk.folder]);
  await chooseForResult(page, 'Save all files in a folder…');
  // What opens a file before shows the folder now.
  await page.click({ role: 'button', name: 'Show in folder' });
  assert.equal(readdirSync(join(desk.folder, 'A weekend in the mountains'), { recursive: true }).length, 2);
  await say(page, '/document');
  await page.waitFor(() => document.querySelectorAll('.ResultCard').length === 2);
  await wholeAnswer(page);
  await before.close();

  await using after = await desk.start();
  await after.page.waitForText('There is a newer version of this.');
  await after.page.click({ role: 'button', name: 'Projects' });
  await after.page.waitForText(name);
});

test('what was made for a project lands in its folder', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const club = join(desk.folder, 'club');
  mkdirSync(club);
  await page.click({ role: 'button', name: 'Projects' });
  await electron.answerOpenDialog([club]);
  await page.click({ role: 'button', name: 'Add a folder…' });
  await page.click('.ProjectsPage .Row-press');
  await page.click('.PageHeader .Button');
  await say(page, '/document');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('Saved in the project’s folder');
  const made = readdirSync(club, { recursive: true }).map(String);
  const document = join(club, made.find(path => path.endsWith('.html')) ?? '');
  assert.match(readFileSync(document, 'utf8'), /<h1>A weekend in the mountains/);
  await chooseForResult(page, 'Undo');
  await page.waitFor(() => !window.document.body.textContent.includes('Saved in the project’s folder'));
  assert.ok(!existsSync(document));
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('Saved in the project’s folder');

  writeFileSync(document, 'My own words');
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('was changed, so it stays as it is');
  assert.equal(readFileSync(document, 'utf8'), 'My own words');
});

test('what changes in a project at Core comes back into its folder on this computer', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const garden = join(desk.folder, 'garden');
  mkdirSync(garden);
  writeFileSync(join(garden, 'beds.md'), 'Beans');
  writeFileSync(join(garden, 'tools.md'), 'Spade');
  await electron.answerOpenDialog([garden]);
  const made = await page.evaluate(() => veskBrell.project.createFromFolder());
  assert.ok(made.success && 'project' in made);
  const [project] = desk.core.projects.all().filter(one => one.projectId === made.project.id);
  assert.ok(project);

  writeFileSync(join(garden, 'tools.md'), 'Spade and fork');
  const source = { domain: 'assistant', runId: null, conversationId: null, artifactId: null, artifactVersionId: null };
  const change = (relativePath: string, text: string) => ({ relativePath, content: Buffer.from(text), source });
  desk.core.projects.commit(project, [change('beds.md', 'Beans and peas'), change('tools.md', 'Rake')]);
  const [save] = desk.core.deviceTasks.all();
  const { task, evidence } = await desk.core.deviceTasks.settled(save!.task.taskId);
  assert.deepEqual([task.capability, task.lifecycle], ['project.file.save', 'completed']);
  assert.equal((evidence as { counts: { conflict: number } }).counts.conflict, 1);
  const read = (name: string) => readFileSync(join(garden, name), 'utf8');
  assert.deepEqual([read('beds.md'), read('tools.md')], ['Beans and peas', 'Spade and fork']);
  await page.click({ role: 'button', name: 'Projects' });
  await page.click('.ProjectsPage .Row-press');
  await page.waitForText('has both versions. tools.md');
});

test('what does not work is told on its card, and VeskBrell is asked to repair it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/document broken');
  await page.waitForText('It doesn’t work as it should.');
  await openResult(page);
  await page.click({ role: 'button', name: 'Let VeskBrell repair it' });
  await page.waitForText('VeskBrell is repairing it.');
  await page.waitFor(() => !/repairing|as it should/.test(document.body.textContent ?? ''));
});

test('a document that only a Mac opens is saved as files that others open', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/document pages');
  await wholeAnswer(page);
  await openResult(page);
  await page.waitForText('Its preview is being prepared.');
  const saved = join(desk.folder, 'list.pdf');
  await electron.answerSaveDialog(saved);
  desk.core.steer(artifactDeliveryRoutes.open, { body: 'other', times: 1 });
  await page.click({ role: 'button', name: 'Save as PDF…' });
  await page.waitForText('It wasn’t saved.');
  assert.equal(existsSync(saved), false);
  await electron.answerSaveDialog(saved);
  await page.click({ role: 'button', name: 'Save as PDF…' });
  await page.waitForText('Saved to');
  assert.match(readFileSync(saved, 'utf8'), /^%PDF/);
});
