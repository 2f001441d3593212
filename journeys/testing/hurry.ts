/** What a person does who waits for nothing, and how soon they see that it was taken. */
import type { Page } from './page.ts';

/** Writes and sends, and goes on at once. */
export async function dash(page: Page, text: string): Promise<void> {
  await page.type(text, { role: 'textbox', name: 'Message' });
  await page.press('Enter');
}

interface Press {
  on: string;
  /** After so many milliseconds something in the page has changed. */
  seenAfter: number | null;
}

/** Notes each press of a button, and of Enter in a field. Gives those so far. */
export async function notePresses(page: Page): Promise<() => Promise<Press[]>> {
  await page.evaluate(() => {
    const presses: { on: string; seenAfter: number | null }[] = [];
    Object.assign(window, { presses });
    let open: { press: (typeof presses)[number]; at: number } | null = null;
    function note({ timeStamp: at }: Event, on: string) {
      const press = { on, seenAfter: null };
      presses.push(press);
      open = { press, at };
    }
    const seen = () => {
      if (open) open.press.seenAfter = performance.now() - open.at;
      open = null;
    };
    new MutationObserver(seen).observe(document, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    });
    addEventListener(
      'click',
      event => {
        const button = (event.target as Element).closest('button, [role^="menuitem"], [role="option"]');
        if (button) note(event, button.getAttribute('aria-label') ?? button.textContent);
      },
      true,
    );
    addEventListener('keydown', event => event.key === 'Enter' && note(event, 'Enter'), true);
  });
  return () => page.evaluate(() => (window as unknown as { presses: Press[] }).presses);
}
