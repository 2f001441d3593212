/**
 * What the views of pictures and of sound and films have in common: one view at a time, over a place of the window, whose
 * page runs no script and reaches nothing but what this process hands it, under addresses that nobody can guess.
 *
 * Nothing is shown otherwise: where something can't be confirmed, the state says why, and the bytes stay here.
 */
import { randomBytes } from 'node:crypto';
import type { WebContentsView } from 'electron';
import { Latest, type Turn } from '../../shared/latest.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';
import { isViewerId } from '../../window-contract/viewers/sources.ts';
import type { HardenedPartition, UntrustedPartition } from '../shared/views/hardenedPartition.ts';
import { fittedBounds, type ViewHost } from '../shared/views/viewHost.ts';
import type { PageRules, WatchedPage } from '../shared/views/watchedPage.ts';
import { type LivingPage, pageLife } from '../shared/window/pageLife.ts';

type ViewerPartition = Pick<HardenedPartition<never>, 'ready' | 'wipe' | 'serve'> & {
  openView(preferences: Electron.WebPreferences, rules: PageRules): { view: WebContentsView; page: WatchedPage };
};

export interface IsolatedViewPlatform {
  hostWindow(): ViewHost | null;
  openPartition(row: UntrustedPartition): ViewerPartition;
  /** What the system says of a process; null when it says nothing. */
  processSandboxed(pid: number): boolean | null;
  sandboxDisabledGlobally(): boolean;
  log: Pick<Log, 'info' | 'warn'>;
  /** 48 hexadecimal digits. */
  randomToken?(): string;
}

/** What the page may fetch once it is there. It belongs to the view, which lets go of it in the end. */
export interface ViewerContent {
  /** A code refuses, and ends the view. */
  refuses?(): string | null;
  answer(request: Request): Response;
  isHeld(): boolean;
  /** Safe to call twice. */
  release(): void;
}

export type OpenedContent<Facts> =
  { ok: true; content: ViewerContent; facts: Facts; label: string } | { ok: false; code: string };

export interface PageWords {
  title: string;
  brokenText: string;
}

/** All that differs between the viewers. */
export interface IsolatedKind<Facts> {
  /** Begins the codes of what goes wrong with the view itself. */
  codes: 'image_view' | 'media_view';
  /** For the log. */
  name: string;
  partition: Pick<UntrustedPartition, 'name' | 'proxy'>;
  scheme: string;
  host: string;
  /** Of the address of the content, as `page` is that of the page. */
  path: string;
  /** A picture is fetched once, before its page has loaded. Media is fetched as it is played. */
  isFetchedOnce: boolean;
  policy: string;
  html(address: string, facts: Facts, words: PageWords): string;
  /** Null when the page named no source that there is. `isWanted` is false once another open or a close came. */
  open(source: unknown, isWanted: () => boolean): Promise<OpenedContent<Facts>> | null;
}

export type ViewerChange<Facts> =
  | { status: 'idle'; viewId: null; code: null; facts: null }
  | { status: 'open'; viewId: string; code: null; facts: Facts }
  | { status: 'error'; viewId: string | null; code: string; facts: null };

export interface ViewerEvents<Facts> {
  changed(change: ViewerChange<Facts>): void;
  escaped(): void;
}

interface Served<Facts> {
  readonly turn: Turn;
  readonly viewId: string;
  readonly host: ViewHost;
  readonly content: ViewerContent;
  readonly facts: Facts;
  readonly words: PageWords;
  readonly pageToken: string;
  readonly contentToken: string;
  view: WebContentsView | null;
  page: WatchedPage | null;
  isPageServed: boolean;
  isContentServed: boolean;
  isOpen: boolean;
  /** It is open, or will never be. */
  settle(): void;
}

const TOKEN = /^[0-9a-f]{48}$/;
const plainToken = () => randomBytes(24).toString('hex');

/** Such a view has neither a bridge nor scripts. */
const PREFERENCES: Electron.WebPreferences = { javascript: false };

