import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type ScenePage } from '../../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const button = (name: string) => ({ role: 'button', name });
/** The card asks this, and takes an answer. */
const asks = (page: ScenePage, question: string) =>
  page.waitFor(wanted => {
    const isReady = document.querySelector('.AskChoices > :first-child:not([aria-disabled])') !== null;
    return isReady && document.querySelector('.Ask h2')?.textContent === wanted;
  }, question);
const done = (page: ScenePage) => page.evaluate(() => Reflect.get(window, 'done') as string[]);

test('what waits is decided by a click that was meant for it, and by nothing else', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  await page.click('textarea');
  await page.press('Enter');
  await page.press('Escape');
  // The second click of a double click would meet what stands there next.
  await page.click(button('Apply'), { count: 2 });
  await page.waitFor(() => document.querySelector('.Ask h2')?.textContent?.startsWith('Delete') === true);
  const { x, y } = await page.evaluate(() => {
    const place = document.querySelector('.AskChoices .Button')!.getBoundingClientRect();
    return { x: place.x + 20, y: place.y + 10 };
  });
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await page.protocol('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  }
  await page.press('Enter');
  assert.deepEqual(await done(page), ['applied']);
  assert.equal(await page.evaluate(() => document.activeElement?.tagName), 'TEXTAREA');
  await asks(page, 'Delete 214 double photos?');
  await page.click(button('Delete these files'));
  await page.waitFor(() => document.querySelector('.Ask') === null);
  assert.deepEqual(await done(page), ['applied', 'deleted']);
  await page.close();
});

test('a decision that did not get through is told, and can be made again', async () => {
  const page = await pages.open({ scene: 'dock' });
  await page.waitForText('1 of 2');
  await page.click(button('Next'));
  await asks(page, 'Delete 214 double photos?');
  await page.click(button('Next'));
  await asks(page, 'Change build.json?');
  await page.click(button('Leave as it is'));
  await page.waitForText('The folder is gone.');
  await page.click(button('Apply'));
  await page.waitFor(() => !document.body.textContent?.includes('build.json'));
  await page.close();
});
