/** Which regions of the frame are there, and how wide: what the person wants, and what the window has room for. */

import { sameJson } from '../../shared/json.ts';
import { record } from '../../shared/reading/read.ts';
import { bool, int } from '../../shared/reading/values.ts';
import { createStore, useStore } from '../state/createStore.ts';
import { createKeptStore } from '../state/keptStore.ts';
import { route } from '../state/stores.ts';
import { openHome, panes } from './openView.ts';
import { arrange, PANE_MIN, type Regions } from './regions.ts';

export const SIDEBAR_WIDTH = { min: 200, max: 400, usual: 260 } as const;

const { min, max, usual } = SIDEBAR_WIDTH;
const place = createKeptStore('sidebar', record({ isOpen: bool, width: int(min, max) }), {
  isOpen: true,
  width: usual as number,
});

/** How wide the person has dragged the pane, for each width that a view may wish. 0: as it wishes. */
const dragged = int(0, 10_000);
const widths = createKeptStore('paneWidths', record({ 440: dragged, 560: dragged, 640: dragged, 680: dragged }), {
  440: 0,
  560: 0,
  640: 0,
  680: 0,
});
type Wish = keyof ReturnType<typeof widths.get>;

/** `isOver`: it lies over the page. `insists`: it was opened beside a pane that had folded it. */
const hand = createStore({ isOver: false, insists: false });

const EMPTY_PANE = 440;
const wishOfPane = () => {
  const { isOpen, wish } = panes.of(openHome());
  return isOpen ? ((wish || EMPTY_PANE) as Wish) : null;
};

function look(): Regions {
  const { isOpen, width } = place.get();
  const wish = wishOfPane();
  const pane = wish && (widths.get()[wish] || wish);
  const wishes = { side: width, isSideOpen: isOpen, insists: hand.get().insists, pane };
  return arrange({ window: globalThis.innerWidth ?? 1_280, ...wishes });
}
export const regions = createStore<Regions>(look());

function update() {
  if (wishOfPane() === null && hand.get().insists) hand.set(held => ({ ...held, insists: false }));
  const next = look();
  if (next.side !== 'over' && hand.get().isOver) hand.set(held => ({ ...held, isOver: false }));
  regions.set(held => (sameJson(held, next) ? held : next));
}
for (const { subscribe } of [place, widths, hand, panes, route]) subscribe(update);
globalThis.addEventListener?.('resize', update);

export function useSidebar() {
  const isOver = useStore(regions, ({ side }) => side === 'over');
  const isBeside = useStore(regions, ({ side }) => side === 'beside');
  const isOpenOver = useStore(hand, held => held.isOver);
  const width = useStore(place, held => held.width);
  return { isOver, isOpen: isOver ? isOpenOver : isBeside, width };
}

export function toggleSidebar() {
  const { side } = regions.get();
  const { insists } = hand.get();
  if (side === 'over') hand.set(held => ({ ...held, isOver: !held.isOver }));
  else if (side === 'beside' && insists) hand.set(held => ({ ...held, insists: false }));
  else {
    // Beside an open pane it takes its room from that one.
    if (side !== 'beside') hand.set(held => ({ ...held, insists: wishOfPane() !== null }));
    place.set(held => ({ ...held, isOpen: side !== 'beside' }));
  }
}

/** After something was chosen; a sidebar beside the page stays. */
export const leaveSidebar = () => hand.set(held => (held.isOver ? { ...held, isOver: false } : held));

export const resizeSidebar = (width: number) =>
  place.set(held => {
    const next = Math.round(Math.min(max, Math.max(min, width)));
    return next === held.width ? held : { ...held, width: next };
  });

/** Null brings back what the view wishes. */
export function resizePane(width: number | null) {
  const wish = wishOfPane();
  if (wish) widths.set(held => ({ ...held, [wish]: width === null ? 0 : Math.round(Math.max(PANE_MIN, width)) }));
}
