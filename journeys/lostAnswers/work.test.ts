import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WindowApi } from '../../window-contract/api.ts';
import { type Change, changeAllInSilence, type Place } from '../testing/lostChange.ts';
import { aSwitch, button, field, place, settings } from '../testing/shown.ts';

declare const veskBrell: WindowApi;

const connectors = settings('Connectors and skills 2 waiting for you');
const textsOf =
  (selector: string) =>
  ({ page }: Place) =>
    page.evaluate(found => [...document.querySelectorAll(found)].map(one => one.textContent), selector);

function folder({ desk }: Place, name: string, files: Readonly<Record<string, string>>): string {
  const path = join(desk.folder, name);
  mkdirSync(path, { recursive: true });
  for (const [file, text] of Object.entries(files)) writeFileSync(join(path, file), text);
  return path;
}

async function projects(at: Place) {
  // The settings have a list of their own in its place.
  await at.page.evaluate(() => {
    const buttons = [...document.querySelectorAll<HTMLElement>('nav button')];
    buttons.find(one => one.textContent.startsWith('Back to the chat'))?.click();
  });
  await place('Projects')(at);
}
const isQuiet = ({ page }: Place) => page.waitFor(() => document.querySelector('[aria-busy="true"]') === null);
/** A view beside the project, or only its page. */
const project = (name: string, view?: string) => async (at: Place) => {
  await projects(at);
  await at.page.waitFor(wanted => {
    const rows = [...document.querySelectorAll<HTMLElement>('.ProjectsPage .Row-press')];
    const row = rows.find(one => one.querySelector('.Row-title')?.textContent === wanted);
    row?.click();
    return row !== undefined;
  }, name);
  if (view) await at.page.click(button(view));
};

/** The Runner's answers are lost with its connection: it has more time for them than anybody would wait here. */
const work: readonly Change[] = [
  {
    name: 'a new folder',
    async open(at) {
      await at.page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
      await projects(at);
    },
    async act(at) {
      await at.electron.answerOpenDialog([folder(at, 'site', { 'a.txt': 'one\n' })]);
      await at.page.click(button('Add a folder…'));
    },
    shown: textsOf('.ProjectsPage .Row-title'),
    by: 'binding.create',
  },
  aSwitch(connectors, 'Use Letters', /\/skills\/[^/]+\/policy$/),
  aSwitch(connectors, 'Use skills', /\/directory\/tools\//),
  {
    name: 'a file of a folder',
    open: project('site', 'Files'),
    async act({ page }) {
      await page.click(button('Edit'));
      await page.type('more', field('Text of a.txt'));
      await page.click(button('Save'));
    },
    shown: ({ page }) =>
      page.waitFor(() => {
        document.querySelector<HTMLElement>('.FilesView-list button')?.click();
        // While it is edited it stands in a field.
        return document.querySelector('.FilesView code')?.textContent;
      }),
    by: 'files.write',
  },
  {
    name: 'a rule of a project',
    async open(at) {
      await projects(at);
      await at.electron.answerOpenDialog([folder(at, 'garden', { 'plan.md': 'Sow peas\n' })]);
      await at.page.click(button('Copy a folder to the cloud…'));
      await at.page.waitForText('Last synced');
      // Another state of it, so that there is an earlier one.
      folder(at, 'garden', { 'plan.md': 'Sow beans\n' });
      await at.page.click(button('Sync'));
      await isQuiet(at);
    },
    async act({ page }) {
      await page.type('Write short lists.', field('New rule'));
      await page.click(button('Add'));
    },
    again: ({ page }) => page.click(button('Add')),
    shown: textsOf('.Card:has(.ProjectRules-edit) .Card-words > div:first-child'),
    by: /\/memory$/,
  },
  aSwitch(connectors, 'Use Club archive', /\/configs\/[^/]+\/enabled$/),
  {
    name: 'what a connector may do',
    open: connectors,
    async act({ page }) {
      await page.click(button('Calendar New: choose what it may do'));
      await page.click('.ConnectorBody .Button[data-kind="primary"]');
    },
    shown: ({ page }) =>
      page.waitFor(() => {
        const rows = [...document.querySelectorAll('.Rows > li')].map(one => one.textContent);
        return rows.find(one => one.startsWith('Calendar'));
      }),
    by: /\/approve$/,
  },
  {
    name: 'a folder that is let go',
    open: projects,
    async act(at) {
      await project('site')(at);
      await at.electron.answerMessageBox('Remove');
      await at.page.click(button('Remove'));
    },
    async shown(at) {
      await projects(at);
      return textsOf('.ProjectsPage .Row-title')(at);
    },
    by: 'binding.revoke',
  },
  {
    name: 'an earlier state of a project',
    async open(at) {
      await project('garden', 'Changes')(at);
      await at.page.waitFor(() => document.querySelector('.PaneMenu') !== null);
    },
    async act({ page, electron }) {
      await electron.answerMenu([1]);
      await page.click('.PaneMenu');
      await page.click(button('Go back to this'));
    },
    // The view beside the project comes a moment after the page.
    shown: ({ page }) => page.waitFor(() => document.querySelector('.PaneMenu')?.textContent),
    by: /\/checkpoint\/restore$/,
  },
];

test('what was done with folders, files and connectors is told as done, also when its answer is lost', t =>
  changeAllInSilence(t, work));
