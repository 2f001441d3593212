import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { test } from 'node:test';
import { setSwitches } from '../stand-ins/runner/switches.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { signIn } from './testing/person.ts';

declare const veskBrell: WindowApi;

async function openThisComputer(page: Page) {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click({ role: 'button', name: 'Overview' });
}
const runner = (page: Page) => page.evaluate(() => veskBrell.localRunner.getStatus());

test('the settings show that the Local Runner runs, and it goes on when the application is killed', async () => {
  await using desk = await setUpDesk();
  const before = await desk.start();
  await signIn(before.page, desk.core.people.user);
  await openThisComputer(before.page);
  await before.page.waitForText('Running');
  await before.page.click({ role: 'switch', name: 'Commands may use the network' });
  await before.page.waitForText('Not in effect yet');
  await before.page.click({ role: 'button', name: 'Restart it now' });
  await before.page.waitFor(text => !document.body.textContent.includes(text), 'Not in effect yet');
  const { pid } = await runner(before.page);
  before.kill();
  await before.ended;

  await using after = await desk.start();
  await after.page.waitForText('Running');
  const status = await runner(after.page);
  assert.deepEqual([status.pid, status.adopted], [pid, true]);
});

test('who answers on its socket without the key is not worked with, until the person starts it again', async () => {
  await using desk = await setUpDesk();
  mkdirSync(desk.runnerFolder, { recursive: true, mode: 0o700 });
  setSwitches(desk.runnerFolder, { wrongProof: true });
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await openThisComputer(page);
  await page.waitForText('runner_host_proof_invalid');
  setSwitches(desk.runnerFolder, { upgradeRequired: true });
  await page.click({ role: 'button', name: 'Start' });
  await page.waitForText('Running');
  await page.waitForText('Not installed');
  await page.waitForText('Tasks are waiting');
  await page.click({ role: 'button', name: 'Go on' });
  await page.waitFor(text => !document.body.textContent.includes(text), 'Tasks are waiting');
  assert.equal((await runner(page)).agent?.upgradeRequired, false);
});
