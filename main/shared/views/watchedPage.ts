import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { createPageCalls, type Page, PageCallError, type PageCalls } from './pageCalls.ts';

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
  /** It ended by itself, and is closed by now or will be in a moment. Never called after `close`. */
  onGone?(reason: 'crashed' | 'closed'): void;
}

export interface WatchedPage {
  readonly page: Page;
  /** False from the moment that it is closed or crashed. */
  isLive(): boolean;
  /** Resolves when a document is there: also one that the page itself has led to meanwhile, or that it stopped loading. */
  load(address: string, options?: Electron.LoadURLOptions): Promise<void>;
  readonly ask: PageCalls['ask'];
  /** Never within an event of the page, and not while its picture is taken. Safe to call twice. */
  close(): Promise<void>;
}

export interface WatchOptions {
  isPackaged: boolean;
  clock?: Clock;
}

/** So long may a picture that is still being taken hold a page. */
const PICTURE_HOLDS_PAGE_MS = 5000;
const ABORTED = -3;
/** The platform's words for a load that ended without a failure of its own. */
const ENDED_BY_PAGE: ReadonlySet<unknown> = new Set([ABORTED, -2]);

/** Hardens a page that shows others' content. Call it before the page loads anything. */
export function watchPage(page: Page, rules: PageRules, options: WatchOptions): WatchedPage {
  const { isPackaged, clock = systemClock } = options;
  const calls = createPageCalls(page, clock);
  let isLive = true;
  let closing: Promise<void> | null = null;

  function gone(reason: 'crashed' | 'closed') {
    if (!isLive) return;
    isLive = false;
    rules.onGone?.(reason);
    // A page without its process keeps its memory until it is closed.
    void watched.close();
  }

  // Calls to other computers pass by the filter of requests and by every policy that a document has.
  page.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
  const guard = (event: { preventDefault(): void; url: string }, isMainFrame: boolean) => {
    if (!isLive || !rules.mayNavigate?.(event.url, isMainFrame)) event.preventDefault();
  };
  page.on('will-navigate', event => guard(event, true));
  page.on('will-redirect', event => guard(event, event.isMainFrame));
  page.on('will-frame-navigate', event => event.isMainFrame || guard(event, false));
  page.on('will-attach-webview', event => event.preventDefault());
  page.setWindowOpenHandler(details => {
    calls.end('opened_window');
    if (isLive) rules.onWindowWanted?.(details);
    return { action: 'deny' };
  });
  page.on('before-input-event', (event, input) => {
    if (isLive && rules.onKey?.(input)) event.preventDefault();
  });
  page.on('devtools-opened', () => isPackaged && page.closeDevTools());
  page.on('did-finish-load', () => isLive && rules.onLoaded?.());
  page.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
    if (isLive && isMainFrame && code !== ABORTED) rules.onLoadFailed?.({ code, description, url });
  });
  page.on('render-process-gone', () => gone('crashed'));
  page.on('destroyed', () => gone('closed'));

  const watched: WatchedPage = {
    page,
    isLive: () => isLive,
    async load(address, options) {
      let isThere = false;
      const navigated = () => void (isThere = true);
      page.on('did-navigate', navigated);
      try {
        await page.loadURL(address, options);
      } catch (error) {
        // The page's own doing: it went elsewhere before all of it was there, was kept from that, or stopped.
        const isItsOwn = isLive && ENDED_BY_PAGE.has((error as { errno?: unknown }).errno);
        if (isItsOwn && page.isLoadingMainFrame()) isThere = await comes(page);
        if (!isItsOwn || !isThere) throw error;
      } finally {
        page.off('did-navigate', navigated);
      }
    },
    async ask(call, options) {
      if (!isLive) throw new PageCallError('closed');
      return calls.ask(call, options);
    },
    close() {
      closing ??= close();
      return closing;
    },
  };
  return watched;

  async function close() {
    isLive = false;
    const held = calls.holders();
    calls.end('closed', { holders: false });
    await new Promise(resolve => setImmediate(resolve));
    if (held.length > 0) await Promise.race([Promise.allSettled(held), pause(clock, PICTURE_HOLDS_PAGE_MS)]);
    if (page.isDestroyed()) return;
    const destroyed = new Promise<void>(resolve => void page.once('destroyed', () => resolve()));
    page.close();
    await destroyed;
  }
}

/** Whether the document on its way comes. */
function comes(page: Page): Promise<boolean> {
  return new Promise(resolve => {
    const end = (isThere: boolean) => () => {
      page.off('did-finish-load', there);
      page.off('did-stop-loading', gone);
      page.off('destroyed', gone);
      page.off('render-process-gone', gone);
      resolve(isThere);
    };
    const [there, gone] = [end(true), end(false)];
    page.on('did-finish-load', there);
    page.on('did-stop-loading', gone);
    page.on('destroyed', gone);
    page.on('render-process-gone', gone);
  });
}
