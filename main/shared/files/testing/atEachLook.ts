import fs from 'node:fs';
import type { TestContext } from 'node:test';

/** Does the work again and again, and `act` each time right before another one of its looks at the disk; at last not at all. */
export async function atEachLook(t: TestContext, act: () => void, work: () => Promise<void>): Promise<void> {
  for (let at = 0, left = -1; left < 0; at++) {
    left = at;
    const looks = (['open', 'lstat'] as const).map(name => {
      const look = fs.promises[name] as (...args: unknown[]) => Promise<never>;
      return t.mock.method(fs.promises, name, (...args: unknown[]) => {
        if (left-- === 0) act();
        return look(...args);
      });
    });
    await work();
    for (const look of looks) look.mock.restore();
  }
}
