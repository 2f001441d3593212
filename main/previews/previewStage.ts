/**
 * Shows one untrusted page at a time over its place in the window: hidden until it has loaded, replaced without a blank
 * moment by its next version, and gone with all that it stored. What is shown is decided by those who call it.
 */
import type { WebContentsView } from 'electron';
import type { LiveSurfaceScroll } from '../../core-adapter/live-surface/liveSurfaceBridge.ts';
import { type Clock, pause } from '../../shared/clock.ts';
import { Latest, type Turn } from '../../shared/latest.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { DesktopPreviewState } from '../../window-contract/requests/views/desktopPreviews.ts';
import type { ViewBounds } from '../../window-contract/requests/views/views.ts';
import { DEAD_PROXY, type UntrustedPartition } from '../shared/views/hardenedPartition.ts';
import { fittedBounds, type ViewHost } from '../shared/views/viewHost.ts';
import type { PageRules, WatchedPage } from '../shared/views/watchedPage.ts';
import {
  LOCAL_ARTIFACT_SCHEME,
  type LocalArtifactMount,
  type LocalArtifactMounts,
} from './local/localArtifactMounts.ts';
import {
  isAllowedLocalPreviewNavigation,
  isAllowedLocalPreviewRequest,
  isAllowedPreviewNavigation,
  isAllowedPreviewRequest,
  isAllowedWorkspacePreviewNavigation,
} from './previewRules.ts';

export const IDLE_PREVIEW: DesktopPreviewState = Object.freeze({
  status: 'idle',
  code: null,
  message: null,
  reason: null,
  mode: null,
  artifactId: null,
  artifactVersionId: null,
  projectId: null,
  runtimeBindingId: null,
  workspaceGrantId: null,
  runId: null,
  draftId: null,
  rendererOrigin: null,
  source: null,
});

export interface PreviewPartition {
  ready(): Promise<void>;
  /** False when something may be left. */
  wipe(closed?: Promise<unknown>): Promise<boolean>;
  /** Throws when the partition cannot serve a scheme. */
  serve(scheme: string, handler: (request: Request) => Response): unknown;
  openView(preferences: { preload?: string }, rules: PageRules): { view: WebContentsView; page: WatchedPage };
}

export interface PreviewStageOptions {
  /** In memory. What Core renders never shares one with what this computer serves. */
  partition: string;
  local?: { partition: string; mounts: LocalArtifactMounts };
  openPartition(row: UntrustedPartition): PreviewPartition;
  hostWindow(): ViewHost | null;
  /** Runs in every page, apart from its own scripts, so that a person can point at its elements. */
  selectionBridge?: string;
  authGeneration(): number;
  signedIn(): boolean;
  emit(state: DesktopPreviewState): void;
  log: Pick<Log, 'info' | 'warn'>;
  clock: Clock;
}

/** Where a page may go and what it may load. */
interface Bounds {
  allowedOrigin: string | null;
  workspaceGrantId: string | null;
  localHost: string | null;
}
const NOWHERE: Bounds = { allowedOrigin: null, workspaceGrantId: null, localHost: null };

interface Shown extends Bounds {
  view: WebContentsView;
  page: WatchedPage;
  host: ViewHost;
  turn: Turn;
  generation: number;
  isAttached: boolean;
}
interface Kept {
  shown: Shown;
  state: DesktopPreviewState;
}

export type PreviewFailure = Pick<DesktopPreviewState, 'code' | 'message'> & { reason?: string | null };
const LOAD_FAILED: PreviewFailure = {
  code: 'desktop_preview_load_failed',
  message: 'The secure preview could not be loaded.',
};
const NO_WINDOW: PreviewFailure = {
  code: 'desktop_preview_window_unavailable',
  message: 'The app window is unavailable.',
};
/** While something of the window's page lies over it. */
const isOutOfTheWay = ({ width, height }: Electron.Rectangle) => width <= 1 && height <= 1;
/** Two frames, in which the page scrolls to where the one before it was. */
const SCROLL_MS = 34;
/** A page that never closes must not hold up the wipes of all later ones. */
const CLOSING_HOLDS_WIPE_MS = 10_000;

export interface OpeningPage {
  address: string;
  options?: Electron.LoadURLOptions;
  background: string;
  /** What else is published once the view is there. */
  fields?: Partial<DesktopPreviewState>;
}

