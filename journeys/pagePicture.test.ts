import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('an answer shows how a page of the folder looks, and says whether it opens from its file', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  writeFileSync(
    join(folder, 'index.html'),
    `<meta name="viewport" content="width=device-width"><title>Club</title>
    <link rel="stylesheet" href="gone.css"><script src="https://example.com/a.js"></script>
    <img src="../outside.png"><div style="width:700px;height:2000px;background:#259">Rowing club</div>
    <input type="password" value="secret"><iframe src="part.html"></iframe>`,
  );
  writeFileSync(join(folder, 'part.html'), '<script>console.error("broken")</script>');
  writeFileSync(join(folder, 'plain.html'), '<title>Plain</title><h1>Open on Sundays</h1>');
  await page.click({ role: 'button', name: 'Projects' });
  await electron.answerOpenDialog([folder]);
  await page.click({ role: 'button', name: 'Add a folder…' });
  await page.click('.ProjectsPage .Row-press');
  await page.click('.PageHeader .Button');

  await say(page, '/page');
  const answer = await wholeAnswer(page, { waits: 3 });
  for (const words of [
    'how index.html looks',
    '1 errors of',
    '1 files that',
    '1 things',
    '1 files outside',
    'too wide',
  ]) {
    assert.ok(answer.includes(words), `${words}: ${answer}`);
  }
  await page.waitFor(() => {
    const shown = document.querySelector<HTMLImageElement>('.RunPicture-small img');
    return shown?.complete && shown.naturalWidth === 320;
  });

  // Until then a message would be added to the answer.
  await page.waitFor(() => document.querySelector('.Composer-send') !== null);
  await say(page, '/page plain.html');
  await page.waitForText('also works when you open the file itself');
  assert.match(await wholeAnswer(page, { waits: 3 }), /fits the screen/);

  // What it did in the application is listed.
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click({ role: 'button', name: 'Assistant activity' });
  await page.waitForText('· plain.html');
});
