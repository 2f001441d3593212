import assert from 'node:assert/strict';
import { test } from 'node:test';
import { signInAtPage } from '../stand-ins/core/account/signInPage.ts';
import { setUpDesk } from './testing/desk.ts';
import { isIn, say, signIn, wholeAnswer } from './testing/person.ts';

test('from the first start to the first answer, by password', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await page.evaluate(() => {
    const seen: string[] = [];
    new MutationObserver(() => {
      if (document.querySelector('.ChatPage .Skeleton')) seen.push('grey bars');
    }).observe(document.body, { subtree: true, childList: true });
    Object.assign(window, { seen });
  });
  await say(page, 'What can you do?');
  await page.waitForText('Working on it');
  // Until Core has a name for it, the chat is called by its first words.
  assert.match(await page.evaluate(() => document.title), /^What can you do\?/);
  assert.deepEqual(await page.evaluate(() => (window as unknown as { seen: string[] }).seen), []);
  assert.match(await wholeAnswer(page), /^A first answer\s*You asked: “What can you do\?”.*piece by piece\.\s*$/s);
  // Core has named the conversation after the question.
  await page.waitFor(() => document.title.startsWith('What can you do?'));
});

test('from the first start to the first answer, by browser', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await page.click({ role: 'button', name: 'Google' });
  const [address] = (await electron.nextCall('shell.openExternal')).args;

  const callback = await signInAtPage(String(address), desk.core.people.user);
  assert.equal(new URL(callback).hostname, '127.0.0.1');
  const shown = await fetch(callback);
  assert.deepEqual([shown.status, (await shown.text()).includes('Back to VeskBrell')], [200, true]);
  await isIn(page);
  await say(page, '你好');
  assert.match(await wholeAnswer(page), /你问的是：“你好”/);
});
