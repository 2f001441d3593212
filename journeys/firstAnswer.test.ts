import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { test } from 'node:test';
import { SIGN_IN_LISTENER } from '../core-contracts/account/values.ts';
import { signInAtPage } from '../stand-ins/core/account/signInPage.ts';
import { setUpDesk } from './testing/desk.ts';
import { isIn, say, signIn, signOut, wholeAnswer } from './testing/person.ts';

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
  desk.core.runs.pace(0);
  await say(page, 'What can you do?');
  await page.waitForText('Working on it');
  // Until Core has a name for it, the chat is called by its first words.
  assert.match(await page.evaluate(() => document.title), /^What can you do\?/);
  assert.deepEqual(await page.evaluate(() => (window as unknown as { seen: string[] }).seen), []);
  desk.core.runs.pace(1_000);
  assert.match(await wholeAnswer(page), /^A first answer\s*You asked: “What can you do\?”.*piece by piece\.\s*$/s);
  // Core has named the conversation after the question.
  await page.waitFor(() => document.title.startsWith('What can you do?'));
});

test('from the first start to the first answer, by browser', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  let opened = 0;
  const signInByBrowser = async () => {
    await page.click({ role: 'button', name: 'Google' });
    const { args, number } = await electron.nextCall('shell.openExternal', opened);
    opened = number;
    const callback = await signInAtPage(String(args[0]), desk.core.people.user);
    if (callback.startsWith('http')) {
      const shown = await fetch(callback);
      assert.deepEqual([shown.status, (await shown.text()).includes('Back to VeskBrell')], [200, true]);
    } else {
      // The system starts the application with its link, and that start hands it over.
      await using link = await desk.start({ args: [callback], opensPage: false });
      await link.ended;
    }
    await isIn(page);
    return callback;
  };

  // All applications on this computer want the same port. Here another one has it.
  const other = createServer().listen(SIGN_IN_LISTENER);
  await Promise.race([once(other, 'listening'), once(other, 'error')]).catch(() => {});
  assert.match(await signInByBrowser(), /^veskbrell:/);
  other.close();
  await signOut(page);
  await signInByBrowser();
  await say(page, '你好');
  assert.match(await wholeAnswer(page), /你问的是：“你好”/);
});