export class PreviewStage {
  readonly #options: PreviewStageOptions;
  readonly #launches = new Latest();
  #turn: Turn = this.#launches.next();
  #state = IDLE_PREVIEW;
  #shown: Shown | null = null;
  #retiring: Kept | null = null;
  #bounds: Electron.Rectangle | null = null;
  #scroll: LiveSurfaceScroll | null = null;
  #core: PreviewPartition | null = null;
  #local: PreviewPartition | null = null;
  /** Where pages were since the last wipe. The next page waits for one, so none is begun for nothing. */
  readonly #used = new Set<PreviewPartition>();
  /** Settles when all pages that were let go have closed. */
  #closing: Promise<unknown> = Promise.resolve();
  #hasNoLocal: boolean;
  /** Called when a page is there, or loads anew in its view. */
  onOpen: (isAgain: boolean) => void = () => {};
  /** Called when a running draft has nothing to show it any more. */
  onLeave: () => void = () => {};
  /** The person left the page with Escape, which the caller may need for something else first. */
  onEscape: () => boolean = () => false;

  constructor(options: PreviewStageOptions) {
    this.#options = options;
    this.#hasNoLocal = !options.local;
  }

  get state(): DesktopPreviewState {
    return this.#state;
  }
  get turn(): Turn {
    return this.#turn;
  }
  get page(): WatchedPage | null {
    return this.#shown?.page.isLive() ? this.#shown.page : null;
  }
  get localHost(): string | null {
    return this.#shown?.localHost ?? null;
  }
  get workspaceGrantId(): string | null {
    return this.#shown?.workspaceGrantId ?? null;
  }
  get isShowing(): boolean {
    return this.#shown !== null || ['launching', 'open'].includes(this.#state.status);
  }

  publish(fields: Partial<DesktopPreviewState>): DesktopPreviewState {
    this.#state = { ...this.#state, ...fields };
    this.#options.emit(this.#state);
    return this.#state;
  }

  setBounds(input: unknown): boolean {
    const host = this.#shown?.host ?? this.#options.hostWindow();
    const fitted = fittedBounds(input, host && !host.isDestroyed() ? host.getContentBounds() : null);
    if (!fitted) return false;
    const isSame = JSON.stringify(fitted) === JSON.stringify(this.#bounds);
    this.#bounds = fitted;
    // One that still waits for its next version must not lie over what has come in its place meanwhile.
    for (const one of isSame ? [] : [this.#shown, this.#retiring?.shown]) {
      if (!one?.page.isLive()) continue;
      one.view.setBounds(fitted);
      one.host.coverBrowserView(one.view, isOutOfTheWay(fitted));
    }
    return true;
  }

  /**
   * The beginning of every launch. `base` says what will be shown; a seamless one of the same owner leaves the page that
   * is there in the window until then. Null when nothing can be shown now, which is published.
   */
  begin(
    base: DesktopPreviewState,
    input: { bounds?: ViewBounds | undefined; scroll: LiveSurfaceScroll | null },
    isSeamless: boolean,
  ): Turn | null {
    const canStay = isSeamless && this.#shown?.isAttached && this.#state.status === 'open';
    if (canStay) this.#retire(input.scroll);
    else this.teardown();
    const problem = this.#options.signedIn()
      ? this.#liveHost()
        ? null
        : NO_WINDOW
      : { code: 'not_signed_in', message: 'Sign in to VeskBrell first.' };
    if (problem) {
      this.teardown();
      this.#state = base;
      this.publish({ status: 'error', ...problem });
      return null;
    }
    if (input.bounds !== undefined) this.setBounds(input.bounds);
    this.#state = base;
    this.publish({ status: 'launching' });
    return this.#turn;
  }

  #liveHost(): ViewHost | null {
    const host = this.#options.hostWindow();
    return host && !host.isDestroyed() ? host : null;
  }

  /** A page that Core renders. It has loaded, or failed, when this resolves. */
  async openCore(
    turn: Turn,
    bounds: Pick<Bounds, 'allowedOrigin' | 'workspaceGrantId'>,
    page: OpeningPage,
  ): Promise<void> {
    this.#core ??= this.#options.openPartition({
      name: this.#options.partition,
      admits: ({ url, resourceType }) => isAllowedPreviewRequest(url, this.#reaches(), resourceType),
      refusal: 'Desktop preview blocked a request outside the renderer origin.',
    });
    await this.#open(this.#core, turn, { ...NOWHERE, ...bounds }, page);
  }

