import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const isTold = (page: ScenePage, busy: boolean) =>
  page.waitFor(wanted => {
    const last = fake.asked.findLast(([name]) => name === 'hot:activity');
    return last?.[1] === wanted;
  }, busy);
const run = { sessionId: 'c1', runId: 'r1', messageId: '', requestId: '', run: { status: 'executing' } };

test('the page is busy while a reload would lose something, and says so at once', async () => {
  const page = await pages.open({ scene: 'frame-search-none' });
  await isTold(page, false);
  await page.click('.AccountButton');
  await isTold(page, true);
  await page.press('Escape');
  await isTold(page, false);
  await page.evaluate(sent => fake.emit('runtime:run', sent as never), run);
  await isTold(page, true);
  await page.evaluate(sent => fake.emit('runtime:run', sent as never), { ...run, run: { status: 'succeeded' } });
  await isTold(page, false);
  await page.type('Half a sen', { role: 'textbox', name: 'Message' });
  await isTold(page, true);
  await page.close();
});

test('the page is busy while a page or a file is on its way into a message', async () => {
  const page = await pages.open({ scene: 'browser-page', width: 1280 });
  await page.answer('inAppBrowser:handoff', {
    ok: true,
    kind: 'tab',
    page: { url: 'https://ferry.test/', title: 'Ferry', text: 'At 9', textTruncated: false, capturedAt: '' },
    screenshot: null,
    screenshotSkipped: 'capture_failed',
  });
  await isTold(page, false);
  const add = async (name: string) => {
    await page.click({ role: 'button', name: 'Add' });
    await page.click({ role: 'menuitem', name });
    await page.waitFor(() => document.querySelector('[role=menu]') === null);
    // The menu has said so as well.
    const told = (await page.asked('hot:activity')).length;
    await page.waitFor(count => fake.asked.filter(([asked]) => asked === 'hot:activity').length > count, told);
  };
  await add('Page from the browser');
  await isTold(page, true);
  await page.click({ role: 'button', name: 'Remove “Ferry”' });
  await isTold(page, false);
  await page.protocol('Page.setInterceptFileChooserDialog', { enabled: true });
  await add('Files…');
  await isTold(page, true);
  await page.evaluate(() => document.querySelector('input[type=file]')!.dispatchEvent(new Event('cancel')));
  await isTold(page, false);
  await page.close();
});

test('renewed pages say that they work, unless a part of them fails', async () => {
  const saidReady = (page: ScenePage) => page.asked('hot:ready');
  const good = await pages.open({ scene: 'frame-renewed' });
  const bad = await pages.open({ scene: 'frame-renewed-fault' });
  await good.waitFor(() => fake.asked.some(([name]) => name === 'hot:ready'));
  assert.deepEqual(await saidReady(good), [['once']]);
  await bad.waitFor(() => document.querySelector('[data-fault]') !== null);
  // Reported every few seconds: by the second time it would have been said.
  await bad.waitFor(() => fake.asked.filter(([name]) => name === 'hot:activity').length > 1);
  assert.deepEqual(await saidReady(bad), []);
  await good.close();
  await bad.close();
});

test('a restart that would lose something is asked about first', async () => {
  const page = await pages.open({ scene: 'frame-update' });
  await page.evaluate(() =>
    fake.emit('update:state', { channel: 'stable', currentVersion: '1.1.1', phase: 'downloaded', version: '1.2.0' }),
  );
  await page.answer('update:apply', true);
  await page.answer('dialog:confirmChoice', false);
  await page.evaluate(sent => fake.emit('runtime:run', sent as never), run);
  await page.click({ role: 'button', name: 'Restart' });
  await page.waitFor(() => fake.asked.some(([name]) => name === 'dialog:confirmChoice'));
  assert.deepEqual(await page.asked('update:apply'), []);
  await page.answer('dialog:confirmChoice', true);
  await page.click({ role: 'button', name: 'Restart' });
  await page.waitFor(() => fake.asked.some(([name]) => name === 'update:apply'));
  await page.close();
});
