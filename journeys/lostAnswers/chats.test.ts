import { test } from 'node:test';
import { dash } from '../testing/hurry.ts';
import { type Change, changeAllInSilence, type Place } from '../testing/lostChange.ts';
import { openConversation } from '../testing/person.ts';
import { aChoice, button, listed as rowsOf, settings } from '../testing/shown.ts';

/** The first chats in the list, and which one is open. */
const listed = ({ page }: Place) =>
  page.waitFor(() => {
    const rows = [...document.querySelectorAll<HTMLElement>('[data-conversation]')].slice(0, 8);
    return rows.map(row => (row.ariaCurrent ? `> ${row.title}` : row.title)).join('\n');
  });

const byMenu =
  (verb: string, name: string) =>
  async ({ page, electron }: Place) => {
    await electron.answerMenu(verb);
    await page.click({ role: 'button', name }, { button: 'right' });
  };

const ofChat = (of: Pick<Change, 'name' | 'act' | 'by'> & Partial<Change>): Change => ({
  open: async () => {},
  shown: listed,
  ...of,
});

const chats: readonly Change[] = [
  ofChat({
    name: 'a chat is begun',
    act: ({ page }) => dash(page, 'Hello from nowhere'),
    by: /\/conversations$/,
    isPressedOnce: true,
  }),
  ofChat({
    name: 'a chat is renamed',
    async act(at) {
      await byMenu('Rename', 'Packing for the coast')(at);
      await at.page.waitFor(() => document.activeElement?.matches('.TitleField'));
      await at.page.type('Packing');
      await at.page.press('Enter');
    },
    by: /\/metadata$/,
  }),
  ofChat({ name: 'a chat is pinned', act: byMenu('Pin', 'Sorting a list in TypeScript'), by: /\/metadata$/ }),
  ofChat({
    name: 'a chat is deleted',
    async act(at) {
      await at.electron.answerMessageBox('Delete');
      await byMenu('Delete…', 'Comparing two flats')(at);
    },
    by: /\/conversations\/[^/]+$/,
    isPressedOnce: true,
  }),
  ofChat({
    name: 'a chat is carried on in a new one',
    async act({ page }) {
      await page.click({ role: 'button', name: 'More for this chat' });
      await page.click({ role: 'menuitem', name: 'Continue in a new chat' });
    },
    by: /\/carry-over$/,
    isPressedOnce: true,
  }),
  ofChat({
    name: 'another model answers in a chat',
    async act({ page }) {
      await page.click('.ModelMenu-trigger');
      await page.click({ role: 'menuitemradio', name: 'GPT-6 Luna' });
    },
    shown: ({ page }) => page.waitFor(() => document.querySelector('.ModelMenu-trigger')?.textContent),
    by: /\/preferences\/conversations\//,
  }),
  {
    name: 'a report of an answer',
    open: async () => {},
    async act({ page, electron }) {
      await page.click(button('Back to the chat'));
      await openConversation(page, 'Sorting a list in TypeScript');
      await electron.answerMenu('Report…');
      await page.click('article[aria-label="Assistant"] .Markdown', { button: 'right' });
      await page.click('input[name="reason"]');
      await page.click(button('Send report'));
    },
    async end({ page }) {
      await page.waitForText('Thank you, your report was sent');
      await page.click(button('Close'));
    },
    async shown(at) {
      await settings('Support')(at);
      return rowsOf('Your reports')(at);
    },
    by: /reports/,
  },
  aChoice(settings('Models'), 'New chats begin with', /new-chat-default$/),
  aChoice(settings('Models'), 'Subtasks use', /\/delegation$/),
  {
    name: 'a model added',
    open: settings('Models'),
    async act({ page }) {
      await page.click(button('Add models…'));
      await page.click('.Catalog li .Button');
    },
    again: ({ page }) => page.click('.Catalog li .Button'),
    async end({ page }) {
      await page.waitFor(() => !document.querySelector('.Catalog [aria-busy="true"]'));
      await page.press('Escape');
    },
    shown: ({ page }) =>
      page.waitFor(() => {
        const names = [...document.querySelectorAll('.OwnModels-name')].map(one => one.textContent);
        return names.length > 0 && [...names, document.querySelector('[role="dialog"]') && 'a dialog is open'];
      }),
    by: /\/user-models/,
  },
];

test('what changes with a chat is told as done, also when its answer is lost', t => changeAllInSilence(t, chats));
