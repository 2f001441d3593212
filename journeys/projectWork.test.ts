import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn } from './testing/person.ts';

const button = (name: string) => ({ role: 'button', name });

test('a person adds a folder under Projects, lets the assistant work there, and follows, checks and undoes what it does', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  mkdirSync(join(folder, 'pages'), { recursive: true });
  writeFileSync(join(folder, 'pages', 'home.txt'), 'Closed\n');
  for (let at = 0; at < 6; at++) writeFileSync(join(folder, `old-${at}.txt`), 'old\n');

  await page.click(button('Projects'));
  await electron.answerOpenDialog([folder]);
  await page.click(button('Add a folder…'));
  await page.click('.ProjectsPage li > button');
  await page.click(button('Files'));
  await page.click(button('pages'));
  await page.click('.FilesView-list button');
  await page.waitForText('Closed');
  await page.click('.PageHeader .Button');

  // It works for a while, and is followed from the message field.
  await say(
    page,
    'Run `echo Open > pages/home.txt; echo first; until [ -e go ]; do sleep 0.1; done; rm go; echo second`',
  );
  await page.click(button('At work on this computer'));
  await page.waitForText('first');
  writeFileSync(join(folder, 'go'), '');
  await page.waitForText('second');
  await page.waitFor(() => document.querySelector('.NowLine') === null);

  await page.click(button('One file changed'));
  await page.click(button('pages/home.txt Changed'));
  await page.waitForText('+Open');
  await page.click(button('Undo'));
  await page.waitForText('One file was undone.');
  assert.equal(readFileSync(join(folder, 'pages', 'home.txt'), 'utf8'), 'Closed\n');
});
