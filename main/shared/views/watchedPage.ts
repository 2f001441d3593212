import type { BrowserWindow } from 'electron';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';

type Page = BrowserWindow['webContents'];

/** What ends the calls that wait on a page. */
export type PageCallEnd = 'crashed' | 'hung' | 'navigated' | 'opened_window' | 'closed' | 'late';

export class PageCallError extends Error {
  override name = 'PageCallError';
  readonly code: PageCallEnd;
  constructor(code: PageCallEnd) {
    super(`The page did not answer: ${code}.`);
    this.code = code;
  }
}

export interface PageRules {
  /** Asked for each way that the page itself takes: its frames and redirects too. Without it the page stays. */
  mayNavigate?(url: string, isMainFrame: boolean): boolean;
  /** The page wants a window. It never gets one. */
  onWindowWanted?(details: Electron.HandlerDetails): void;
  /** Before the page gets the key: true keeps it from the page. */
  onKey?(input: Electron.Input): boolean;
  onLoaded?(): void;
  /** The main document did not come. A load that a newer one replaced is no failure. */
  onLoadFailed?(failure: { code: number; description: string; url: string }): void;
  /** It ended by itself, and is closed by now or will be at once. Never called after `close`. */
  onGone?(reason: 'crashed' | 'closed'): void;
}

export interface PageCallOptions {
  withinMs?: number;
  /** What the call may go on after, such as `navigated` for a click that leads elsewhere. */
  outlives?: readonly PageCallEnd[];
  /** For pictures: the page is closed only once this has settled, or after a while. */
  holdsPage?: boolean;
}

export interface WatchedPage {
  readonly page: Page;
  /** False from the moment that it is closed or crashed. */
  isLive(): boolean;
  /** Rejects with a `PageCallError` as soon as no answer can be expected any more. */
  ask<Answer>(call: (page: Page) => Promise<Answer>, options?: PageCallOptions): Promise<Answer>;
  /** Never within an event of the page, and not while its picture is taken. Safe to call twice. */
  close(): Promise<void>;
}

export interface WatchOptions {
  isPackaged: boolean;
  clock?: Clock;
}

const ANSWERS_WITHIN_MS = 10_000;
/** So long may a picture that is still being taken hold a page. */
export const PICTURE_HOLDS_PAGE_MS = 5000;
const TELLS_WITHIN_MS = 50;
const ABORTED = -3;

/** Hardens a page that shows others' content. Call it before the page loads anything. */
export function watchPage(page: Page, rules: PageRules, options: WatchOptions): WatchedPage {
  const { isPackaged, clock = systemClock } = options;
  const calls = new Set<{ end(code: PageCallEnd): void; held: Promise<unknown> | null }>();
  let isLive = true;
  /** The page is on its way elsewhere: what it was asked fails before the next document stands. */
  let isLeaving = false;
  let closing: Promise<void> | null = null;
  const endCalls = (code: PageCallEnd) => {
    for (const call of [...calls]) call.end(code);
  };

  function gone(reason: 'crashed' | 'closed') {
    endCalls(reason);
    if (!isLive) return;
    isLive = false;
    rules.onGone?.(reason);
  }

  const guard = (event: { preventDefault(): void; url: string }, isMainFrame: boolean) => {
    if (!isLive || !rules.mayNavigate?.(event.url, isMainFrame)) event.preventDefault();
  };
  page.on('will-navigate', event => guard(event, true));
  page.on('will-redirect', event => guard(event, event.isMainFrame));
  page.on('will-frame-navigate', event => event.isMainFrame || guard(event, false));
  page.on('will-attach-webview', event => event.preventDefault());
  page.setWindowOpenHandler(details => {
    endCalls('opened_window');
    if (isLive) rules.onWindowWanted?.(details);
    return { action: 'deny' };
  });
  page.on('before-input-event', (event, input) => {
    if (isLive && rules.onKey?.(input)) event.preventDefault();
  });
  page.on('devtools-opened', () => isPackaged && page.closeDevTools());
  page.on('did-start-navigation', details => {
    if (details.isMainFrame && !details.isSameDocument) isLeaving = true;
  });
  page.on('did-navigate', () => endCalls('navigated'));
  page.on('did-stop-loading', () => void (isLeaving = false));
  page.on('did-finish-load', () => isLive && rules.onLoaded?.());
  page.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
    if (isLive && isMainFrame && code !== ABORTED) rules.onLoadFailed?.({ code, description, url });
  });
  page.on('unresponsive', () => endCalls('hung'));
  page.on('render-process-gone', () => gone('crashed'));
  page.on('destroyed', () => gone('closed'));

  return {
    page,
    isLive: () => isLive,
    async ask(call, { withinMs = ANSWERS_WITHIN_MS, outlives = [], holdsPage = false } = {}) {
      if (!isLive) throw new PageCallError('closed');
      const { promise, reject } = Promise.withResolvers<never>();
      const settled = call(page);
      const one = {
        held: holdsPage ? settled : null,
        end: (code: PageCallEnd) => void (outlives.includes(code) || reject(new PageCallError(code))),
      };
      calls.add(one);
      const cancel = clock.after(withinMs, () => reject(new PageCallError('late')));
      try {
        return await Promise.race([settled, promise]);
      } catch (error) {
        if (error instanceof PageCallError) throw error;
        if (isLeaving && !outlives.includes('navigated')) throw new PageCallError('navigated');
        // A call that fails because its page went may say so before the page does.
        await Promise.race([promise, pause(clock, TELLS_WITHIN_MS)]);
        throw error;
      } finally {
        cancel();
        calls.delete(one);
      }
    },
    close() {
      closing ??= close();
      return closing;
    },
  };

  async function close() {
    isLive = false;
    const held = [...calls].flatMap(call => call.held ?? []);
    for (const call of [...calls]) if (!call.held) call.end('closed');
    await new Promise(resolve => setImmediate(resolve));
    if (held.length > 0) await Promise.race([Promise.allSettled(held), pause(clock, PICTURE_HOLDS_PAGE_MS)]);
    if (page.isDestroyed()) return;
    const destroyed = new Promise<void>(resolve => void page.once('destroyed', () => resolve()));
    page.close();
    await destroyed;
  }
}
