import test from 'node:test';
import { openPages } from '../testing/pages.ts';

test('a folder that is not shown says why', async () => {
  const pages = await openPages();
  const page = await pages.open({ scene: 'terminal-password', width: 1280 });
  await page.answer('localTerminal:revealFolder', { success: false, code: 'terminal_root_missing', error: '' });
  await page.click({ role: 'button', name: 'Show the folder' });
  await page.waitForText('The folder is not where it was');
  await pages.close();
});
