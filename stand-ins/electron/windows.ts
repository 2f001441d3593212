import type { BrowserWindow } from './browserWindow.ts';

/** All windows, in the order in which they last had the focus. */
const open: BrowserWindow[] = [];
let focused: BrowserWindow | null = null;
let tellFocus = () => {};

export interface WindowsObserver {
  allClosed(): void;
  closePrevented(): void;
}

let observer: WindowsObserver = { allClosed: () => {}, closePrevented: () => {} };

export const windows = {
  observe: (by: WindowsObserver) => void (observer = by),
  all: () => [...open].sort((a, b) => a.id - b.id),
  focused: () => focused,
  /** From the lowest to the one in front. */
  stacked: () => [...open],

  add: (window: BrowserWindow) => void open.push(window),

  remove(window: BrowserWindow) {
    open.splice(open.indexOf(window), 1);
    if (focused === window) focused = null;
    if (open.length === 0) observer.allClosed();
  },

  closePrevented: () => observer.closePrevented(),

  /** Gives the focus to a window, or takes it away from `from` and hands it to the one that had it before. */
  focus(window: BrowserWindow) {
    if (focused === window) return;
    const before = focused;
    focused = window;
    open.splice(open.indexOf(window), 1);
    open.push(window);
    before?.activated(false);
    window.activated(true);
    tellFocus();
  },
  /** The system gives it to the one that had it before. */
  focusNext() {
    for (const window of open.toReversed()) if (!focused) window.focus();
  },
  /** Hears when a window of the application comes to the front. */
  onFocus: (listener: () => void) => void (tellFocus = listener),

  /** False when another window had it, or another program. */
  unfocus(window: BrowserWindow): boolean {
    if (focused !== window) return false;
    focused = null;
    window.activated(false);
    return true;
  },
};
