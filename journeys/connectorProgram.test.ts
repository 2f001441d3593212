import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { until } from '../shared/testing/until.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const SERVER = fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'));
const button = (name: string) => ({ role: 'button', name });
const field = (name: string) => ({ role: 'textbox', name });

async function openConnectors(page: Page) {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.waitFor(() => {
    const row = [...document.querySelectorAll('button')].find(one => one.textContent?.startsWith('Connectors and'));
    row?.click();
    return row !== undefined;
  });
}
async function addProgram(page: Page, name: string, command: string) {
  await page.click(button('Add'));
  await page.click({ role: 'tab', name: 'Program' });
  await page.type(name, field('Name'));
  await page.type(command, field('Command'));
  await page.click('.ConnectorBody form button[type="submit"]');
}
const ALLOWED = ['Echo Tool', 'Print Environment', 'Trigger Elicitation Request', 'Trigger Long Running'];
/** What of it runs, by what stands in the command. */
const running = (mark: string) =>
  execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(mark));

test('a person adds a program as a connector, allows one of its tools, and sees what it answers', async () => {
  await using desk = await setUpDesk();
  const application = await desk.start({ env: { OUR_OWN_KEY: 'key-of-ours-4711' } });
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await openConnectors(page);
  await addProgram(page, 'Nothing', 'no-such-program-here');
  await page.waitForText('VeskBrell doesn’t find this program.');

  const mark = `mark-${process.pid}`;
  await addProgram(page, 'Everything', `"${process.execPath}" "${SERVER}" stdio ${mark}`);
  await page.waitForText('Echoes back the input');
  await page.evaluate(allowed => {
    for (const tool of document.querySelectorAll<HTMLLabelElement>('.ConnectorTools label')) {
      const isWanted = allowed.some(name => tool.textContent.startsWith(name));
      if (tool.querySelector('input')?.checked !== isWanted) tool.click();
    }
  }, ALLOWED);
  await page.click(button('Allow 4 tools'));
  await page.waitForText('On this computer · 4 tools');
  await page.waitForText('A prompt with no arguments');

  await page.press('Control+n');
  await say(page, '/connector echo Hello from here');
  assert.match(await wholeAnswer(page), /Echo: Hello from here/);
  await say(page, '/connector get-sum a: 2, b: 3');
  assert.match(await wholeAnswer(page), /not allowed Everything to do this yet: get-sum/);
  await say(page, '/connector get-env');
  const environment = await wholeAnswer(page);
  assert.match(environment, /"HOME"/);
  assert.doesNotMatch(environment, /VESK|SSH_AUTH_SOCK|4711/);
  await say(page, '/connector trigger-elicitation-request');
  await page.waitForText('Please provide inputs for the following fields');
  await page.waitFor(() => document.querySelector('[placeholder^="Write your answer"]') !== null);
  await say(page, 'name: Mia');
  await page.waitForText('User provided the requested information');
  await wholeAnswer(page);
  assert.deepEqual(running(mark), []);

  await say(page, '/connector trigger-long-running-operation duration: 60');
  await until('The program of the connector runs', () => running(mark).length > 0);
  const { pid } = await page.evaluate(() => veskBrell.localRunner.getStatus());
  process.kill(pid!, 'SIGKILL');
  assert.match(await wholeAnswer(page), /isn’t clear whether Everything did it/);

  await say(page, '/connector trigger-long-running-operation duration: 60');
  await until('The program of the connector runs', () => running(mark).length > 0);
  await application.close();
  await until('Nothing of it runs any more', () => running(mark).length === 0);
});
