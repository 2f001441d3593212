import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type ScenePage } from '../../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const button = (name: string) => ({ role: 'button', name });
const isReady = (page: ScenePage) =>
  page.waitFor(() => document.querySelector('.Ask-actions > .Button:not([aria-disabled])') !== null);
const done = (page: ScenePage) => page.evaluate(() => Reflect.get(window, 'done') as string[]);

test('what waits is decided by a click that was meant for it, and by nothing else', async () => {
  const page = await pages.open({ scene: 'dock' });
  await page.waitForText('Change build.json?');
  await page.click('textarea');
  await page.press('Enter');
  await page.press('Escape');
  await isReady(page);
  // The second click of a double click would meet what stands there next.
  await page.click(button('Apply'), { count: 2 });
  await page.waitForText('Delete 214 double photos?');
  const { x, y } = await page.evaluate(() => {
    const place = document.querySelector('.Ask-actions .Button')!.getBoundingClientRect();
    return { x: place.x + 20, y: place.y + 10 };
  });
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await page.protocol('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  }
  await page.press('Enter');
  assert.deepEqual(await done(page), ['applied']);
  assert.equal(await page.evaluate(() => document.activeElement?.tagName), 'TEXTAREA');
  await isReady(page);
  await page.click(button('Delete these files'));
  await page.waitFor(() => document.querySelector('.Ask') === null);
  assert.deepEqual(await done(page), ['applied', 'deleted']);
  await page.close();
});

test('a decision that did not get through is told, and can be made again', async () => {
  const page = await pages.open({ scene: 'dock' });
  await page.waitForText('1 of 2');
  await page.click(button('Next one'));
  await page.waitForText('Delete 214 double photos?');
  await page.click(button('Next one'));
  await page.waitForText('Change build.json?');
  await isReady(page);
  await page.click(button('Leave as it is'));
  await page.waitForText('The folder is gone.');
  await page.click(button('Apply'));
  await page.waitFor(() => !document.body.textContent?.includes('build.json'));
  await page.close();
});
