import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { LaunchedApplication } from './testing/launch.ts';
import type { Page } from './testing/page.ts';
import { signIn } from './testing/person.ts';

declare const veskBrell: WindowApi;

const screenText = (view: Page) =>
  view.evaluate(() => [...document.querySelectorAll('.xterm-rows > div')].map(row => row.textContent).join('\n'));

async function waitForScreen(view: Page, wanted: RegExp) {
  const until = Date.now() + 10_000;
  let text = '';
  while (Date.now() < until) {
    text = await screenText(view);
    if (wanted.test(text)) return;
    await new Promise(resolve => setTimeout(resolve, 30));
  }
  throw new Error(`${wanted} did not appear. The terminal shows:\n${text}`);
}

/** Signed in, with a bound folder and a terminal in it. */
async function openTerminal(
  { page, electron, pageAt }: LaunchedApplication,
  folder: string,
  user: { email: string; password: string },
) {
  await signIn(page, user as never);
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  mkdirSync(folder, { recursive: true });
  await electron.answerOpenDialog([folder]);
  await electron.answerMessageBox('Open Terminal');
  await electron.answerMenu('Terminal');
  await page.press('Control+j');
  await page.click({ role: 'button', name: 'Open…' });
  await page.click({ role: 'button', name: 'Choose a folder' });
  return pageAt('terminal-view');
}

test('a person opens a terminal in a folder, and works in it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const folder = join(desk.folder, 'site');
  const view = await openTerminal(application, folder, desk.core.people.user);
  await waitForScreen(view, /[$#%] *$/m);
  // The terminal has the keys since the person asked for it, and no page can write in their place.
  await view.evaluate(() =>
    (globalThis as unknown as { veskTerminalView: { input(text: string): void } }).veskTerminalView.input(
      'touch forged\r',
    ),
  );
  await view.type('echo "typed $((6*7))" | tee a.txt');
  await view.press('Enter');
  await waitForScreen(view, /^typed 42/m);
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'typed 42\n');
  assert.equal(existsSync(join(folder, 'forged')), false);
});
