import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserCompanionRoutes, continuityRoutes } from '../core-contracts/tasks/relayedRoutes.ts';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('what is given to another device is given once, however often it is asked for on a slow line', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, core.people.user);
  await say(page, 'Hello');
  await wholeAnswer(page);
  async function choose(name: string) {
    await page.click({ role: 'button', name: 'More for this chat' });
    await page.click({ role: 'menuitem', name: 'Other devices' });
    await page.click({ role: 'menuitem', name });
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
});
