import assert from 'node:assert/strict';
import test from 'node:test';
import { openPages } from '../testing/pages.ts';

test('in a contrast theme it can be seen what is chosen and what is on, and where a menu ends', async () => {
  const pages = await openPages();
  const page = await pages.open({ scene: 'settings' });
  await page.protocol('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value: 'active' }] });
  const groundOf = (selector: string) =>
    page.waitFor(wanted => {
      const found = document.querySelector(wanted);
      return found && getComputedStyle(found).backgroundColor;
    }, selector);
  const [off, on, thumb] = await Promise.all(
    ['.Switch:not([data-checked])', '.Switch[data-checked]', '.Switch-thumb'].map(groundOf),
  );
  assert.equal(new Set([off, on, thumb]).size, 3);
  assert.notEqual(await groundOf('.SideRow[aria-current]'), await groundOf('.SideRow:not([aria-current])'));
  await page.click('.Select');
  await page.press('ArrowUp');
  const rows = ['.Menu-item[data-highlighted]', '.Menu-item:not([data-highlighted])'];
  assert.notEqual(...((await Promise.all(rows.map(groundOf))) as [string, string]));
  assert.notEqual(await page.evaluate(() => getComputedStyle(document.querySelector('.Menu')!).borderTopWidth), '0px');
  await page.close();
  await pages.close();
});
