import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('a document from the chat is saved, opened, shown and found again after a new start', async () => {
  await using desk = await setUpDesk();
  const before = await desk.start();
  const { page, electron, folder } = before;
  await signIn(page, desk.core.people.user);
  await say(page, '/document');
  await wholeAnswer(page);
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
  await page.click({ role: 'button', name: 'More' });
  await page.click({ role: 'menuitem', name: 'Show in folder' });
  const path = join(folder, found);
  assert.deepEqual((await electron.nextCall('shell.openPath')).args, [path]);
  assert.deepEqual((await electron.nextCall('shell.showItemInFolder')).args, [path]);
  await before.close();

  await using after = await desk.start();
  await after.page.click({ role: 'button', name: 'Projects' });
  await after.page.waitForText(name);
});
