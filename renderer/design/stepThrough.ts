import type { KeyboardEvent } from 'react';

const KEYS: Readonly<Record<string, readonly [right: number, down: number]>> = {
  ArrowRight: [1, 0],
  ArrowLeft: [-1, 0],
  ArrowDown: [0, 1],
  ArrowUp: [0, -1],
};

/** The arrow keys go to the nearest button in their direction, through rows and tiles. */
export function stepThrough(event: KeyboardEvent<HTMLElement>, buttons = 'button:not(:disabled)') {
  const step = KEYS[event.key];
  const from = event.target as HTMLElement;
  if (!step || !from.matches(buttons)) return;
  const [right, down] = step;
  const here = from.getBoundingClientRect();
  let nearest: { one: HTMLElement; far: number } | null = null;
  for (const one of event.currentTarget.querySelectorAll<HTMLElement>(buttons)) {
    const there = one.getBoundingClientRect();
    // From edge to edge: a wide one in the next row lies below, wherever its middle is.
    const along =
      right > 0
        ? there.left - here.right
        : right < 0
          ? here.left - there.right
          : down > 0
            ? there.top - here.bottom
            : here.top - there.bottom;
    // Rows are of different widths: what lies before it at all is not aside.
    const aside = down
      ? Math.max(there.left - here.right, here.left - there.right, 0)
      : Math.max(there.top - here.bottom, here.top - there.bottom, 0);
    const far = along + aside * 4;
    if (along > -2 && (!nearest || far < nearest.far)) nearest = { one, far };
  }
  if (!nearest) return;
  event.preventDefault();
  nearest.one.focus();
}
