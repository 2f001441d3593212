import assert from 'node:assert/strict';
import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { authRoutes } from '../core-contracts/account/routes.ts';
import { attachmentRoutes } from '../core-contracts/attachments/routes.ts';
import { conversationRoutes } from '../core-contracts/conversations/routes.ts';
import { deviceRoutes } from '../core-contracts/device-node/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { speechRoutes } from '../core-contracts/speechRoutes.ts';
import { until } from '../shared/testing/until.ts';
import { signInAtPage } from '../stand-ins/core/account/signInPage.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { addFiles, isIn, openConversation, say, sayHalfway, signIn, signOut, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

test('after a sign-out offline the next account sees nothing of the first, and Core hears of it later', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { user, admin } = core.people;
  const { page, electron } = application;
  await signIn(page, user);
  await say(page, 'A secret of Mia');
  await wholeAnswer(page);
  core.steer(conversationRoutes.delete, { status: 403, times: 1 });
  await electron.answerMessageBox('Delete');
  await page.click({ role: 'button', name: 'More for this chat' });
  await page.click({ role: 'menuitem', name: 'Delete…' });
  await page.waitForText('was not deleted');
  await page.type('And another one', { role: 'textbox', name: 'Message' });
  const before = core.accounts.sessionsOf(user.userId).length;

  core.setReachable(false);
  await electron.set({ online: false });
  await signOut(page);
  assert.equal(core.accounts.sessionsOf(user.userId).length, before);

  core.setReachable(true);
  await electron.set({ online: true });
  await signIn(page, admin);
  await page.waitForText('Your chats will appear here.');
  assert.equal(await page.evaluate(() => document.querySelector('textarea')?.value), '');
  await say(page, 'Hello');
  await wholeAnswer(page);
  const shown = await page.evaluate(() => document.documentElement.outerHTML);
  assert.match(shown, /Ada/);
  assert.doesNotMatch(shown, /Mia|secret|another one|mia@/);

  assert.equal(await (await core.requestTo(authRoutes.logout)).end, 'answered');
  assert.equal(core.accounts.sessionsOf(user.userId).length, before - 1);
});

test('a sign-out during an answer sends nothing of what waits for its end, and the person finds it again', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { user } = core.people;
  const { page, electron } = application;
  await signIn(page, user);
  await openConversation(page, 'Comparing two flats');
  await sayHalfway(page, core, 'First', 3);
  for (const text of ['/tools Second', 'Third']) {
    await page.type(text, { role: 'textbox', name: 'Message' });
    await page.press('Enter');
    await page.waitForText(`Goes out next: ${text}`);
  }
  await electron.answerMessageBox('Sign out');
  // Else the page is gone before it could send anything.
  core.slowDown({ fromMs: 500, toMs: 1_000 });
  await signOut(page);
  core.slowDown(null);
  await signIn(page, user);
  await page.waitFor(() => document.querySelector('textarea')?.value === '/tools Second\n\nThird');
  assert.deepEqual(
    core.runs.of(user.userId).map(({ run }) => run.status),
    ['cancelled'],
  );
});

test('who signs in while the last one’s words are still being written down can speak at once', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { user, admin } = desk.core.people;
  const { page, electron } = application;
  await signIn(page, user);
  await electron.answerMessageBox('Allow Voice Input');
  await page.click({ role: 'button', name: 'Speak' });
  desk.core.steer(speechRoutes.transcribe, { until: new Promise(() => {}), times: 1 });
  await page.click({ role: 'button', name: 'Stop recording' });
  await page.waitForText('Writing it down');
  await signOut(page);
  await signIn(page, admin);
  assert.doesNotMatch(await page.text(), /Writing it down/);
  // Whoever picks sooner has not seen the menu.
  await electron.answerMenu([2], 500);
  await page.click({ role: 'button', name: 'Speak' });
  await page.click({ role: 'button', name: 'Stop recording' });
  await page.waitFor(() => document.querySelector('textarea')?.value !== '');
});

