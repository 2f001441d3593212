/** Calls to a page that may crash, hang, go elsewhere or be closed before it answers. The platform tells them nothing. */
import type { BrowserWindow } from 'electron';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';

export type Page = BrowserWindow['webContents'];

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

export interface PageCallOptions {
  withinMs?: number;
  /** What the call may go on after, such as `navigated` for a click that leads elsewhere. */
  outlives?: readonly PageCallEnd[];
  /** For pictures: the page is closed only once this has settled, or after a while. */
  holdsPage?: boolean;
}

export interface PageCalls {
  /** Rejects with a `PageCallError` as soon as no answer can be expected any more. */
  ask<Answer>(call: (page: Page) => Promise<Answer>, options?: PageCallOptions): Promise<Answer>;
  /** Ends those that wait, but for the ones that hold the page when `holders` is false. */
  end(code: PageCallEnd, options?: { holders: boolean }): void;
  /** What the page must not be closed before. */
  holders(): Promise<unknown>[];
}

const ANSWERS_WITHIN_MS = 10_000;
const TELLS_WITHIN_MS = 50;
const ABORTED = -3;

export function createPageCalls(page: Page, clock: Clock = systemClock): PageCalls {
  const calls = new Set<{ end(code: PageCallEnd): void; holdsPage: boolean; settled?: Promise<unknown> }>();
  /** The page is on its way elsewhere: what it was asked fails before the next document stands. */
  let isLeaving = false;

  const end: PageCalls['end'] = (code, { holders } = { holders: true }) => {
    for (const call of [...calls]) if (holders || !call.holdsPage) call.end(code);
  };
  page.on('did-start-navigation', details => {
    if (details.isMainFrame && !details.isSameDocument) isLeaving = true;
  });
  page.on('did-navigate', () => end('navigated'));
  // The engine's own page about the failure has taken the place of the old document by then.
  page.on('did-fail-load', (_event, code, _description, _url, isMainFrame) => {
    if (isMainFrame && code !== ABORTED) end('navigated');
  });
  page.on('did-stop-loading', () => void (isLeaving = false));
  page.on('unresponsive', () => end('hung'));
  page.on('render-process-gone', () => end('crashed'));
  page.on('destroyed', () => end('closed'));

  return {
    end,
    holders: () => [...calls].flatMap(({ holdsPage, settled }) => (holdsPage && settled ? [settled] : [])),
    async ask(call, { withinMs = ANSWERS_WITHIN_MS, outlives = [], holdsPage = false } = {}) {
      if (page.isDestroyed()) throw new PageCallError('closed');
      const { promise, reject } = Promise.withResolvers<never>();
      const one: { end(code: PageCallEnd): void; holdsPage: boolean; settled?: Promise<unknown> } = {
        holdsPage,
        end: code => void (outlives.includes(code) || reject(new PageCallError(code))),
      };
      // Before the call, which may itself be what ends the page.
      calls.add(one);
      const cancel = clock.after(withinMs, () => reject(new PageCallError('late')));
      try {
        const settled = call(page);
        one.settled = settled;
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
  };
}

const known = new WeakMap<Page, PageCalls>();

/** Asks a page that somebody else watches over. */
export function askPage<Answer>(
  page: Page,
  call: (page: Page) => Promise<Answer>,
  options?: PageCallOptions,
): Promise<Answer> {
  let calls = known.get(page);
  if (!calls) known.set(page, (calls = createPageCalls(page)));
  return calls.ask(call, options);
}
