import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Change, changeAllInSilence } from '../testing/lostChange.ts';
import { openConversation, say, wholeAnswer } from '../testing/person.ts';
import { aSwitch, button, field, item, listed, place } from '../testing/shown.ts';

const open = place('Knowledge');
const memories = listed('Remembered');
const sources = listed('Sources');

const knowledge: readonly Change[] = [
  {
    name: 'a new memory',
    open,
    async act({ page }) {
      await page.click(button('Add a memory'));
      await page.type('The boat leaks.', field('What to remember'));
      await page.click(button('Save'));
    },
    shown: memories,
    by: /\/v1\/memory$/,
  },
  {
    name: 'a corrected memory',
    open,
    async act({ page }) {
      await page.click(button('More for “The boat leaks.”'));
      await page.click(item('Change'));
      await page.click(field('What to remember'));
      await page.press('Control+a');
      await page.type('The boat is dry.');
      await page.click(button('Save'));
    },
    shown: memories,
    by: /\/memories\/[^/]+$/,
  },
  {
    name: 'a forgotten memory',
    open,
    async act({ page, electron }) {
      await electron.answerMessageBox('Forget');
      await page.click(button('More for “The boat is dry.”'));
      await page.click(item('Forget'));
    },
    shown: memories,
    by: /\/memories\/[^/]+$/,
  },
  {
    name: 'a web page to read',
    open,
    async act({ page }) {
      await page.click(button('Add a source'));
      await page.click(item('Web page…'));
      await page.type('club.example/statutes', field('Address'));
      await page.click('[role="dialog"] button[data-kind="primary"]');
    },
    shown: sources,
    by: /\/sources\/urls$/,
  },
  {
    name: 'a text to read',
    open,
    async act({ page }) {
      await page.click(button('Add a source'));
      await page.click(item('Text…'));
      await page.type('Statutes', field('Title'));
      await page.type('The club meets on Thursdays.', field('Text'));
      await page.click('[role="dialog"] button[data-kind="primary"]');
    },
    shown: sources,
    by: /\/knowledge\/sources$/,
  },
  {
    name: 'a file of a message as a source',
    async open({ page, desk }) {
      const plan = join(desk.folder, 'Plan.pdf');
      writeFileSync(plan, 'A plan');
      await page.click(button('New chat'));
      await page.click(button('Add'));
      await page.click(item('Files…'));
      await page.chooseFiles('input[type=file]', [plan]);
      await page.waitForText('Plan.pdf');
      await say(page, 'Here it is');
      await wholeAnswer(page);
    },
    async act({ page }) {
      await openConversation(page, 'Here it is');
      await page.click(button('Add to your sources, for later answers too'));
      await page.waitFor(() => document.querySelector('[aria-label="Added to your sources"]') !== null);
      // What became of it is known there, however long nobody looked.
      await page.click(button('New chat'));
      await openConversation(page, 'Here it is');
      await page.waitFor(() => document.querySelector('[aria-label="Added to your sources"]') !== null);
    },
    async shown(at) {
      await open(at);
      return sources(at);
    },
    by: /\/attachments$/,
    isPressedOnce: true,
  },
  {
    name: 'a folder of notes connected',
    open,
    async act({ page, electron, desk }) {
      const notes = join(desk.folder, 'notes');
      mkdirSync(notes);
      writeFileSync(join(notes, 'boat.md'), 'It leaks.');
      await electron.answerOpenDialog([notes]);
      await page.click(button('Connect a folder'));
    },
    // What is read there is counted while the window is open.
    shown: async at => (await listed('Notes')(at)).length,
    by: /\/vault\/connect$/,
    isPressedOnce: true,
  },
  aSwitch(open, 'Use memories in answers', /\/memory\/settings$/),
  aSwitch(open, 'Web pages', /\/knowledge\/settings$/),
  aSwitch(open, 'Agents may get in touch by themselves', /\/contact-preferences$/),
  {
    name: 'an earlier page of the wiki',
    open: async at => {
      await open(at);
      await at.page.click('section:has(.Knowledge-quiet) li .Button');
    },
    act: ({ page }) => page.click(button('Restore')),
    shown: listed('Versions'),
    by: /\/restore$/,
  },
];

test('what it is to know is told as done, also when its answer is lost', t => changeAllInSilence(t, knowledge));
