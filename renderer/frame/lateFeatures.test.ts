import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import type { LiveConsentNews } from '../../window-contract/requests/permissions.ts';
import { madeUpSignIn } from '../testing/madeUp.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

/** A live session wants to see somebody. */
const wants = (page: ScenePage, guidanceId: string, words: string) =>
  page.evaluate(news => fake.emit('liveConsent:news' as never, news as never), {
    guidanceId,
    chat: 'c1',
    question: { kinds: ['camera'], words, since: 1 },
  } satisfies LiveConsentNews);

test('while the features are coming, one can leave and use what they bring, and hear nothing that others were told', async () => {
  const come = pages.hold('features');
  const page = await pages.open({ scene: 'frame', width: 700 });
  await page.waitFor(() => document.querySelector('textarea') !== null);
  await wants(page, '1', 'Only Lena may read this.');
  await page.emit('auth:updated', { user: null, productContext: null });
  await page.waitFor(() => document.querySelector('[autocomplete="username"]') !== null);
  await page.emit('auth:updated', madeUpSignIn('Bo Lin'));
  await page.waitFor(() => document.querySelector('textarea') !== null);
  await wants(page, '2', 'May Bo be seen?');

  await page.emit('app:menuCommand', { command: 'openSettings' });
  await page.click({ role: 'button', name: 'Back to the chat' });
  await page.waitFor(() => document.querySelector('textarea') !== null);
  await page.emit('app:menuCommand', { command: 'openSettings' });
  come(true);
  await page.waitForText('Preferences');
  await page.emit('app:menuCommand', { command: 'goToWhatWaits' });
  await page.waitForText('May Bo be seen?');
  assert.doesNotMatch(await page.text(), /Lena|1 of 2/);
  await page.close();
});

test('features that never come are told of, and the chats go on', async () => {
  pages.hold('features')(false);
  const page = await pages.open({ scene: 'frame', width: 1000 });
  await page.waitForText('Part of VeskBrell couldn’t be loaded');
  await page.click('[data-conversation="c1"]');
  await page.type('Hello', 'textarea');
  pages.hold('features')(true);
  await page.click({ role: 'button', name: 'Try again' });
  await page.waitForText('Knowledge');
  assert.doesNotMatch(await page.text(), /couldn’t be loaded/);
  await page.close();
});

test('a menu that is open keeps its entries under the pointer when more of them come', async () => {
  const come = pages.hold('features');
  const page = await pages.open({ scene: 'frame', width: 1000 });
  const entries = async () => {
    await page.waitFor(() => document.querySelector('.Menu-item') !== null);
    return page.evaluate(() => [...document.querySelectorAll('.Menu-item')].map(one => one.textContent));
  };
  await page.click('.PageHeader [aria-haspopup="menu"]');
  const first = await entries();
  come(true);
  await page.waitForText('Knowledge');
  assert.deepEqual(await entries(), first);
  await page.press('Escape');
  await page.waitFor(() => document.querySelector('.Menu-item') === null);
  await page.click('.PageHeader [aria-haspopup="menu"]');
  assert.ok((await entries()).length > first.length);
  await page.close();
});
