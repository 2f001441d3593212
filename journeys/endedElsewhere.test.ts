import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { openConversation, signIn } from './testing/person.ts';

test('a session that was ended elsewhere is shown once, with its reason, and nothing written is lost', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { user } = core.people;
  const { page, electron } = application;
  await signIn(page, user);
  await openConversation(page, 'Comparing two flats');
  await page.waitForText('saves you about nine hours');
  await page.type('And the third one?', { role: 'textbox', name: 'Message' });

  for (const session of core.accounts.sessionsOf(user.userId)) core.accounts.endSession(session);
  await openConversation(page, 'Packing for the coast');
  await page.waitForText('Another device signed this computer out.');
  const [notice, ...more] = await electron.notifications();
  assert.deepEqual([notice?.title, more], ['VeskBrell signed in on another device', []]);

  await signIn(page, user);
  await openConversation(page, 'Comparing two flats');
  await page.waitFor(() => document.querySelector('textarea')?.value === 'And the third one?');
  assert.doesNotMatch(await page.text(), /signed this computer out/);
  assert.equal((await electron.calls('notification.show')).length, 1);
});
