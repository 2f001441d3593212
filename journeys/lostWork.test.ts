import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { type Change, changeInSilence, type Loss, type Place } from './testing/lostChange.ts';
import { signIn } from './testing/person.ts';

declare const veskBrell: WindowApi;

const button = (name: string) => ({ role: 'button', name });

const connectors = async ({ page }: Place) => {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click(button('Connectors and skills 2 waiting for you'));
};
const aSwitch = (name: string, by: RegExp): Change => ({
  name,
  open: connectors,
  act: ({ page }) => page.click({ role: 'switch', name }),
  shown: ({ page }) =>
    page.waitFor(
      label => document.querySelector(`[role="switch"][aria-label="${label}"]`)?.getAttribute('aria-checked'),
      name,
    ),
  by,
});

const project = (name: string, view?: string) => async (at: Place) => {
  const { page } = at;
  await page.click(button('Projects'));
  await page.waitFor(() => document.querySelector('.ProjectsPage li > button') !== null);
  await page.evaluate(wanted => {
    const rows = [...document.querySelectorAll<HTMLElement>('.ProjectsPage li > button')];
    rows.find(row => row.querySelector('b')?.textContent === wanted)?.click();
  }, name);
  if (view) await page.click(button(view));
};
/** What stands in a file of the folder, as the window shows it. */
const textOf =
  (path: string) =>
  async ({ page }: Place) => {
    await page.evaluate(name => {
      const rows = [...document.querySelectorAll<HTMLElement>('.FilesView-list button')];
      rows.find(row => row.textContent.startsWith(name))?.click();
    }, path);
    return page.evaluate(() => document.querySelector('.FilesView code')?.textContent ?? null);
  };
const textsOf =
  (selector: string) =>
  ({ page }: Place) =>
    page.evaluate(found => [...document.querySelectorAll(found)].map(one => one.textContent), selector);

const CHANGES: readonly [Loss, Change][] = [
  ['cut', aSwitch('Use Club archive', /\/configs\/[^/]+\/enabled$/)],
  ['error', aSwitch('Use Letters', /\/skills\/[^/]+\/policy$/)],
  ['late', aSwitch('Use skills', /directory\/tools\//)],
  [
    'error',
    {
      name: 'a rule of a project',
      open: project('garden'),
      async act({ page }) {
        await page.type('Write short lists.', { role: 'textbox', name: 'New rule' });
        await page.click(button('Add'));
      },
      shown: textsOf('.Card:has(.ProjectRules-edit) .CardRow-label'),
      by: /\/memory$/,
    },
  ],
  [
    'cut',
    {
      name: 'an earlier state',
      open: project('garden', 'Changes'),
      act: ({ page }) => page.click('.ChangesView-run:last-child header .Button'),
      shown: textsOf('.ChangesView-run h3'),
      by: /\/checkpoint\/restore$/,
    },
  ],
  [
    'cut',
    {
      name: 'a file in a folder',
      open: project('site', 'Files'),
      async act({ page }) {
        await page.click(button('Edit'));
        await page.type('more', { role: 'textbox', name: 'Text of a.txt' });
        await page.click(button('Save'));
      },
      shown: textOf('a.txt'),
      by: 'files.write',
    },
  ],
  [
    'cut',
    {
      name: 'a folder',
      open: ({ page }) => page.click(button('Projects')),
      async act({ page, electron }) {
        await project('site')({ page } as Place);
        await electron.answerMessageBox('Remove');
        await page.click(button('Remove'));
      },
      async shown(at) {
        await at.page.click(button('Projects'));
        return textsOf('.ProjectsPage li b')(at);
      },
      by: 'binding.revoke',
    },
  ],
];

test('what was done with connectors, projects and folders is told as done, also when its answer is lost', async t => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const at: Place = { ...application, desk };
  const { page, electron } = at;
  await signIn(page, desk.core.people.user);
  const [site, garden] = [join(desk.folder, 'site'), join(desk.folder, 'garden')];
  for (const folder of [site, garden]) mkdirSync(folder);
  writeFileSync(join(site, 'a.txt'), 'one\n');
  writeFileSync(join(garden, 'plan.md'), 'Sow peas\n');
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  await page.click(button('Projects'));
  await electron.answerOpenDialog([site]);
  await page.click(button('Add a folder…'));
  await page.waitFor(() => document.querySelector('.ProjectsPage li') !== null);
  await electron.answerOpenDialog([garden]);
  await page.click(button('Import a folder…'));
  await page.waitForText('Last synced');
  // A second state, so that there is an earlier one.
  writeFileSync(join(garden, 'plan.md'), 'Sow beans\n');
  await page.click(button('Sync'));
  await page.waitFor(() => document.querySelector('[aria-busy="true"]') === null);
  for (const [lose, change] of CHANGES) await t.test(change.name, () => changeInSilence(at, change, lose));
});
