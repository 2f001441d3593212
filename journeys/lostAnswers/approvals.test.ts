import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Change, changeAllInSilence } from '../testing/lostChange.ts';
import { decide, say } from '../testing/person.ts';
import { settings } from '../testing/shown.ts';

const askAtEveryStep: Change = {
  name: 'when a folder asks',
  async open(at) {
    const folder = join(at.desk.folder, 'site');
    mkdirSync(folder);
    await settings('Folders')(at);
    await at.electron.answerOpenDialog([folder]);
    await at.page.click({ role: 'button', name: 'Add a folder…' });
  },
  async act({ page }) {
    await page.click({ role: 'combobox', name: 'When it asks you' });
    await page.click({ role: 'option', name: 'At every step' });
  },
  async shown({ page }) {
    await page.waitFor(() => document.querySelector('.PlacePage .Row-press') !== null);
    // They are closed again after a reload.
    if (await page.evaluate(() => document.querySelector('.PlacePage .Row-press[aria-expanded="false"]') !== null)) {
      await page.click('.PlacePage .Row-press');
    }
    return page.waitFor(() => document.querySelector('[aria-label="When it asks you"]')?.textContent);
  },
  by: 'policy.set',
};

/** In the folder that asks since the change before. */
const allowCommand: Change = {
  name: 'a command that asks',
  async open(at) {
    const { page } = at;
    await settings('Folders')(at);
    await page.click({ role: 'button', name: 'New chat here' });
    await say(page, 'Run `echo yes > a.txt`');
    const isAsked = () => page.waitForText('Run this command in site?');
    // Work that has just been handed out may wait longer than a page does.
    await isAsked().catch(isAsked);
  },
  act: ({ page }) => decide(page, 'Allow once'),
  async shown({ page, desk }) {
    const asked = await page.evaluate(() => document.querySelector('.Ask h2')?.textContent ?? null);
    return { asked, hasRun: existsSync(join(desk.folder, 'site', 'a.txt')) };
  },
  by: 'approval.decide',
};

/** Where the connection is cut as well, the Runner begins anew and asks again. So the second one is only not answered. */
const approvals: readonly Change[] = [askAtEveryStep, allowCommand];

test('what was allowed is told as done, also when its answer is lost', t => changeAllInSilence(t, approvals));
