/** What a person does who waits for nothing, and how soon they see that it was taken. */
import type { Page } from './page.ts';

/** Writes and sends, and goes on at once. */
export async function dash(page: Page, text: string): Promise<void> {
  await page.type(text, { role: 'textbox', name: 'Message' });
  await page.press('Enter');
}

interface Press {
  on: string;
  /** After so many pictures of the page something in it has changed. On a busy machine those come late as well. */
  seenAfter: number | null;
}

/** Notes each press of a button, and of Enter in a field. Gives those so far. */
export async function notePresses(page: Page): Promise<() => Promise<Press[]>> {
  await page.evaluate(() => {
    const presses: { on: string; seenAfter: number | null }[] = [];
    Object.assign(window, { presses });
    let open: (typeof presses)[number] | null = null;
    let pictures = 0;
    const count = () => {
      pictures++;
      requestAnimationFrame(count);
    };
    count();
    function note(on: string) {
      open = { on, seenAfter: null };
      presses.push(open);
      pictures = 0;
    }
    const seen = () => {
      if (open) open.seenAfter = pictures;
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
        if (button) note(button.getAttribute('aria-label') ?? button.textContent);
      },
      true,
    );
    addEventListener('keydown', event => event.key === 'Enter' && note('Enter'), true);
  });
  return () => page.evaluate(() => (window as unknown as { presses: Press[] }).presses);
}
