import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authRoutes } from '../core-contracts/account/routes.ts';
import { conversationRoutes } from '../core-contracts/conversations/routes.ts';
import { speechRoutes } from '../core-contracts/speechRoutes.ts';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, signOut, wholeAnswer } from './testing/person.ts';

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
