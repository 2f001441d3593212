/** The pages of tabs: made when they are needed, and seen one at a time. */
import { sameJson } from '../../shared/json.ts';
import { createListeners } from '../../shared/listeners.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { type InAppBrowserPlacement, securityOfUrl } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { fittedBounds, type ViewHost } from '../shared/views/viewHost.ts';
import type { BrowserCore } from './browserCore.ts';
import {
  type BrowserView,
  type InAppBrowserTabRecord,
  isLanUrl,
  isWebAddress,
  pageOf,
  UNRESPONSIVE,
} from './browserTab.ts';

export interface PagesOptions {
  core: BrowserCore;
  hostWindow(): ViewHost | null;
  /** Empty, in the account's partition. */
  createView(): BrowserView;
  /** Before the page loads anything. */
  wire(tab: InAppBrowserTabRecord, view: BrowserView): void;
}

const PAGE_BACKGROUND = '#ffffff';
/** Of pages that nobody has made room for yet. */
const UNSEEN_SIZE = { x: 0, y: 0, width: 1024, height: 768 };
const AWAITED_FOR_MS = 2000;
/** So ends a load without a failure of its own: another took its place, it was stopped, or it leads to a file. */
const ENDED: ReadonlySet<string> = new Set(['ERR_ABORTED', 'ERR_FAILED']);

export type Pages = ReturnType<typeof createPages>;

