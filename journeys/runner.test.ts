import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../shared/testing/until.ts';
import { setSwitches } from '../stand-ins/runner/switches.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { decide, say, signIn } from './testing/person.ts';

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
  await before.page.waitForText('Not in effect until');
  await before.page.click({ role: 'button', name: 'Restart it now' });
  await before.page.waitFor(text => !document.body.textContent.includes(text), 'Not in effect until');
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
  await page.click({ role: 'button', name: 'Scans and file formats Reads scanned pages and converts files here' });
  await page.waitForText('Not installed');
  await page.waitForText('Tasks are waiting');
  await page.click({ role: 'button', name: 'Go on' });
  await page.waitFor(text => !document.body.textContent.includes(text), 'Tasks are waiting');
  assert.equal((await runner(page)).agent?.upgradeRequired, false);
});

test('work that was interrupted by the end of the Runner says so, and goes on once the person wants it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  await page.click({ role: 'button', name: 'Projects' });
  await electron.answerOpenDialog([folder]);
  await page.click({ role: 'button', name: 'Add a folder…' });
  await page.click('.ProjectsPage .Row-press');
  await page.click('.PageHeader .Button');
  await say(page, 'Run `ls begun && echo x > done || { echo $$ > begun; sleep 60; }`');
  await page.waitForText('Running on this computer');
  const begun = join(folder, 'begun');
  const command = await until('The command has begun', () => existsSync(begun) && Number(readFileSync(begun, 'utf8')));
  process.kill((await runner(page)).pid!, 'SIGKILL');
  await page.waitForText('The Local Runner was restarted in the middle of the task on this computer.');
  await page.waitFor(() => !document.body.textContent.includes('Running on this computer'));
  // What the dead one had started doesn't go on by itself.
  const goesOn = () => {
    try {
      return process.kill(command, 0);
    } catch {
      return false;
    }
  };
  await until('The command has ended', () => !goesOn());
  await decide(page, 'Carry on');
  await until('The command was carried on', () => existsSync(join(folder, 'done')));
  await page.waitFor(() => document.querySelector('.Ask') === null);

  // Work for a folder that is gone goes nowhere else, and says why it ended.
  rmSync(folder, { recursive: true });
  desk.core.runs.pace(0);
  await say(page, 'Run `ls` again');
  await page.waitForText("The project's folder is missing. Put it back, or bind it again");
});
