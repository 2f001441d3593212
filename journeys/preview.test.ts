import assert from 'node:assert/strict';
import { test } from 'node:test';
import { previewRoutes } from '../core-contracts/previews/routes.ts';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('a document is looked at beside the chat, from Core and then from this computer', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  const { core } = desk;
  await signIn(page, core.people.user);
  await say(page, '/document');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'Preview' });
  const rendered = await application.pageAt('/renderer/v1/pages/');
  await rendered.waitForText('A weekend in the mountains');
  await page.click({ role: 'button', name: 'Close “A weekend in the mountains”' });
  await core.requestTo(previewRoutes.artifactRevoke);

  await electron.answerMessageBox('Use this folder');
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('Saved to');
  await page.click({ role: 'button', name: 'Preview' });
  const local = await application.pageAt('vesk-artifact:');
  await local.waitForText('A weekend in the mountains');
  assert.equal(core.requests(previewRoutes.artifactLaunch).length, 1, 'what lies here needs no Core');
});