  /** A page that stays until its next version is there goes on loading its own. */
  #reaches = () => (this.#shown ?? this.#retiring?.shown)?.allowedOrigin ?? null;

  /** False when this computer cannot serve it: its mount is gone then, and the caller asks Core. */
  async openLocal(turn: Turn, mount: LocalArtifactMount, page: Omit<OpeningPage, 'address'>): Promise<boolean> {
    const partition = this.#localPartition();
    if (!partition) {
      this.#options.local?.mounts.unmount(mount.host);
      return false;
    }
    const fields = { ...page.fields, rendererOrigin: null, source: 'local' as const };
    await this.#open(partition, turn, { ...NOWHERE, localHost: mount.host }, { ...page, address: mount.url, fields });
    // One that was overtaken while it waited has no view that would take the mount along.
    const isHeld = [this.#shown, this.#retiring?.shown].some(one => one?.localHost === mount.host);
    if (!isHeld) this.#options.local?.mounts.unmount(mount.host);
    return true;
  }

  get canServe(): boolean {
    return this.#localPartition() !== null;
  }

  #localPartition(): PreviewPartition | null {
    const { local, openPartition, log } = this.#options;
    if (this.#local || !local || this.#hasNoLocal) return this.#local;
    try {
      const partition = openPartition({
        name: local.partition,
        admits: ({ url }) => isAllowedLocalPreviewRequest(url, this.#shown?.localHost ?? null),
        proxy: DEAD_PROXY,
        refusal: 'Local preview blocked a request outside its document.',
      });
      partition.serve(LOCAL_ARTIFACT_SCHEME, local.mounts.handle);
      this.#local = partition;
    } catch (error) {
      this.#hasNoLocal = true;
      log.warn(`Local preview unavailable: ${messageOf(error)}`);
    }
    return this.#local;
  }

  async #open(partition: PreviewPartition, turn: Turn, bounds: Bounds, page: OpeningPage) {
    await partition.ready();
    if (!turn.current) return;
    const host = this.#liveHost();
    if (!host) return this.#fail(NO_WINDOW);
    const { selectionBridge, authGeneration } = this.#options;
    this.#used.add(partition);
    let shown: Shown | null = null;
    const isStale = () => !shown?.turn.current || this.#shown !== shown;
    const opened = partition.openView(selectionBridge ? { preload: selectionBridge } : {}, {
      mayNavigate: (address, isMainFrame) => {
        const isAllowed =
          !isStale() && (mayNavigate(address, bounds) || (!isMainFrame && address.startsWith('about:')));
        if (!isAllowed) this.#options.log.info('Desktop preview blocked a navigation outside the renderer.');
        return isAllowed;
      },
      onKey: ({ type, key }) => type === 'keyDown' && key === 'Escape' && !isStale() && this.onEscape(),
      onGone: () => {
        if (isStale()) return;
        this.#fail({ code: 'desktop_preview_renderer_gone', message: 'The preview stopped unexpectedly.' });
      },
      onLoadFailed: () => void (isStale() || this.fail(LOAD_FAILED)),
      onLoaded: () => {
        if (isStale()) return;
        if (this.#state.status === 'open') this.onOpen(true);
        else this.#ready(turn);
      },
    });
    shown = { ...opened, ...bounds, host, turn, generation: authGeneration(), isAttached: false };
    this.#shown = shown;
    opened.view.setBackgroundColor(page.background);
    if (this.#bounds) opened.view.setBounds(this.#bounds);
    // In no window it would have no size, and a page that draws itself as it loads would draw nothing.
    host.hideBrowserView(opened.view);
    if (page.fields) this.publish(page.fields);
    try {
      await opened.page.load(page.address, page.options);
    } catch (error) {
      // Most failures were told by the page's own event by now.
      if (turn.current) this.fail({ ...LOAD_FAILED, message: messageOf(error) });
      return;
    }
    this.#ready(turn);
  }

  #ready(turn: Turn) {
    const shown = this.#shown;
    if (!turn.current || this.#state.status !== 'launching' || !shown) return;
    if (shown.host.isDestroyed()) return void this.#fail(NO_WINDOW);
    const attach = () => {
      if (!turn.current || this.#state.status !== 'launching' || this.#shown !== shown) return;
      shown.host.addBrowserView(shown.view);
      shown.isAttached = true;
      if (this.#bounds) shown.view.setBounds(this.#bounds);
      this.#dropRetiring();
      this.publish({ status: 'open', code: null, message: null, reason: null });
      this.onOpen(false);
    };
    const scroll = this.#scroll;
    this.#scroll = null;
    if (!scroll || !this.send({ type: 'scroll.restore', ...scroll })) return attach();
    this.#options.clock.after(SCROLL_MS, attach);
  }

  /** A command for the script that runs beside the page's own. */
  send(command: { type: string } & Record<string, unknown>): boolean {
    if (!this.#options.selectionBridge || !this.page) return false;
    this.page.page.send(DESKTOP_PREVIEW_SELECTION_COMMAND, command);
    return true;
  }

  isFrom(sender: unknown): boolean {
    return this.page !== null && this.page.page === sender;
  }

  /** What was to be shown cannot be. The last good page comes back where there is one. */
  fail(failure: PreviewFailure): void {
    if (!this.#restore(failure)) this.#fail(failure);
  }

  #fail(failure: PreviewFailure) {
    this.teardown();
    this.publish({ status: 'error', ...failure });
  }

  #retire(scroll: LiveSurfaceScroll | null) {
    this.#dropRetiring();
    this.#retiring = { shown: this.#shown!, state: this.#state };
    this.#shown = null;
    this.#scroll = scroll;
    this.#turn = this.#launches.next();
    this.onLeave();
  }

  #restore({ code, message, reason = null }: PreviewFailure): boolean {
    const { shown: kept, state } = this.#retiring ?? {};
    const canReturn =
      state?.status === 'open' &&
      this.#state.status === 'launching' &&
      !kept?.host.isDestroyed() &&
      kept?.page.isLive() &&
      kept.generation === this.#options.authGeneration();
    if (!kept || !state || !canReturn) return false;
    this.#retiring = null;
    const failed = this.#shown;
    this.#turn = this.#launches.next();
    if (failed) this.#letGo(failed);
    this.#scroll = null;
    this.onLeave();
    // Whoever waits for the new version hears first that it does not come.
    this.publish({ status: 'error', code, message, reason });
    kept.turn = this.#turn;
    this.#shown = kept;
    if (this.#bounds) kept.view.setBounds(this.#bounds);
    this.#state = state;
    this.publish({});
    return true;
  }

  #letGo({ host, view, page, localHost }: Shown) {
    if (localHost) this.#options.local?.mounts.unmount(localHost);
    host.removeBrowserView(view);
    this.#closing = Promise.all([this.#closing, this.within(page.close(), CLOSING_HOLDS_WIPE_MS)]);
  }

  #dropRetiring() {
    const kept = this.#retiring;
    this.#retiring = null;
    if (kept) this.#letGo(kept.shown);
  }

  /** Nothing is left of what was shown, and nothing is published. */
  teardown(): void {
    this.#turn = this.#launches.next();
    const shown = this.#shown;
    this.#shown = null;
    this.#scroll = null;
    this.#dropRetiring();
    if (shown) this.#letGo(shown);
    this.onLeave();
    for (const partition of this.#used) void this.#wipe(partition);
  }

  async #wipe(partition: PreviewPartition) {
    this.#used.delete(partition);
    const isWiped = await partition.wipe(this.#closing).catch(() => false);
    if (!isWiped) this.#used.add(partition);
  }

  /** Resolves when the clock has run, or what is waited for has settled. */
  within(promise: Promise<unknown>, ms: number): Promise<unknown> {
    return Promise.race([promise.catch(() => {}), pause(this.#options.clock, ms)]);
  }
}

export const DESKTOP_PREVIEW_SELECTION_COMMAND = 'previewSelection:command';

function mayNavigate(address: string, { localHost, allowedOrigin, workspaceGrantId }: Bounds): boolean {
  if (localHost) return isAllowedLocalPreviewNavigation(address, localHost);
  if (workspaceGrantId) return isAllowedWorkspacePreviewNavigation(address, allowedOrigin, workspaceGrantId);
  return isAllowedPreviewNavigation(address, allowedOrigin);
}