const nothing = (status: number, headers: Record<string, string> = {}) =>
  new Response(null, {
    status,
    headers: { 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff', ...headers },
  });
export const refusedAnswer = nothing;

/** What every answer with content carries. Only the view's own page may use it. */
export const contentHeaders = (type: string, length: number): Record<string, string> => ({
  'Content-Type': type,
  'Content-Length': String(length),
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  'Content-Security-Policy': "default-src 'none'",
  'Cross-Origin-Resource-Policy': 'same-origin',
});

const pageHeaders = (policy: string): Record<string, string> => ({
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy': policy,
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'no-referrer',
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Resource-Policy': 'same-origin',
});

const SIGNS: Readonly<Record<string, string>> = { '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot', "'": '#39' };
export const escapedMarkup = (text: string) => text.replace(/[&<>"']/g, sign => `&${SIGNS[sign]};`);

/** Null when the platform does not say what a view runs under; the process itself is asked all the same. */
export function isolatedPreferencesConfirmed(preferences: unknown): boolean | null {
  if (!isRecord(preferences)) return null;
  const off = ['nodeIntegration', 'nodeIntegrationInSubFrames', 'nodeIntegrationInWorker', 'webviewTag', 'javascript'];
  const isBare = !own(preferences, 'preload') && off.every(name => own(preferences, name) !== true);
  return isBare && own(preferences, 'sandbox') === true && own(preferences, 'contextIsolation') === true;
}

/** A page that is loaded anew knows of no view, and keeps no place for one. */
export const closeWithPage = (page: LivingPage, view: { close(reason: string): Promise<unknown> }) =>
  pageLife(page).addEventListener('abort', () => void view.close('renderer'), { once: true });

export class IsolatedView<Facts> {
  readonly #kind: IsolatedKind<Facts>;
  readonly #platform: IsolatedViewPlatform;
  readonly #events: ViewerEvents<Facts>;
  readonly #opens = new Latest();
  #partition: ViewerPartition | null = null;
  #stopServing = () => {};
  #served: Served<Facts> | null = null;
  #bounds: Electron.Rectangle | null = null;
  #isObscured = false;
  #status: ViewerChange<Facts>['status'] = 'idle';

  constructor(kind: IsolatedKind<Facts>, platform: IsolatedViewPlatform, events: ViewerEvents<Facts>) {
    this.#kind = kind;
    this.#platform = platform;
    this.#events = events;
  }

  get bounds(): Electron.Rectangle | null {
    return this.#bounds;
  }
  /** Once its content is there, and while it is. */
  get page(): WatchedPage | null {
    return this.#served?.isOpen && this.#served.page?.isLive() ? this.#served.page : null;
  }
  get holdsContent(): boolean {
    return this.#served?.content.isHeld() ?? false;
  }

  /** Resolves when it is open, or will never be: the state tells which. */
  async open(request: unknown, open: IsolatedKind<Facts>['open'] = this.#kind.open): Promise<void> {
    const turn = this.#opens.next();
    void this.#teardown();
    const { codes } = this.#kind;
    const asked = isRecord(request) ? request : {};
    const viewId = own(asked, 'viewId');
    const refuse = (code: string) => {
      this.#publish({ status: 'error', viewId: isViewerId(viewId) ? viewId : null, code, facts: null });
    };
    const host = this.#platform.hostWindow();
    if (!isViewerId(viewId)) return refuse(`${codes}_request_invalid`);
    if (!host || host.isDestroyed()) return refuse(`${codes}_window_unavailable`);
    if (this.#platform.sandboxDisabledGlobally()) return refuse(`${codes}_sandbox_disabled`);
    this.setBounds(own(asked, 'bounds'));
    const opening = open(own(asked, 'source'), () => turn.current);
    if (!opening) return refuse(`${codes}_request_invalid`);
    const opened = await opening;
    if (opened.ok && !turn.current) opened.content.release();
    if (!turn.current) return;
    if (!opened.ok) return refuse(opened.code);

    const { content, facts, label } = opened;
    const word = (name: string, max: number) => {
      const text = own(asked, name);
      return typeof text === 'string' && text !== '' ? cut(text, max) : label;
    };
    const outcome = Promise.withResolvers<void>();
    const served: Served<Facts> = {
      turn,
      viewId,
      host,
      content,
      facts,
      pageToken: this.#token(),
      contentToken: this.#token(),
      words: { title: word('title', 200), brokenText: word('brokenText', 300) },
      view: null,
      page: null,
      settle: outcome.resolve,
      isPageServed: false,
      isContentServed: false,
      isOpen: false,
    };
    const code = await this.#show(served);
    if (code && turn.current) {
      void this.#teardown();
      refuse(code);
    }
    await outcome.promise;
  }

  #token(): string {
    const given = this.#platform.randomToken?.();
    return given && TOKEN.test(given) ? given : plainToken();
  }

  /** Answers why there is no view after all. */
  async #show(served: Served<Facts>): Promise<string | null> {
    const { codes, scheme, host, partition: row } = this.#kind;
    this.#served = served;
    try {
      this.#partition ??= this.#platform.openPartition({
        ...row,
        admits: ({ url }) => url.startsWith(`${scheme}://`),
      });
      await this.#partition.ready();
      if (!served.turn.current) return null;
      this.#stopServing = this.#partition.serve(scheme, request => this.#respond(request));
    } catch {
      return `${codes}_protocol_failed`;
    }
    try {
      Object.assign(served, this.#partition.openView(PREFERENCES, this.#rules(served)));
    } catch {
      return `${codes}_create_failed`;
    }
    const { view, page } = served;
    const contents = page!.page as { getLastWebPreferences?(): unknown };
    if (isolatedPreferencesConfirmed(contents.getLastWebPreferences?.()) === false) {
      return `${codes}_sandbox_unverified`;
    }
    if (this.#bounds) view!.setBounds(this.#bounds);
    // In no window it would have no size.
    if (this.#isObscured) served.host.hideBrowserView(view!);
    else served.host.addBrowserView(view!);
    // A load that fails is told by the page's own event, or has failed the view already.
    page!.page.loadURL(`${scheme}://${host}/page/${served.pageToken}`).catch(() => {});
    return null;
  }

  #isShown = (served: Served<Facts>) => served.turn.current && this.#served === served && served.page !== null;

  #rules(served: Served<Facts>): PageRules {
    const { codes, isFetchedOnce } = this.#kind;
    return {
      onGone: () => this.#fail(served, `${codes}_crashed`),
      onLoadFailed: () => this.#fail(served, `${codes}_load_failed`),
      onLoaded: () => {
        if (!this.#isShown(served)) return;
        const isThere = isFetchedOnce ? served.isContentServed : served.isPageServed;
        if (!isThere) return this.#fail(served, `${codes}_load_failed`);
        served.isOpen = true;
        this.#publish({ status: 'open', viewId: served.viewId, code: null, facts: served.facts });
        served.settle();
      },
      onKey: ({ type, key, control, meta }) => {
        if (type !== 'keyDown' || !this.#isShown(served)) return false;
        if (key === 'Escape') this.#events.escaped();
        // Its page is there only once.
        return key.toLowerCase() === 'r' && (control || meta);
      },
    };
  }

  /** All that the view's page can reach. */
  #respond(request: Request): Response {
    const served = this.#served;
    const url = URL.parse(request.url);
    const { scheme, host, path, isFetchedOnce } = this.#kind;
    if (!served || request.method !== 'GET' || !url) return nothing(404);
    const { protocol, username, password, search, hash, pathname } = url;
    const isPlain = protocol === `${scheme}:` && url.host === host && !username && !password && !search;
    const [root, kind, token, ...more] = pathname.split('/');
    if (!isPlain || (isFetchedOnce && hash) || root !== '' || more.length > 0) return nothing(404);
    if (kind === 'page' && token === served.pageToken && !served.isPageServed) {
      served.isPageServed = true;
      const address = `${scheme}://${host}/${path}/${served.contentToken}`;
      const { policy, html } = this.#kind;
      return new Response(html(address, served.facts, served.words), { headers: pageHeaders(policy) });
    }
    if (kind !== path || token !== served.contentToken || !served.isPageServed) return nothing(404);
    if (isFetchedOnce && served.isContentServed) return nothing(404);
    served.isContentServed = true;
    if (!served.content.isHeld()) return nothing(410);
    const refusal = served.content.refuses?.() ?? this.#sandboxRefusal(served);
    if (refusal) {
      this.#fail(served, refusal);
      return nothing(403);
    }
    return served.content.answer(request);
  }

  /** The last gate: of the very process that asks. */
  #sandboxRefusal({ page }: Served<Facts>): string | null {
    let isSandboxed: boolean | null = null;
    try {
      const pid = page?.isLive() ? page.page.getOSProcessId() : 0;
      if (Number.isSafeInteger(pid) && pid > 0) isSandboxed = this.#platform.processSandboxed(pid);
    } catch {
      // Then nobody knows.
    }
    if (isSandboxed === true) return null;
    return `${this.#kind.codes}_${isSandboxed === false ? 'process_unsandboxed' : 'sandbox_unverified'}`;
  }

  #fail(served: Served<Facts>, code: string) {
    if (!this.#isShown(served)) return;
    this.#letGo(served);
    this.#platform.log.warn(`${this.#kind.name} refused (${code}).`);
    this.#publish({ status: 'error', viewId: served.viewId, code, facts: null });
  }

  /** Later requests of its page find nothing. */
  #letGo(served: Served<Facts>): Promise<void> {
    const { host, view, page, content } = served;
    content.release();
    served.settle();
    served.view = null;
    served.page = null;
    if (view) host.removeBrowserView(view);
    return page?.close() ?? Promise.resolve();
  }

  #teardown(): Promise<void> {
    const served = this.#served;
    this.#served = null;
    this.#stopServing();
    this.#stopServing = () => {};
    return served ? this.#letGo(served) : Promise.resolve();
  }

  #publish(change: ViewerChange<Facts>) {
    this.#status = change.status;
    this.#events.changed(change);
  }

  /** Kept for a view that is still to come, too. */
  setBounds(input: unknown): boolean {
    const host = this.#served?.host ?? this.#platform.hostWindow();
    const fitted = host && !host.isDestroyed() ? fittedBounds(input, host.getContentBounds()) : null;
    if (!fitted) return false;
    this.#bounds = fitted;
    this.#served?.view?.setBounds(fitted);
    return Boolean(this.#served?.view);
  }

  setObscured(isObscured: boolean): { obscured: boolean } {
    if (isObscured !== this.#isObscured) {
      this.#isObscured = isObscured;
      const { host, view } = this.#served ?? {};
      if (view && host && !host.isDestroyed()) {
        if (isObscured) host.hideBrowserView(view, true);
        else host.addBrowserView(view);
        if (this.#bounds) view.setBounds(this.#bounds);
      }
    }
    return { obscured: isObscured };
  }

  /** False while it is out of the window. */
  focus(): boolean {
    const { page } = this;
    if (!page || this.#isObscured) return false;
    page.page.focus();
    return true;
  }

  async close(reason = 'closed'): Promise<void> {
    const wasOpen = this.#served !== null || this.#status !== 'idle';
    const turn = this.#opens.next();
    const closed = this.#teardown();
    this.#isObscured = false;
    await (this.#partition ? this.#partition.wipe(closed) : closed);
    // What was opened meanwhile has a state of its own.
    if (!wasOpen || !turn.current) return;
    this.#platform.log.info(`${this.#kind.name} closed (${reason}).`);
    this.#publish({ status: 'idle', viewId: null, code: null, facts: null });
  }
}
