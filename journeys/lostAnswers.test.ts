import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { type Change, changeInSilence, type Loss, type Place } from './testing/lostChange.ts';
import { allowDesktop, signIn } from './testing/person.ts';

const settings =
  (tab: string) =>
  async ({ page }: Place) => {
    await page.click('nav button[aria-haspopup="menu"]');
    await page.click({ role: 'menuitem', name: 'Settings' });
    await page.click({ role: 'button', name: tab });
  };
const isOn =
  (name: string) =>
  ({ page }: Place) =>
    page.waitFor(label => {
      const found = [...document.querySelectorAll('[role="switch"]')].find(
        one => one.getAttribute('aria-label') === label,
      );
      return found?.getAttribute('aria-checked');
    }, name);
const aSwitch = (tab: string, name: string, by: Change['by']): Change => ({
  name: `${tab}: ${name}`,
  open: settings(tab),
  act: ({ page }) => page.click({ role: 'switch', name }),
  shown: isOn(name),
  by,
});

const CHANGES: readonly Change[] = [
  aSwitch('Overview', 'Start tasks here', /\/settings$/),
  aSwitch('Permissions', 'Write into your other chats', /app-capabilities/),
];
const LOSSES: readonly Loss[] = ['cut', 'error', 'late'];

test('what was done is told as done, also when its answer is lost', async t => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const at: Place = { ...application, desk };
  await signIn(at.page, desk.core.people.user);
  await allowDesktop(at.page);
  for (const [index, change] of CHANGES.entries()) {
    const lose = LOSSES[index % LOSSES.length]!;
    await t.test(change.name, () => changeInSilence(at, change, lose));
  }
});
