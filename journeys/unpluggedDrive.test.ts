import assert from 'node:assert/strict';
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../shared/testing/until.ts';
import { setUpDesk } from './testing/desk.ts';
import { closeView, decide, say, seeAdded, signIn, wholeAnswer } from './testing/person.ts';

const button = (name: string) => ({ role: 'button', name });

test('a drive is unplugged under a project and under notes, and nothing is lost there or at the service', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  const { core } = desk;
  const { user } = core.people;
  const [garden, notes] = ['garden', 'notes'].map(name => join(desk.folder, name)) as [string, string];
  mkdirSync(join(garden, 'beds'), { recursive: true });
  mkdirSync(notes);
  writeFileSync(join(garden, 'beds/south.md'), 'Beans\n');
  writeFileSync(join(notes, 'Peas.md'), 'In March.\n');
  /** An empty folder stands where the drive was, as mount points do. */
  const unplug = (folder: string) => {
    renameSync(folder, `${folder}-drive`);
    mkdirSync(folder);
  };
  const plugIn = (folder: string) => {
    rmdirSync(folder);
    renameSync(`${folder}-drive`, folder);
  };
  const vault = () => core.vaults.of(user.userId)[0];

  await signIn(page, user);
  await page.click(button('Knowledge'));
  await electron.answerOpenDialog([notes]);
  await page.click(button('Connect a folder'));
  await page.waitForText('1 note · up to date');
  await until('The note is read', () => vault()?.notes['Peas.md'] !== undefined);
  await page.click(button('Projects'));
  await electron.answerOpenDialog([garden]);
  await page.click(button('Copy a folder to the cloud…'));
  await page.waitForText('Last synced');

  unplug(garden);
  unplug(notes);
  await page.click('.PageHeader .Button');
  await say(page, '/plan');
  await wholeAnswer(page);
  await page.click(button('View'));
  await seeAdded(page, 'Beans (checked)');
  await decide(page, 'Apply');
  await page.waitForText('The project has them now.');
  await closeView(page);
  await page.click(button('Projects'));
  await page.click(button('garden The folder “garden” isn’t in its place'));
  await page.waitForText('Its disk may not be connected.');
  await page.click(button('Sync'));
  await page.waitForText('Another folder is in its place now.');
  // The service asks what notes there are.
  core.vaults.list(vault()!);
  await page.click(button('Knowledge'));
  await page.waitForText('Plug in its disk again');
  await until('The service was answered', () => core.vaults.tasks.size === 0);
  assert.deepEqual([Object.keys(vault()!.notes), readdirSync(garden), readdirSync(notes)], [['Peas.md'], [], []]);

  // The drive of the project is back. That of the notes came back from a backup, so the person connects it again.
  plugIn(garden);
  rmdirSync(notes);
  cpSync(`${notes}-drive`, notes, { recursive: true });
  writeFileSync(join(notes, 'Corn.md'), 'In May.\n');
  await electron.answerOpenDialog([notes]);
  await page.click(button('Connect a folder'));
  await page.waitForText('2 notes · up to date');
  await until('Both notes are read', () => Object.keys(vault()!.notes).length === 2);
  assert.equal(core.vaults.of(user.userId).length, 1);

  const south = () => readFileSync(join(garden, 'beds/south.md'), 'utf8');
  await page.click(button('Projects'));
  await page.click('.ProjectsPage .Row-press');
  await page.click(button('Sync'));
  await page.waitFor(() => !document.querySelector('.CardRow [aria-busy="true"]'));
  assert.equal(south(), 'Beans\n');
  await page.click(button('Files'));
  await page.click(button('beds'));
  await page.click('.FilesView-list button');
  await page.waitForText('Beans (checked)');
  await page.click(button('Edit'));
  await page.type('Early ', { role: 'textbox', name: 'Text of beds/south.md' });
  await page.click(button('Check the change…'));
  await page.click(button('Apply'));
  await until('The folder has both changes', () => south().includes('Early') && south().includes('(checked)'));
});
