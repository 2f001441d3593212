import { test } from 'node:test';
import { launch } from './testing/launch.ts';

test('a page that hangs is ended after a while, and comes back', { timeout: 60_000 }, async () => {
  await using application = await launch();
  const { page, electron } = application;
  await electron.setHangPatience(200);
  await page.evaluate(() => {
    document.body.setAttribute('data-hangs', '');
    addEventListener('keydown', () => {
      for (;;);
    });
  });
  // The key is never answered: the line to the page breaks with its process.
  await page.press('a').catch(() => {});
  await page.waitFor(() => document.readyState === 'complete' && !document.body.hasAttribute('data-hangs'));
});
