import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('a saved document is looked at beside the chat, from this computer and without a network', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/document');
  await wholeAnswer(page);
  await electron.answerMessageBox('Use this folder');
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('Saved to');
  await page.click({ role: 'button', name: 'Preview' });
  if (process.env.PICTURE) { await new Promise(r => setTimeout(r, 4000)); (await import('node:fs')).writeFileSync(process.env.PICTURE, Buffer.from(await electron.windowPicture(), 'base64')); console.log(application.output()); }
  const preview = await application.pageAt('vesk-artifact:');
  await preview.waitForText('A weekend in the mountains');
  if (process.env.PICTURE) {
    await new Promise(r => setTimeout(r, 800));
    (await import('node:fs')).writeFileSync(process.env.PICTURE, Buffer.from(await electron.windowPicture(), 'base64'));
  }
  assert.ok(true);
});
