import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../shared/testing/until.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { decide, say, signIn, signOut } from './testing/person.ts';

declare const veskBrell: WindowApi;

/** A message may wait for the answer before it. */
const answered = (page: Page, words: string) =>
  page.waitFor(wanted => {
    const answer = [...document.querySelectorAll('article[aria-label="Assistant"]')].at(-1);
    return answer?.getAttribute('aria-busy') === 'false' && answer.textContent?.includes(wanted);
  }, words);
function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch {
    return false;
  }
}
const askedForComputer = (page: Page) => page.waitForText('Let VeskBrell use this computer?');

test('the person allows the use of their computer, and takes it back in the middle', async t => {
  await using desk = await setUpDesk();
  desk.core.runs.pace();
  await using application = await desk.start({ onMac: true });
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);

  await t.test('a run that wants the computer asks, and hears a no', async () => {
    await say(page, '/computer `echo early`');
    await askedForComputer(page);
    await decide(page, 'Don’t allow');
    await answered(page, 'I may not use this computer');
  });

  await t.test('once allowed it does what it was asked', async () => {
    await say(page, '/computer');
    await askedForComputer(page);
    await decide(page, 'Allow');
    for (const part of ['macOS', 'uname -s: done', 'notification: done']) await answered(page, part);
    assert.ok((await electron.notifications()).some(({ body }) => body === 'The ferry leaves at nine.'));
  });

  await t.test('with an administrator’s rights only after the system’s own prompt', async () => {
    await electron.answerMessageBox('OK');
    await say(page, '/computer `sudo echo as asked`');
    await answered(page, 'as asked');
    await electron.answerMessageBox('Cancel');
    await say(page, '/computer `sudo echo not asked`');
    await answered(page, 'did not work');
  });

  await t.test('a step whose receipt is lost comes again, and is not done twice', async () => {
    desk.core.controlSteps.switches.losesReceipts = 1;
    await say(page, '/computer notify Only once');
    await answered(page, 'notification: done');
    const shown = (await electron.notifications()).filter(({ body }) => body === 'Only once');
    assert.equal(shown.length, 1);
  });

  await t.test('who signs out ends it, and the next account is asked anew', async () => {
    const begun = join(desk.folder, 'begun by the user');
    await say(page, `/computer \`echo $$ > '${begun}'; sleep 600; echo late\``);
    const idOf = () => (existsSync(begun) ? Number(readFileSync(begun, 'utf8')) : 0);
    await until('The command begins', () => idOf() !== 0);
    assert.ok(isRunning(idOf()));
    await electron.answerMessageBox('Sign out');
    await signOut(page);
    await signIn(page, desk.core.people.admin);
    await until('The command has ended', () => !isRunning(idOf()));
    const status = await page.evaluate(() => veskBrell.desktopControlGrant.status(true));
    assert.equal('grant' in status && status.grant?.state, 'never');
    await signOut(page);
    await signIn(page, desk.core.people.user);
  });

  await t.test('what is taken back ends the work under way', async () => {
    const file = join(desk.folder, 'begun');
    await say(page, `/computer \`touch ${file}; sleep 30; echo late\``);
    await until('The command begins', () => existsSync(file));
    await page.evaluate(() => veskBrell.desktopControlGrant.update({ state: 'revoked' }));
    await answered(page, 'I may not use this computer');
  });
});
