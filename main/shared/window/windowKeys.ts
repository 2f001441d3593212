/**
 * Knows which view of a window the person writes in. The platform gives the keys to the window's own page whenever the
 * window comes to the front, and to nobody when their view goes out of sight: what was meant for a terminal would land in
 * a message.
 */
import type { WebContents } from 'electron';
import { type Clock, systemClock } from '../../../shared/clock.ts';

type Page = Pick<WebContents, 'on' | 'focus' | 'isDestroyed'>;

export interface KeysWindow {
  readonly webContents: Page;
  isFocused(): boolean;
  on(event: 'focus' | 'blur', listener: () => void): unknown;
}

export type WindowKeys = ReturnType<typeof createWindowKeys>;

/** A dialog that the person asked for from within a view lies over it by then. */
const OPENS_WITHIN_MS = 1000;

const known = new WeakMap<KeysWindow, WindowKeys>();

/** The same object for the same window. Ask for it as soon as there is a window, or it misses what came before. */
export function keysOf(window: KeysWindow): WindowKeys {
  let keys = known.get(window);
  if (!keys) known.set(window, (keys = createWindowKeys(window)));
  return keys;
}

export function createWindowKeys(window: KeysWindow, clock: Pick<Clock, 'now'> = systemClock) {
  const own = window.webContents;
  const followed = new WeakSet<Page>();
  const shown = new Set<Page>();
  /** Null for the window's own page. */
  let holder: Page | null = null;
  /** Gets them again when the person comes back to the window. */
  let left: Page | null = null;
  /** Gets them again when what lies over it has gone. What they asked for leads on, unless they leave it by Escape. */
  let covered: { page: Page; isAsked: boolean } | null = null;
  let asked: { from: Page | null; at: number } = { from: null, at: 0 };
  let isLeaving = false;
  let onLeave = (_isBack: boolean) => {};

  const give = (page: Page) => void (page.isDestroyed() || page.focus());
  /** Behind other programs a page that gets the keys would bring the whole window to the front: it waits for the person. */
  function goOn(page: Page) {
    if (window.isFocused()) give(page);
    else left = page;
  }

  own.on('focus', () => void (holder = null));
  own.on('before-input-event', (_event, { type, key }) => {
    if (type === 'keyDown') isLeaving = key === 'Escape';
  });
  own.on('input-event', (_event, { type }) => {
    if (type !== 'mouseDown') return;
    // It tells by itself where they write from now on, also when it brings the window to the front.
    left = null;
    covered = null;
  });
  window.on('blur', () => void (left = holder));
  window.on('focus', () => {
    if (left) give(left);
    left = null;
  });

  return {
    /** It can be seen, and so written in. */
    shows(page: Page) {
      shown.add(page);
      if (!followed.has(page)) {
        followed.add(page);
        page.on('focus', () => {
          holder = page;
          covered = null;
        });
        page.on('before-input-event', (event, { type, key, shift, control, alt, meta }) => {
          // The assistant presses keys in pages where the person is not.
          if (holder !== page || type !== 'keyDown' || key !== 'F6' || control || alt || meta) return;
          event.preventDefault();
          give(own);
          onLeave(shift);
        });
      }
      if (covered?.page !== page) return;
      const { isAsked } = covered;
      covered = null;
      if (!isAsked || isLeaving) goOn(page);
    },
    /**
     * `isCovered`: only for as long as something of the window's own page lies over it. That may be no more than a tip, so
     * what they write meanwhile does not go into the page.
     */
    hides(page: Page, isCovered = false) {
      if (!shown.delete(page)) return;
      if (left === page) left = null;
      const isAsked = asked.from === page && clock.now() - asked.at < OPENS_WITHIN_MS;
      if (isCovered && (isAsked || holder === page)) covered = { page, isAsked };
      if (holder !== page || isCovered) return;
      holder = null;
      goOn(own);
    },
    /** The only way out of a view without a mouse: its Tab never ends. `isBack`: to what lies before it. */
    whenLeft(listener: (isBack: boolean) => void) {
      onLeave = listener;
    },
    /** They write in a view right now, of which the window's own page hears nothing. */
    isInView: () => holder !== null && window.isFocused(),
    /** Into the view that can be seen. False where there is none. */
    toView(): boolean {
      const page = [...shown].at(-1);
      if (page) goOn(page);
      return page !== undefined;
    },
    /** The person goes on writing here, or will once they are back in the window. */
    goOn,
    /** What comes next is for the window's own page, wherever the person has written until now. */
    toOwnPage() {
      asked = { from: holder, at: clock.now() };
      left = null;
      give(own);
    },
  };
}
