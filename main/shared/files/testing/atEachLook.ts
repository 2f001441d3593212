import fs from 'node:fs';
import type { TestContext } from 'node:test';

/**
 * Does the work again and again, and `act` each time at another one of its looks at the disk; at last not at all. What it
 * opens it then reads as it was before.
 */
export async function atEachLook(t: TestContext, act: () => void, work: () => Promise<void>): Promise<void> {
  for (let at = 0, left = -1; left < 0; at++) {
    left = at;
    const { open, lstat } = fs.promises;
    const count = () => {
      if (left-- === 0) act();
    };
    const opening = t.mock.method(fs.promises, 'open', async (...args: Parameters<typeof open>) => {
      const file = await open(...args);
      count();
      return file;
    });
    const looking = t.mock.method(fs.promises, 'lstat', ((...args: Parameters<typeof lstat>) => {
      count();
      return lstat(...args);
    }) as typeof lstat);
    await work();
    opening.mock.restore();
    looking.mock.restore();
  }
}
