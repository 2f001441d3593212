import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { makeReleaseKey, readPages, signedPages, signedRelease } from '../scripts/releases.ts';
import { openReleaseServer } from '../stand-ins/releases/releaseServer.ts';
import { openFerrySite } from '../stand-ins/sites/ferry.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { builtApplication } from './testing/builtApplication.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { isIn, openBrowser, signIn } from './testing/person.ts';

declare const veskBrell: WindowApi;

async function releases(t: TestContext) {
  const key = makeReleaseKey();
  const host = await openReleaseServer();
  t.after(host.close);
  const env = { VESKBRELL_UPDATE_SOURCE: host.url, VESKBRELL_UPDATE_PUBLIC_KEY: key.publicKey };
  const built = readPages(join(await builtApplication(), '../../renderer'));
  /** The pages as they are, under another title; or others that say nothing. */
  const publishPages = async (version: number, mark: string, index?: string) => {
    const html = index ?? built.get('index.html')!.toString().replace('<body', `<body data-pages="${mark}"`);
    host.publish((await signedPages(new Map([...built, ['index.html', Buffer.from(html)]]), { key, version })).files);
  };
  return { key, host, env, publishPages };
}
const mark = (page: Page) => page.evaluate(() => document.body.dataset['pages'] ?? 'built in');
const phaseIs = (page: Page, phase: string) =>
  page.waitFor(async wanted => (await veskBrell.hot.getState()).phase === wanted, phase);

test('pages renew themselves when nobody would notice, and the earlier ones come back when they fail', async t => {
  const { env, publishPages } = await releases(t);
  await using desk = await setUpDesk();
  const before = await desk.start();
  await signIn(before.page, desk.core.people.user);
  await before.close();

  const first = await desk.start({ env });
  {
    const { page } = first;
    await isIn(page);
    // Somebody is about to choose something.
    await page.click('nav button[aria-haspopup="menu"]');
    await page.waitForText('Sign out');
    await publishPages(1, 'first');
    await page.evaluate(() => veskBrell.hot.check());
    await phaseIs(page, 'pending');
    assert.equal(await mark(page), 'built in');
    await page.press('Escape');
    await page.waitFor(() => document.body.dataset['pages'] === 'first');
    await isIn(page);
    // They have said that they work.
    await page.waitFor(async () => (await veskBrell.hot.readyNonce()) === '');
  }
  await first.close();

  const ferry = await openFerrySite();
  t.after(ferry.close);
  await using second = await desk.start({ env, sites: { 'ferry.example.com': ferry.port } });
  const { page } = second;
  await isIn(page);
  assert.equal(await mark(page), 'first');
  // Somebody writes in a site, of which the window's page hears nothing.
  await openBrowser(second);
  await page.evaluate(async () => {
    const { activeTabId } = await veskBrell.inAppBrowser.snapshot();
    await veskBrell.inAppBrowser.navigate(activeTabId!, 'http://ferry.example.com/');
  });
  const site = await second.pageAt('ferry.example.com');
  await site.waitFor(() => document.hasFocus());
  await publishPages(2, 'second');
  await page.evaluate(async () => {
    await veskBrell.hot.activity(false);
    await veskBrell.hot.check();
  });
  await phaseIs(page, 'pending');
  // It begins to look again only once it has tried to put them in place.
  await page.waitFor(async () => (await veskBrell.hot.check()).phase === 'checking');
  assert.equal(await mark(page), 'first');
  await site.press('F6');
  await page.waitFor(() => document.body.dataset['pages'] === 'second');
  await isIn(page);
  const crash = () => page.protocol('Page.crash').catch(() => {});
  await page.evaluate(() => document.body.setAttribute('data-old', ''));
  await crash();
  await page.waitFor(() => document.body.dataset['pages'] === 'second' && !document.body.hasAttribute('data-old'));
  await isIn(page);
  await crash();
  await page.waitFor(() => document.body.dataset['pages'] === 'first');
  await isIn(page);
  assert.match(second.log(), /given up \(renderer_crashed_twice\)/);
  // Nor are they taken again, whoever looks for new ones.
  await page.evaluate(() => veskBrell.hot.check());
  await page.waitFor(async () => (await veskBrell.hot.getState()).error === 'known_bad_bundle');
  assert.equal(await mark(page), 'first');
});

test('a new version is downloaded, stopped, tried again, and started', async t => {
  const { env, host, key } = await releases(t);
  const { description, application } = signedRelease('9.0.0', Buffer.alloc(1_000_000, 'new'), key);
  host.publish(description);
  host.publish(application, { bytesPerSecond: 200_000 });
  await using desk = await setUpDesk();
  await using started = await desk.start({ env });
  const { page, electron } = started;
  await signIn(page, desk.core.people.user);
  await page.evaluate(() => veskBrell.update.check());
  await page.waitForText('Downloading new version 2');
  await page.click({ role: 'button', name: 'Cancel' });
  await page.waitFor(() => document.querySelector('.UpdateRow') === null);

  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click({ role: 'button', name: 'Support' });
  await page.waitForText('Download of 9.0.0 stopped.');
  // This time the line breaks.
  host.publish(application, { breaksAfter: 300_000 });
  await page.click({ role: 'button', name: 'Try again' });
  await page.waitForText('New version not downloaded');
  host.publish(application);
  await page.click({ role: 'button', name: 'Try again' });
  await page.waitForText('New version is ready');
  await electron.answerMessageBox('Restart');
  const again = electron.nextCall('app.relaunch');
  await page.click({ role: 'button', name: 'Restart' });
  await again;
  await started.ended;
});