export function createPages({ core, hostWindow, createView, wire }: PagesOptions) {
  const { state, changed } = core;
  const observers = createListeners<[InAppBrowserPlacement]>();
  let bounds: InAppBrowserPlacement['bounds'] = null;
  let obscured = false;
  /** The page that is seen. All others lie hidden in the window, where the assistant can still look at them. */
  let attached: { view: BrowserView; window: ViewHost } | null = null;
  /** Gets the keys if there is room for it soon: a page out of sight cannot have them. */
  let awaited: { view: BrowserView; until: number } | null = null;
  let told: InAppBrowserPlacement | null = null;
  const closings = new Set<Promise<void>>();

  const placement = (): InAppBrowserPlacement => ({
    activeTabId: state.activeTabId,
    bounds,
    hidden: attached === null,
  });

  /** Answers whether the person was writing there. */
  function detach(isCovered = false): boolean {
    const { view, window } = attached ?? {};
    attached = null;
    if (!view || !window || window.isDestroyed() || !view.webContents || view.webContents.isDestroyed()) return false;
    const hadKeys = view.webContents.isFocused();
    window.hideBrowserView(view, isCovered);
    return hadKeys;
  }

  /** The one place where a page comes into sight or leaves it. */
  function syncAttachment() {
    const window = hostWindow();
    const active = core.tabOf(state.activeTabId);
    const isRoom = bounds !== null && !obscured && window !== null && !window.isDestroyed();
    const wanted = isRoom && active && pageOf(active) ? active.view : null;
    const isOther = attached !== null && (attached.view !== wanted || attached.window !== window);
    const hadKeys = isOther && detach(obscured);
    if (wanted && window && bounds) {
      wanted.setBounds(bounds);
      window.addBrowserView(wanted);
      attached = { view: wanted, window };
      // From one page to the next, as in any browser.
      const isAwaited = awaited?.view === wanted && core.clock.now() < awaited.until;
      if (hadKeys || isAwaited) window.focusBrowserView(wanted);
      awaited = null;
    }
    const next = placement();
    if (sameJson(next, told)) return;
    told = next;
    observers.tell(next);
  }

  function ensureView(tab: InAppBrowserTabRecord): BrowserView {
    if (tab.view && pageOf(tab)) return tab.view;
    const view = createView();
    view.setBackgroundColor(PAGE_BACKGROUND);
    // Without a size it would not even be laid out, and what the assistant reads there is to look as a person sees it.
    view.setBounds(bounds ?? UNSEEN_SIZE);
    const window = hostWindow();
    if (window && !window.isDestroyed()) window.hideBrowserView(view);
    tab.view = view;
    tab.committed = null;
    wire(tab, view);
    return view;
  }

  /** Answers whether the person was writing there. */
  function destroyView(tab: InAppBrowserTabRecord): boolean {
    const { view } = tab;
    tab.view = null;
    tab.committed = null;
    tab.isHostLoading = false;
    tab.loading = false;
    tab.loads.end();
    if (!view) return false;
    const hadKeys = attached?.view === view && detach();
    const window = hostWindow();
    if (window && !window.isDestroyed()) window.removeBrowserView(view);
    const { webContents } = view;
    if (webContents.isDestroyed()) return hadKeys;
    const closing = new Promise<void>(resolve => {
      webContents.once('destroyed', () => {
        closings.delete(closing);
        resolve();
      });
    });
    closings.add(closing);
    webContents.close();
    return hadKeys;
  }

  async function follow(tab: InAppBrowserTabRecord, view: BrowserView, url: string) {
    const turn = tab.loads.next();
    tab.isHostLoading = true;
    try {
      await view.webContents.loadURL(url);
      if (turn.current) tab.isHostLoading = false;
    } catch (error) {
      if (!turn.current || !core.isLive(tab, view)) return;
      tab.isHostLoading = false;
      const code = isRecord(error) && typeof error['code'] === 'string' ? error['code'] : 'load_failed';
      // A failure was told before.
      if (ENDED.has(code) && tab.errorCode === null) {
        // What was on its way never came: the address of what is shown counts again.
        if (tab.committed && tab.url !== tab.committed.url) tab.url = tab.committed.url;
        if (tab.committed && tab.security !== 'blocked') tab.security = tab.committed.security;
        if (!view.webContents.isDestroyed()) tab.loading = view.webContents.isLoading();
      } else {
        if (tab.security !== 'blocked') Object.assign(tab, { errorCode: tab.errorCode ?? code, security: 'error' });
        tab.loading = false;
      }
      changed();
    }
  }

  return {
    syncAttachment,
    /** The person goes on in this page. */
    focus({ view }: InAppBrowserTabRecord) {
      if (view && attached?.view === view) attached.window.focusBrowserView(view);
      else awaited = view && { view, until: core.clock.now() + AWAITED_FOR_MS };
    },
    ensureView,
    destroyView,
    /** Until its last moment a page can store something: what is to be forgotten waits for this. */
    closed: () => Promise.all(closings),
    placement,
    onPlacement: observers.add,

    /** The tabs stay, and load again when they are shown. */
    dropAllViews() {
      for (const tab of state.tabs) destroyView(tab);
      syncAttachment();
    },

    load(tab: InAppBrowserTabRecord, url: string) {
      const { view } = tab;
      if (!view) return;
      // It could not even make room for the next page.
      if (tab.errorCode === UNRESPONSIVE) view.webContents.forcefullyCrashRenderer();
      tab.hasUsedPreview = false;
      const isLan = tab.lanHostsNoticed.size > 0 && isLanUrl(url, core.policy);
      Object.assign(tab, { url, loading: true, progress: 0.1, blockedCode: null, errorCode: null });
      tab.security = securityOfUrl(url, isLan);
      core.noteLan(tab, url);
      void follow(tab, view, url);
    },

    /** It went by itself. */
    pageGone(tab: InAppBrowserTabRecord, view: BrowserView) {
      if (attached?.view === view) detach();
      if (tab.view !== view) return;
      tab.view = null;
      tab.committed = null;
      tab.loading = false;
      tab.isHostLoading = false;
      if (state.tabs.includes(tab)) changed();
    },

    /** A tab without a page gets it, and loads its address. False when there is nothing to load. */
    wake(tab: InAppBrowserTabRecord): boolean {
      if (tab.view || !isWebAddress(tab.url)) return false;
      ensureView(tab);
      this.load(tab, tab.url);
      return true;
    },

    setBounds(input: unknown): boolean {
      if (input === null || input === undefined) {
        bounds = null;
        syncAttachment();
        return true;
      }
      const window = hostWindow();
      const fitted = fittedBounds(input, window && !window.isDestroyed() ? window.getContentBounds() : null);
      if (!fitted) return false;
      bounds = fitted;
      // A tab that came back with the list of tabs loads now that somebody sees it.
      const active = core.tabOf(state.activeTabId);
      if (active && this.wake(active)) changed();
      syncAttachment();
      return true;
    },

    setObscured(flag: boolean): true {
      obscured = flag;
      syncAttachment();
      return true;
    },
  };
}
