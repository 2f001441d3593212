/** A page as far as its end can be heard. */
export interface LivingPage {
  on(event: 'did-start-navigation', heard: (details: PageNavigation) => void): unknown;
  on(event: 'render-process-gone' | 'destroyed', heard: () => void): unknown;
  isDestroyed(): boolean;
}

interface PageNavigation {
  readonly isMainFrame: boolean;
  /** The page only moves within itself. */
  readonly isSameDocument: boolean;
}

export type PageEnd = 'navigation' | 'renderer_gone' | 'window_closed';

const loads = new WeakMap<object, AbortController>();

/**
 * Aborted when the page that asks is gone or loads anew; its reason is a `PageEnd`. What is kept for a page, or still
 * runs for it, ends with this signal.
 */
export function pageLife(page: LivingPage): AbortSignal {
  const held = loads.get(page);
  if (held) return held.signal;
  const begin = () => {
    const load = new AbortController();
    loads.set(page, load);
    return load;
  };
  const end = (why: PageEnd) => loads.get(page)?.abort(why);
  const first = begin();
  if (page.isDestroyed()) {
    end('window_closed');
    return first.signal;
  }
  page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return;
    end('navigation');
    begin();
  });
  page.on('render-process-gone', () => {
    end('renderer_gone');
    // The same page may be loaded again.
    begin();
  });
  page.on('destroyed', () => end('window_closed'));
  return first.signal;
}