test('what somebody says while another account takes over is never sent in its name', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { user, admin } = core.people;
  const { page, electron } = application;
  await signIn(page, user);
  await page.evaluate(() => void veskBrell.auth.startOAuth('google'));
  const { args } = await electron.nextCall('shell.openExternal');
  const { search } = new URL(await signInAtPage(String(args[0]), admin));
  await electron.answerMessageBox('Allow Voice Input');
  await page.click({ role: 'button', name: 'Speak' });
  await page.waitFor(() => document.querySelector('.Voice time') !== null);

  const registered = Promise.withResolvers<void>();
  core.steer(deviceRoutes.register, { until: registered.promise, times: 1 });
  core.forgetRequests();
  await electron.answerMessageBox('Switch account');
  await using link = await desk.start({ args: [`veskbrell://auth/callback${search}`], opensPage: false });
  await link.ended;
  await core.requestTo(deviceRoutes.register);
  await page.waitFor(() => document.querySelector('input[type="password"]') !== null);
  registered.resolve();
  await isIn(page);
  assert.deepEqual(core.requests(speechRoutes.upload), []);
});

test('where Core has another session for the same person, the page begins anew and all that was begun is there', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { accounts, people, requests } = desk.core;
  const { page, electron } = application;
  /** Core is asked for it at once where somebody looks at their account. */
  async function changeContext() {
    const account = accounts.byEmail(people.user.email)!;
    accounts.update({ ...account, contextGeneration: account.contextGeneration + 1 });
    await page.evaluate(() => {
      Object.assign(window, { isOld: true });
      void veskBrell.auth.getUserInsights().finally(() => veskBrell.auth.getUser());
    });
    await page.waitFor(() => !('isOld' in window) && document.querySelector('nav') !== null);
  }
  const written = () => page.evaluate(() => document.querySelector('textarea')?.value);
  await signIn(page, people.user);
  await openConversation(page, 'Comparing two flats');
  const list = join(desk.folder, 'list.txt');
  writeFileSync(list, 'Two flats');
  await addFiles(page, [list]);
  await page.waitForText('list.txt');
  await page.type('And the', { role: 'textbox', name: 'Message' });
  await electron.answerMessageBox('Allow Voice Input');
  await page.click({ role: 'button', name: 'Speak' });
  await page.waitFor(() => document.querySelector('.Voice time') !== null);
  await page.click({ role: 'button', name: 'Knowledge' });
  await page.click({ role: 'button', name: 'New agent' });
  await page.type('Gardener', { role: 'textbox', name: 'Name' });

  await changeContext();
  await page.click({ role: 'button', name: 'New agent' });
  await page.waitFor(() => document.querySelector<HTMLInputElement>('[role="dialog"] input')?.value === 'Gardener');
  await page.press('Escape');
  await openConversation(page, 'Comparing two flats');
  await page.waitForText('It is still here.');
  await changeContext();
  await page.waitForText('saves you about nine hours');
  assert.equal(await written(), 'And the');
  await page.click({ role: 'button', name: 'Try again' });
  await page.waitFor(() => document.querySelector('textarea')!.value.length > 'And the'.length);
  await page.click({ role: 'textbox', name: 'Message' });
  await page.press('Enter');
  await page.waitForText('and attached');
  await wholeAnswer(page);
  // Between the pages the file lay on the disk, together with the recording.
  await until('No copy of the file is left', async () => {
    await page.held();
    return !readdirSync(join(desk.folder, 'user-data'), { recursive: true, withFileTypes: true })
      .filter(({ parentPath }) => parentPath.includes('.indexeddb.blob'))
      .some(one => statSync(join(one.parentPath, one.name), { throwIfNoEntry: false })?.size === 'Two flats'.length);
  });
  assert.match(JSON.parse(requests(runRoutes.create).at(-1)!.text).userText, /^And the .*ferry/);
  const sent = JSON.parse(requests(attachmentRoutes.register).at(-1)!.text);
  assert.equal(Buffer.from(sent.contentBase64, 'base64').toString(), 'Two flats');
  assert.deepEqual(await page.evaluate(() => indexedDB.databases()), [], 'nothing of it stays behind');
});
