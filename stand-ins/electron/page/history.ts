import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { toBrowserAddress } from '../session/schemes.ts';

const NAME = '/empty-page-';

/**
 * The address of an empty page before it is first told where to go. Where the application answers for that place, the page
 * has its origin from the start: for another one the browser would need another process.
 */
export function firstAddress(name: string, goesTo: string | null): string {
  const address = goesTo && toBrowserAddress(goesTo);
  const isOwn = address && address !== goesTo && URL.canParse(address);
  return `${isOwn ? new URL(address).origin : 'about:blank#'}${NAME}${name}`;
}

export const isFirstAddress = (url: string) => /^(?:about:blank#|https:\/\/[^/]+\.test)\/empty-page-\d+$/.test(url);

/** Where a page has been. Answers at once, from what the browser told after the last change. */
export class NavigationHistory {
  readonly #tell: (act: (session: ProtocolSession) => unknown) => void;
  #entries: { id: number; url: string; title: string }[] = [];
  #index = -1;

  constructor(tell: (act: (session: ProtocolSession) => unknown) => void) {
    this.#tell = tell;
  }

  /** For the stand-in itself. Never fails: a page that has gone keeps what was known. */
  async read(session: ProtocolSession): Promise<void> {
    const answer = await session.send('Page.getNavigationHistory').catch(() => null);
    if (!answer) return;
    const { entries, currentIndex } = answer;
    const first = entries.findIndex(({ url }) => !isFirstAddress(url));
    this.#entries = first < 0 ? [] : entries.slice(first);
    this.#index = currentIndex - Math.max(0, first);
  }

  canGoBack = () => this.#index > 0;
  canGoForward = () => this.#index < this.#entries.length - 1;
  canGoToOffset = (offset: number) => this.#entries[this.#index + offset] !== undefined;
  getActiveIndex = () => this.#index;
  length = () => this.#entries.length;
  goBack = () => this.goToOffset(-1);
  goForward = () => this.goToOffset(1);

  goToOffset(offset: number) {
    const entry = this.#entries[this.#index + offset];
    if (entry) this.#tell(session => session.tell('Page.navigateToHistoryEntry', { entryId: entry.id }));
  }
}
