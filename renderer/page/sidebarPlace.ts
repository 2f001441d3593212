/** Whether the sidebar is there, and how wide. */
import { record } from '../../shared/reading/read.ts';
import { bool, int } from '../../shared/reading/values.ts';
import { createStore, useStore } from '../state/createStore.ts';
import { createKeptStore } from '../state/keptStore.ts';

export const SIDEBAR_WIDTH = { min: 200, max: 400, usual: 260 } as const;

const { min, max, usual } = SIDEBAR_WIDTH;
const place = createKeptStore('sidebar', record({ isOpen: bool, width: int(min, max) }), {
  isOpen: true,
  width: usual as number,
});

/** In a narrow window it lies over the page while something is chosen from it. */
const narrowWindow = globalThis.matchMedia?.('(width < 760px)');
const narrow = createStore({ is: narrowWindow?.matches ?? false, isOpen: false });
narrowWindow?.addEventListener('change', ({ matches }) => narrow.set({ is: matches, isOpen: false }));

export function useSidebar() {
  const { is: isOver, isOpen: isOpenOver } = useStore(narrow, held => held);
  const { isOpen, width } = useStore(place, held => held);
  return { isOver, isOpen: isOver ? isOpenOver : isOpen, width };
}

export function toggleSidebar() {
  if (narrow.get().is) narrow.set(held => ({ ...held, isOpen: !held.isOpen }));
  else place.set(held => ({ ...held, isOpen: !held.isOpen }));
}

/** After something was chosen; a sidebar beside the page stays. */
export const leaveSidebar = () => narrow.set(held => (held.isOpen ? { ...held, isOpen: false } : held));

export const resizeSidebar = (width: number) =>
  place.set(held => {
    const next = Math.round(Math.min(max, Math.max(min, width)));
    return next === held.width ? held : { ...held, width: next };
  });
