/** What changes of settings, lists and dialogs have in common. */
import type { Change, Place } from './lostChange.ts';

export const button = (name: string) => ({ role: 'button', name });
export const item = (name: string) => ({ role: 'menuitem', name });
export const field = (name: string) => ({ role: 'textbox', name });

export const settings =
  (tab: string) =>
  async ({ page }: Place) => {
    await page.click('nav button[aria-haspopup="menu"]');
    await page.click(item('Settings'));
    await page.click(button(tab));
  };
export const place =
  (name: string) =>
  ({ page }: Place) =>
    page.click(button(name));

const isOn =
  (name: string) =>
  ({ page }: Place) =>
    page.waitFor(label => {
      const found = [...document.querySelectorAll('[role="switch"]')].find(
        one => one.getAttribute('aria-label') === label,
      );
      // Until it is known whether it is on, it can't be pressed.
      return found?.hasAttribute('data-disabled') ? null : found?.getAttribute('aria-checked');
    }, name);
export const aSwitch = (open: Change['open'], name: string, by: Change['by']): Change => ({
  name: `the switch “${name}”`,
  open,
  act: ({ page }) => page.click({ role: 'switch', name }),
  shown: isOn(name),
  by,
});

/** Whatever is not chosen yet. */
export const aChoice = (open: Change['open'], name: string, by: Change['by']): Change => ({
  name: `the choice “${name}”`,
  open,
  async act({ page }) {
    await page.click({ role: 'combobox', name });
    await page.click('[role="option"][aria-selected="false"]');
  },
  shown: ({ page }) =>
    page.waitFor(
      label => [...document.querySelectorAll('[role="combobox"]')].find(one => one.ariaLabel === label)?.textContent,
      name,
    ),
  by,
});

/** All that a section lists, and whether a dialog is open. */
export const listed =
  (heading: string) =>
  ({ page }: Place) =>
    page.waitFor(title => {
      const section = [...document.querySelectorAll('section')].find(
        one => one.querySelector('h2')?.textContent === title,
      );
      if (!section || section.querySelector('.Skeleton')) return null;
      const rows = [...section.querySelectorAll('li > div:first-of-type')].map(one => one.textContent);
      return [...rows, document.querySelector('[role="dialog"]') ? 'a dialog is open' : 'no dialog'];
    }, heading);
