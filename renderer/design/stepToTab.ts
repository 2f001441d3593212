import type { KeyboardEvent } from 'react';

/** The arrow keys go from tab to tab, and round. Gives the tab that they came to. */
export function stepToTab(event: KeyboardEvent<HTMLElement>): HTMLElement | null {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  const at = all.indexOf(event.target as HTMLElement);
  const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
  if (at < 0 || !step) return null;
  event.preventDefault();
  const next = all[(at + step + all.length) % all.length]!;
  next.focus();
  return next;
}
