import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { platformEvent } from '../session/emitter.ts';
import { type NetError, netError } from '../session/netErrors.ts';
import { toBrowserAddress } from '../session/schemes.ts';
import type { WebContents } from '../webContents.ts';
import type { WebFrameMain } from './frames.ts';
import type { Navigation } from './pageEvents.ts';

/** What the request of a main document came to. */
export interface DocumentAnswer {
  status: number;
  statusText: string;
  error?: NetError;
}

/** What is sent with the first request of a load. */
export interface LoadRequest {
  headers: Record<string, string>;
  body: Buffer | null;
}

interface Wanted {
  url: string;
  isCommitted: boolean;
  resolve(): void;
  reject(error: Error): void;
}

const noAnswer: DocumentAnswer = { status: -1, statusText: '' };

/** How a page comes to its document: by the main process, or by itself when no listener stops it. */
export class PageLoad {
  readonly #page: WebContents;
  #wanted: Wanted | null = null;
  /** The main process asked for the navigation that comes next, so no listener is asked. */
  #isOwn = false;
  #isErrorPage = false;
  /** A failure shows twice: in the answer to our command and as the browser's own page about it. */
  readonly #knownFailures = new Set<string>();
  #request: LoadRequest | null = null;
  isLoading = false;
  answer = noAnswer;

  constructor(page: WebContents) {
    this.#page = page;
  }

  /** Where the page is on its way to. */
  get wantedAddress(): string | null {
    return this.#wanted?.url ?? null;
  }

  attach(session: ProtocolSession) {
    const isMain = (frameId: string) => frameId === this.#page.mainFrame.id;
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (!isMain(frameId)) return;
      this.isLoading = true;
      this.#page.emit('did-start-loading');
    });
    // Whoever hears that a page is there asks at once whether there is a way back, which the browser knows a little later.
    const later = (work: () => void) => void this.#page.navigationHistory.read(session).then(work);
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (!isMain(frameId)) return;
      const wanted = this.#wanted?.isCommitted ? this.#wanted : null;
      later(() => {
        this.#stopped();
        // A document that was stopped or crashed on its way never finishes.
        if (!wanted || this.#wanted !== wanted) return;
        const error = netError(this.#page.isCrashed() ? 'ERR_FAILED' : 'ERR_ABORTED');
        this.#settle()?.reject(failure(error, wanted.url));
      });
    });
    session.on('Page.domContentEventFired', () => this.#page.emit('dom-ready'));
    session.on('Page.loadEventFired', () => later(() => this.#finished()));
  }

  /** Only the first request of a load gets it, never where that leads. */
  takeRequest(): LoadRequest | null {
    const request = this.#request;
    this.#request = null;
    return request;
  }

  async to(url: string, { extraHeaders = '', postData }: Electron.LoadURLOptions): Promise<void> {
    this.#wanted?.reject(failure(netError('ERR_ABORTED'), this.#wanted.url));
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // It may fail before anybody waits for it.
    promise.catch(() => {});
    const wanted: Wanted = { url, isCommitted: false, resolve, reject };
    this.#wanted = wanted;
    if (!URL.canParse(url)) {
      this.#failed(url, netError('ERR_INVALID_URL'));
      return promise;
    }
    const session = await this.#page.opened;
    await this.#page.ended;
    if (this.#wanted !== wanted) return promise;
    this.#knownFailures.delete(new URL(url).href);
    this.#begin();
    const lines = extraHeaders.split('\n').filter(Boolean);
    const headers = Object.fromEntries(
      lines.map(line => [line.split(':', 1)[0]!, line.slice(line.indexOf(':') + 1).trim()]),
    );
    const parts = postData?.flatMap(part => ('bytes' in part ? Buffer.from(part.bytes) : []));
    this.#request = parts || lines.length > 0 ? { headers, body: parts ? Buffer.concat(parts) : null } : null;
    const { errorText, loaderId } = await session.send('Page.navigate', { url: toBrowserAddress(url) });
    if (this.#wanted !== wanted) return promise;
    if (errorText === 'net::ERR_ABORTED') {
      // Such as a file, which is saved and not shown: the platform tells of no failure, only that the load has ended.
      this.#isOwn = false;
      const given = this.#settle();
      this.#stopped();
      given?.reject(failure(netError('ERR_FAILED'), url));
    } else if (errorText) {
      this.#failed(url, netError(errorText));
      this.#knownFailures.add(new URL(url).href);
    } else if (!loaderId) this.#settle()?.resolve();
    return promise;
  }

  again(reload: (session: ProtocolSession) => void) {
    this.#page.tell(session => {
      this.#begin();
      reload(session);
    });
  }

  #begin() {
    this.#isOwn = true;
    this.answer = noAnswer;
  }

  committed(isErrorPage: boolean) {
    this.#isOwn = false;
    this.#isErrorPage = isErrorPage;
    const url = this.#page.getURL();
    const { status, statusText, error } = this.answer;
    if (isErrorPage) {
      if (!this.#knownFailures.delete(url)) this.#failed(url, error ?? netError('ERR_FAILED'));
      return;
    }
    if (this.#wanted) this.#wanted.isCommitted = true;
    this.#page.emit('did-navigate', platformEvent(), url, status, statusText);
  }

  #finished() {
    // The document before may still finish while the wanted one is on its way.
    if (this.#isErrorPage || (this.#wanted && !this.#wanted.isCommitted)) return;
    const wanted = this.#settle();
    this.#page.emit('did-finish-load');
    wanted?.resolve();
  }

  #failed(url: string, error: NetError) {
    if (error.name.startsWith('ERR_CERT_')) this.#page.certificateRefused(url, error.name);
    const wanted = this.#settle();
    this.#isOwn = false;
    this.#page.emit('did-fail-load', platformEvent(), error.code, error.name, url, true);
    this.#stopped();
    wanted?.reject(failure(error, url));
  }

  #stopped() {
    if (!this.isLoading) return;
    this.isLoading = false;
    this.#page.emit('did-stop-loading');
  }

  #settle(): Wanted | null {
    const wanted = this.#wanted;
    this.#wanted = null;
    return wanted;
  }

  prevents(frame: WebFrameMain, url: string, isRedirect: boolean): boolean {
    const isMainFrame = frame === this.#page.mainFrame;
    const details = { url, isSameDocument: false, isMainFrame, frame };
    const ask = (name: 'will-navigate' | 'will-redirect' | 'will-frame-navigate') => {
      const event = platformEvent<Navigation>(details);
      if (name === 'will-frame-navigate') this.#page.emit(name, event);
      else this.#page.emit(name, event, url);
      return event.defaultPrevented;
    };
    if (isRedirect) return ask('will-redirect');
    const isAsked = !isMainFrame || !this.#isOwn;
    if (isAsked && (ask('will-frame-navigate') || (isMainFrame && ask('will-navigate')))) return true;
    if (isMainFrame && isAsked) {
      this.answer = noAnswer;
      // The page goes elsewhere before all of it was there: the load that was asked for never ends.
      if (this.#wanted?.isCommitted) this.#settle()?.reject(failure(netError('ERR_ABORTED'), url));
    }
    this.#page.emit('did-start-navigation', platformEvent<Navigation>(details), url);
    return false;
  }

  end() {
    const wanted = this.#settle();
    wanted?.reject(failure(netError('ERR_ABORTED'), wanted.url));
  }
}

function failure({ name, code }: NetError, url: string) {
  return Object.assign(new Error(`${name} (${code}) loading '${url}'`), { code: name, errno: code, url });
}
