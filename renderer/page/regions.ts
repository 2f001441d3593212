/** How side, page and pane share the window. */

/** What the page keeps in any case, and the pane where it lies beside the page. */
const PAGE_MIN = 440;
export const PANE_MIN = 360;
/** In a narrower window the side lies over the page while something is chosen from it. */
const SIDE_BESIDE_FROM = 760;
/** In a narrower window the pane takes the place of the messages. */
const PANE_BESIDE_FROM = 800;
export const hasRoomBeside = (window: number): boolean => window >= PANE_BESIDE_FROM;

export interface Wishes {
  window: number;
  side: number;
  /** The person wants the side, as a rule. */
  isSideOpen: boolean;
  /** They opened it while the pane was open, and would rather have a narrower pane. */
  insists: boolean;
  /** How wide the pane would be; null while there is none. */
  pane: number | null;
}

export interface Regions {
  /**
   * `hidden` as the person wanted, `folded` to make room for the pane; both come back beside the page. `over`: there is
   * no room beside it.
   */
  side: 'beside' | 'hidden' | 'folded' | 'over';
  /** `alone`: in the place of the messages. */
  pane: 'none' | 'beside' | 'alone';
  paneWidth: number;
}

export function arrange({ window, side, isSideOpen, insists, pane }: Wishes): Regions {
  if (pane === null) {
    const isBeside = window >= SIDE_BESIDE_FROM;
    return { side: !isBeside ? 'over' : isSideOpen ? 'beside' : 'hidden', pane: 'none', paneWidth: 0 };
  }
  if (!hasRoomBeside(window)) return { side: 'over', pane: 'alone', paneWidth: window };
  const left = window - PAGE_MIN;
  const fits = side + pane <= left;
  const fitsNarrow = side + PANE_MIN <= left;
  const isBeside = isSideOpen && (fits || (insists && fitsNarrow));
  return {
    side: isBeside ? 'beside' : !fitsNarrow ? 'over' : isSideOpen ? 'folded' : 'hidden',
    pane: 'beside',
    paneWidth: Math.max(PANE_MIN, Math.min(pane, isBeside ? left - side : left)),
  };
}
