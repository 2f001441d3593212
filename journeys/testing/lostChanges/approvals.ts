import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Change } from '../lostChange.ts';
import { decide, say } from '../person.ts';
import { settings } from './shown.ts';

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
    const choices = () =>
      page.evaluate(() => [...document.querySelectorAll('[role="combobox"]')].map(one => one.textContent).join(' · '));
    // It is closed again after a reload.
    if ((await choices()) === '') await page.click('.FoldersPage-actions .Button');
    await page.waitFor(() => document.querySelector('[role="combobox"]') !== null);
    return choices();
  },
  by: 'policy.set',
};

/** In the folder that asks since the change before. */
const aCommand = (file: string): Change => ({
  name: `a command that writes ${file}`,
  async open(at) {
    const { page } = at;
    await settings('Folders')(at);
    await page.click({ role: 'button', name: 'New chat here' });
    await say(page, `Run \`echo yes > ${file}\``);
    const isAsked = () => page.waitForText('Run this command?');
    // Work that has just been handed out may wait longer than a page does.
    await isAsked().catch(isAsked);
  },
  act: ({ page }) => decide(page, 'Allow once'),
  async shown({ page, desk }) {
    const isAsked = await page.evaluate(() => document.querySelector('.Ask') !== null);
    return { isAsked, hasRun: existsSync(join(desk.folder, 'site', file)) };
  },
  by: 'approval.decide',
});

/** The third one is lost in another way than the second. */
export const approvals: readonly Change[] = [askAtEveryStep, aCommand('a.txt'), aCommand('b.txt'), aCommand('c.txt')];
