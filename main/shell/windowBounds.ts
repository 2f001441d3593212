import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { orNull, type Read, record } from '../../shared/reading/read.ts';
import { bool, int } from '../../shared/reading/values.ts';

export const MAIN_WINDOW_BOUNDS_KEY = 'mainWindowBounds';
export const MAIN_WINDOW_DEFAULT_SIZE = { width: 1280, height: 840 } as const;
export const MAIN_WINDOW_MIN_SIZE = { width: 760, height: 520 } as const;
const SAVE_DELAY_MS = 500;
/** So much of the title bar must be on a screen for a hand to reach it. */
const REACHABLE = { width: 80, height: 24 };

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

const coordinate = int(-100_000, 100_000);
const side = int(1, 100_000);
const stored = record({ x: coordinate, y: coordinate, width: side, height: side, maximized: bool });
const readStored = orNull(stored);
export type WindowBounds = Read<typeof stored>;

/**
 * Where the window opens: as it was left, or in the middle of the screen when that place is no longer there or too small.
 * The first area is that of the main screen.
 */
export function openingBounds(
  kept: unknown,
  workAreas: readonly Rectangle[],
): Partial<Rectangle> & { maximized: boolean } {
  const last = readStored(kept);
  if (last && workAreas.some(area => isReachable(last, area)) && fits(last, workAreas)) return last;
  const { width, height } = last ?? MAIN_WINDOW_DEFAULT_SIZE;
  const [screen = MAIN_WINDOW_DEFAULT_SIZE] = workAreas;
  return {
    width: Math.min(width, screen.width),
    height: Math.min(height, screen.height),
    maximized: last?.maximized ?? false,
  };
}

/** Some systems count an edge that nobody sees. A window may also lie on several screens. */
const UNSEEN_EDGE = 16;

function fits(window: Rectangle, areas: readonly Rectangle[]) {
  const isWithin = (from: 'x' | 'y', size: 'width' | 'height') =>
    window[size] - UNSEEN_EDGE <=
    Math.max(...areas.map(area => area[from] + area[size])) - Math.min(...areas.map(area => area[from]));
  return isWithin('x', 'width') && isWithin('y', 'height');
}

function isReachable(window: Rectangle, area: Rectangle) {
  const across = Math.min(window.x + window.width, area.x + area.width) - Math.max(window.x, area.x);
  const down = area.y + area.height - window.y;
  return across >= REACHABLE.width && down >= REACHABLE.height && window.y >= area.y - REACHABLE.height;
}

export interface KeepBoundsOptions {
  window: { getNormalBounds(): Rectangle; isMaximized(): boolean; isDestroyed(): boolean };
  store: { set(key: string, value: unknown): void };
  clock?: Clock;
}

/** Remembers the window's place a moment after its last change, and at once when it closes. */
export function keepWindowBounds({ window, store, clock = systemClock }: KeepBoundsOptions) {
  let cancel: Cancel | null = null;
  const save = () => {
    cancel?.();
    cancel = null;
    if (window.isDestroyed()) return;
    const { x, y, width, height } = window.getNormalBounds();
    const bounds: WindowBounds = { x, y, width, height, maximized: window.isMaximized() };
    store.set(MAIN_WINDOW_BOUNDS_KEY, bounds);
  };
  return {
    changed() {
      cancel?.();
      cancel = clock.after(SAVE_DELAY_MS, save);
    },
    closing: save,
  };
}
