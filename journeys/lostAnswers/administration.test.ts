import { test } from 'node:test';
import { type Change, changeAllInSilence, type Place } from '../testing/lostChange.ts';
import { aSwitch, button, settings } from '../testing/shown.ts';

/** The page forgets where it was, and the application that the administrator has signed in once more. */
async function openArea({ page, desk }: Place, name: string) {
  const isIn = await page.waitFor(() => document.querySelector('.AdminPage, .AdminSignIn')?.className);
  if (isIn === 'AdminSignIn') {
    await page.type(desk.core.people.admin.password, { role: 'textbox', name: 'Password' });
    await page.press('Enter');
  }
  await page.click({ role: 'tab', name });
}
const open = settings('Administration');

async function theUser(at: Place) {
  const { page } = at;
  const isOpen = await page.evaluate(() => document.querySelector('.UserPage-back') !== null);
  if (!isOpen) {
    await openArea(at, 'Users');
    await page.click('.Users .Row-press');
  }
  return page.waitFor(() => document.querySelector('.UserPage-credits')?.closest('.Card')?.textContent);
}

const inAccess = (change: Change): Change => ({
  ...change,
  async shown(at) {
    await openArea(at, 'Access');
    return change.shown(at);
  },
});

const administration: readonly Change[] = [
  {
    name: 'credits given',
    open,
    async act({ page }) {
      await page.type('50', { role: 'textbox', name: 'Credits' });
      await page.click(button('Give'));
    },
    again: ({ page }) => page.click(button('Give')),
    shown: theUser,
    by: /\/credits$/,
  },
  {
    name: 'a disabled account',
    open,
    async act({ page, electron }) {
      await electron.answerMessageBox('Disable');
      await page.click(button('Disable…'));
    },
    shown: theUser,
    by: /\/disable$/,
  },
  inAccess({
    name: 'an invitation',
    open,
    act: ({ page }) => page.click(button('New invitation')),
    shown: ({ page }) =>
      page.waitFor(() => {
        const card = [...document.querySelectorAll('.Card')].find(one => one.textContent.startsWith('Invitations'));
        return card && !card.querySelector('.Skeleton') && card.textContent;
      }),
    by: /\/invites$/,
  }),
  inAccess(aSwitch(open, 'An invitation is needed', /\/policy$/)),
];

test('what an administrator did is told as done, also when its answer is lost', t =>
  changeAllInSilence(t, administration, 'admin'));
