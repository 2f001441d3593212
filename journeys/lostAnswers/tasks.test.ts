import { test } from 'node:test';
import { type Change, changeAllInSilence, type Place } from '../testing/lostChange.ts';
import { allowMore, decide, say } from '../testing/person.ts';
import { aSwitch, button, field, item, listed, place } from '../testing/shown.ts';

const open = place('Tasks');
const more = button('More for “News”');
/** How long ago or ahead something is changes by itself. */
const shown = async (at: Place) => (await listed('Routines')(at)).map(row => row.replace(/(Next|Last): [^·]*/g, '$1'));
/** What waits for the person in the open chat, or else what was answered there. */
const asked = ({ page }: Place) =>
  page.waitFor(
    () =>
      document.querySelector('.Ask h2')?.textContent ??
      document.querySelector('article[aria-label="Assistant"] .Markdown')?.textContent,
  );

const tasks: readonly Change[] = [
  {
    name: 'a new routine',
    open,
    async act({ page }) {
      await page.click(button('New routine'));
      await page.type('News', field('Name'));
      await page.type('Send the news.', field('What to do'));
      await page.click(button('Save'));
    },
    shown,
    by: /\/routines$/,
  },
  {
    name: 'another name for a routine',
    open,
    async act({ page }) {
      await page.click(more);
      await page.click(item('Change'));
      await page.click(field('Name'));
      await page.press('Control+a');
      await page.type('The news');
      await page.click(button('Save'));
    },
    shown,
    by: /\/routines\/[^/]+$/,
  },
  {
    name: 'a routine run now',
    open,
    async act({ page }) {
      await page.click(button('More for “The news”'));
      await page.click(item('Run now'));
    },
    shown,
    by: /\/run-now$/,
  },
  aSwitch(open, 'Run “The news”', /\/pause$/),
  {
    name: 'a deleted routine',
    open,
    async act({ page, electron }) {
      await electron.answerMessageBox('Delete');
      await page.click(button('More for “The news”'));
      await page.click(item('Delete'));
    },
    shown,
    by: /\/routines\/[^/]+$/,
  },
  {
    name: 'more credits for a task',
    async open({ page }) {
      await page.click(button('New chat'));
      await say(page, '/budget');
      await page.waitForText('Add 50 credits');
    },
    act: ({ page }) => decide(page, 'Add 50 credits'),
    shown: asked,
    // Core goes on with the task a moment after it has taken them.
    by: /\/budget/,
  },
  {
    name: 'a goal is begun',
    async open({ page }) {
      await page.click(button('New chat'));
      await say(page, '/goal');
      await page.waitForText('Start on this goal?');
    },
    act: ({ page }) => decide(page, 'Start'),
    shown: asked,
    by: /\/control$/,
  },
  {
    name: 'a chat may write to another',
    async open({ page }) {
      await page.click(button('New chat'));
      await say(page, '/relay');
      await page.waitForText('Allow more');
    },
    act: at => allowMore(at, 'Always to that chat'),
    shown: asked,
    by: /\/cross-chat\//,
  },
];

test('what was done with a task is told as done, also when its answer is lost', t => changeAllInSilence(t, tasks));
