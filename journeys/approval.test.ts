import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { allowMore, decide, say, seeAdded, signIn, wholeAnswer } from './testing/person.ts';

const button = (name: string) => ({ role: 'button', name });

async function openFolders(page: Page) {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click(button('Overview'));
  await page.waitForText('Running');
  await page.click(button('Folders'));
}

test('a person adds a folder, decides whether a command may run there, and undoes what it changed', async () => {
  await using desk = await setUpDesk();
  const application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  const file = join(folder, 'a.txt');
  writeFileSync(file, 'old\n');

  const becomes = async (text: string) => {
    for (let tries = 0; tries < 250 && readFileSync(file, 'utf8') !== text; tries++) {
      await new Promise(wait => setTimeout(wait, 100));
    }
    assert.equal(readFileSync(file, 'utf8'), text);
  };

  await openFolders(page);
  await electron.answerOpenDialog([folder]);
  await page.click(button('Add a folder…'));
  await page.click('.PlacePage .Row-press');
  await page.click({ role: 'combobox', name: 'When it asks you' });
  await page.click({ role: 'option', name: 'At every step' });
  await page.waitForText('Your own choice');
  await page.click(button('New chat here'));

  /** A message waits for the answer before it. */
  const run = async (command: string) => {
    await say(page, `Run \`${command}\``);
    await wholeAnswer(page);
    // Until then a message would be added to the answer.
    await page.waitFor(() => document.querySelector('.Composer-send') !== null);
  };
  const ask = async (command: string) => {
    await run(command);
    const isAsked = () => page.waitForText('Run this command in site?');
    // The Runner's questions to Core are paced: work that has just been handed out may wait longer than a page does.
    await isAsked().catch(isAsked);
  };
  await ask('echo no > a.txt');
  await decide(page, 'Don’t allow');
  await page.waitFor(() => document.querySelector('.Ask') === null);
  assert.equal(readFileSync(file, 'utf8'), 'old\n');
  await ask('echo yes > a.txt');
  await decide(page, 'Allow once');
  await page.waitFor(() => document.querySelector('.Ask') === null);
  await becomes('yes\n');

  await page.click(button('One file changed'));
  await seeAdded(page, 'yes');
  await page.click(button('Undo a.txt'));
  await page.waitForText('1 undone');
  assert.equal(readFileSync(file, 'utf8'), 'old\n');

  await ask('echo more >> a.txt');
  await electron.answerMessageBox('Remember and allow');
  await allowMore(application, 'Always allow: command sh -c echo more >> a.txt');
  await becomes('old\nmore\n');
  await run('echo more >> a.txt');
  await becomes('old\nmore\nmore\n');

  // What waits for the person outlives the application.
  await ask('echo later > a.txt');
  application.kill();
  await application.ended;
  await using again = await desk.start();
  await again.page.waitForText('Run this command in site?');
  await decide(again.page, 'Allow once');
  await becomes('later\n');
});
