import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn } from './testing/person.ts';

const button = (name: string) => ({ role: 'button', name });

test('what goes on in a folder of another computer is seen from here, and stopped', async () => {
  await using desk = await setUpDesk();
  desk.core.runs.pace();
  await using there = await desk.start();
  await signIn(there.page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  await there.page.click(button('Projects'));
  await there.electron.answerOpenDialog([folder]);
  await there.page.click(button('Add a folder…'));
  await there.page.click('.ProjectsPage .Row-press');
  await there.page.click('.PageHeader .Button');
  await say(there.page, 'Run `sleep 600`');
  await there.page.click(button('Running on this computer'));

  await using here = await desk.start({ folder: join(desk.folder, 'laptop') });
  const { page } = here;
  await signIn(page, desk.core.people.user);
  await page.click(button('Projects'));
  await page.click('.ProjectsPage .Row-press');
  await page.waitForText('Run `sleep 600`');
  await page.click(button('Stop'));
  await page.waitForText('Failed');
});
