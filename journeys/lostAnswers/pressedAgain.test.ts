import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUpDesk } from '../testing/desk.ts';
import type { Place } from '../testing/lostChange.ts';
import { allowDesktop, signIn } from '../testing/person.ts';
import { button, field, item, place } from '../testing/shown.ts';

interface Wish {
  name: string;
  open(at: Place): Promise<unknown>;
  press(at: Place): Promise<unknown>;
  /** Its path at Core. */
  by: RegExp;
}
const save = ({ page }: Place) => page.click('[role="dialog"] button[data-kind="primary"]');

const wishes: readonly Wish[] = [
  {
    name: 'a new routine',
    async open(at) {
      await place('Tasks')(at);
      await at.page.click(button('New routine'));
      await at.page.type('News', field('Name'));
      await at.page.type('Send the news.', field('What to do'));
    },
    press: save,
    by: /\/routines$/,
  },
  {
    name: 'a routine run now',
    open: place('Tasks'),
    async press({ page }) {
      await page.click(button('More for “News”'));
      await page.click(item('Run now'));
    },
    by: /\/run-now$/,
  },
  {
    name: 'a web page to read',
    async open(at) {
      await place('Knowledge')(at);
      await at.page.click(button('Add a source'));
      await at.page.click(item('Web page…'));
      await at.page.type('club.example', field('Address'));
    },
    press: save,
    by: /\/sources\/urls$/,
  },
];

test('what was done while the line broke is not done again when the person presses once more', async t => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const at: Place = { ...application, desk };
  const { page } = at;
  const { core } = desk;
  await signIn(page, core.people.user);
  await allowDesktop(page);
  const unclear = () => document.body.textContent.includes('It isn’t clear whether this was done');
  for (const { name, open, press, by } of wishes) {
    await t.test(name, async () => {
      await open(at);
      const isIt = ({ method, path }: { method: string; path: string }) => method === 'POST' && by.test(path);
      core.steerAll({
        lose: 'cut',
        times: 1,
        when: request => isIt(request) && request.end.then(() => core.setReachable(false)) !== null,
      });
      await press(at);
      await page.waitFor(unclear);
      core.setReachable(true);
      await press(at);
      await page.waitFor(
        () =>
          !document.body.textContent.includes('It isn’t clear whether this was done') &&
          !document.querySelector('[aria-busy="true"], [role="dialog"]'),
      );
      assert.equal(core.requests().filter(isIt).length, 1);
    });
  }

  await t.test('what the person has changed since is another wish', async () => {
    await place('Knowledge')(at);
    await page.click(button('Add a source'));
    await page.click(item('Text…'));
    await page.type('They meet on Thursdays.', field('Text'));
    await page.type('Club', field('Title'));
    const isIt = ({ method, path }: { method: string; path: string }) => method === 'POST' && /\/sources$/.test(path);
    core.steerAll({
      lose: 'cut',
      times: 1,
      when: request => isIt(request) && request.end.then(() => core.setReachable(false)) !== null,
    });
    await save(at);
    await page.waitFor(unclear);
    core.setReachable(true);
    await page.type(' of sailors', field('Title'));
    await save(at);
    await page.waitFor(() => !document.querySelector('[role="dialog"]'));
    await page.waitForText('Club of sailors');
  });

  await t.test('an old list says so, and is read again once the line is back', async () => {
    await page.click(button('New chat'));
    core.setReachable(false);
    await place('Tasks')(at);
    const isOld = () => document.querySelector('main')!.textContent.includes('couldn’t be');
    await page.waitFor(isOld);
    core.setReachable(true);
    await page.waitFor(() => {
      const { textContent } = document.querySelector('main')!;
      return textContent.includes('News') && !textContent.includes('couldn’t be');
    });
  });
});
