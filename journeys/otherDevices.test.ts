import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserCompanionRoutes, continuityRoutes } from '../core-contracts/tasks/relayedRoutes.ts';
import { remoteControlRoutes } from '../core-contracts/tasks/remoteControl.ts';
import { until } from '../shared/testing/until.ts';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('on a slow line a chat or a task goes to another device once, and a chat that was opened to them is shown so', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, core.people.user);
  await say(page, 'Hello');
  await wholeAnswer(page);
  async function choose(name: string, role = 'menuitem') {
    await page.click({ role: 'button', name: 'More for this chat' });
    await page.click({ role: 'menuitem', name: 'Other devices' });
    await page.click({ role, name });
  }

  const handed = Promise.withResolvers<void>();
  core.steer(continuityRoutes.create, { until: handed.promise });
  await choose('Hand it over now');
  await core.requestTo(continuityRoutes.create);
  await choose('Hand it over now');
  handed.resolve();
  await page.waitForText('carry on with this chat');

  await page.type('Buy the tickets', { role: 'textbox', name: 'Message' });
  const sent = Promise.withResolvers<void>();
  core.steer(browserCompanionRoutes.create, { until: sent.promise });
  for (let times = 0; times < 2; times++) {
    await electron.answerMenu('Chrome on the laptop');
    await choose('Send to a browser companion');
    await core.requestTo(browserCompanionRoutes.create);
  }
  sent.resolve();
  await page.waitForText('is working on it');
  const asked = [continuityRoutes.create, browserCompanionRoutes.create].map(route => core.requests(route).length);
  assert.deepEqual(asked, [1, 1]);

  // Whoever has opened the chat to them sees it so, also where an older reading comes late.
  const read = Promise.withResolvers<void>();
  core.steer(remoteControlRoutes.list, { body: { ok: true, threads: [] }, until: read.promise, times: 1 });
  core.forgetRequests();
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await core.requestTo(remoteControlRoutes.list);
  await choose('May continue this chat', 'menuitemcheckbox');
  await core.requestTo(remoteControlRoutes.change);
  const isOpen = async () => {
    await page.click({ role: 'button', name: 'More for this chat' });
    await page.click({ role: 'menuitem', name: 'Other devices' });
    const state = await page.waitFor(() =>
      document.querySelector('[role=menuitemcheckbox]')?.getAttribute('aria-checked'),
    );
    await page.press('Escape');
    await page.press('Escape');
    return state;
  };
  await until('It is open', async () => (await isOpen()) === 'true');
  read.resolve();
  await page.evaluate(() => new Promise(done => setTimeout(done, 500)));
  assert.equal(await isOpen(), 'true');
});
