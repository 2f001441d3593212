import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('a chat opens at the message that was found in it, and is carried on in a new one', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await say(page, 'Where does the ferry to Lindau leave?');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'New chat' });
  await page.type('ferry to lindau', { role: 'searchbox', name: 'Search chats' });
  await page.waitForText('In messages');
  await page.click({ role: 'button', name: 'Search the web' });
  await page.waitForText('Pictures on the web');
  await page.click('.FoundRows button');
  await page.waitFor(() => /ferry to Lindau/.test(document.querySelector('.Transcript-scroller')?.textContent ?? ''));
  await page.click('main header button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Continue in a new chat' });
  await page.waitForText('Continued: Where does the ferry to Lindau leave?');
});
