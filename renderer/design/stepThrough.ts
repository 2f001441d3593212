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
  const centre = (one: Element) => {
    const { left, top, width, height } = one.getBoundingClientRect();
    return [left + width / 2, top + height / 2] as const;
  };
  const [right, down] = step;
  const [x, y] = centre(from);
  let nearest: { one: HTMLElement; far: number } | null = null;
  for (const one of event.currentTarget.querySelectorAll<HTMLElement>(buttons)) {
    const [atX, atY] = centre(one);
    const along = (atX - x) * right + (atY - y) * down;
    const aside = Math.abs((atX - x) * down) + Math.abs((atY - y) * right);
    const far = along + aside * 4;
    if (along > 1 && (!nearest || far < nearest.far)) nearest = { one, far };
  }
  if (!nearest) return;
  event.preventDefault();
  nearest.one.focus();
}
