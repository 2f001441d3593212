import type { BrowserWindow, WebContentsView } from 'electron';
import { isRecord } from '../../../shared/reading/read.ts';
import { type KeysWindow, keysOf } from '../window/windowKeys.ts';

type Rectangle = Electron.Rectangle;

/** What is asked of a window that holds views. */
export type HostWindow = Pick<BrowserWindow, 'isDestroyed' | 'getContentBounds' | 'once'> &
  KeysWindow & {
    readonly contentView: Pick<BrowserWindow['contentView'], 'addChildView' | 'removeChildView'>;
  };

/** What lies above what. Pages of the same height lie in the order in which they came. */
export const ViewHeight = { page: 0, overlay: 1 } as const;
export type ViewHeight = (typeof ViewHeight)[keyof typeof ViewHeight];

/** The views of one window. Nobody else adds any to it, so that their order holds. */
export interface ViewHost {
  /** Takes the view out of another window first. Nothing happens when it can be seen in this one. */
  addBrowserView(view: WebContentsView, height?: ViewHeight): void;
  /**
   * Out of sight, but in the window: in none the platform never draws it, and whoever wants its picture waits for ever.
   * Give it a size before. `isCovered`: a dialog lies over it, and the person goes on writing there afterwards.
   */
  hideBrowserView(view: WebContentsView, isCovered?: boolean): void;
  /** For a view that is moved away under a dialog: the person goes on writing there afterwards. */
  coverBrowserView(view: WebContentsView, isCovered: boolean): void;
  removeBrowserView(view: WebContentsView): void;
  /** The person goes on writing in this view, or will once they are back in the window. */
  focusBrowserView(view: WebContentsView): void;
  /** Nothing is written in this view any more: whoever has done so goes on in the chat. */
  readBrowserView(view: WebContentsView): void;
  isDestroyed(): boolean;
  /** Its width and height count: views are placed within them. */
  getContentBounds(): Rectangle;
}

const hosts = new WeakMap<HostWindow, ViewHost>();
/** Where each view is now; null once it was taken out. */
const homes = new WeakMap<WebContentsView, ViewHost | null>();

/** The same object for the same window. */
export function viewHostOf(window: HostWindow): ViewHost;
export function viewHostOf(window: HostWindow | null): ViewHost | null;
export function viewHostOf(window: HostWindow | null): ViewHost | null {
  if (!window) return null;
  let host = hosts.get(window);
  if (!host) hosts.set(window, (host = createViewHost(window)));
  return host;
}

function createViewHost(window: HostWindow): ViewHost {
  interface Held {
    height: ViewHeight;
    isHidden: boolean;
    /** The platform takes it from the view when the page ends. */
    page: WebContentsView['webContents'];
  }
  const views = new Map<WebContentsView, Held>();
  const keys = keysOf(window);
  let isWatched = false;

  function put(view: WebContentsView, height: ViewHeight, isHidden: boolean) {
    const page = view.webContents;
    if (!views.has(view)) {
      if (!homes.has(view)) page.once('destroyed', () => homes.get(view)?.removeBrowserView(view));
      homes.get(view)?.removeBrowserView(view);
      homes.set(view, host);
    }
    if (!isWatched) window.once('closed', closeViews);
    isWatched = true;
    view.setVisible(!isHidden);
    const above = [...views].filter(([, its]) => its.height > height);
    window.contentView.addChildView(view);
    views.set(view, { height, isHidden, page });
    // Adding one that is there already only lifts it.
    for (const [other] of above) window.contentView.addChildView(other);
  }

  const host: ViewHost = {
    addBrowserView(view, height = ViewHeight.page) {
      if (views.get(view)?.isHidden === false) return;
      put(view, height, false);
      keys.shows(view.webContents);
    },
    hideBrowserView(view, isCovered) {
      const held = views.get(view);
      if (held?.isHidden) return;
      put(view, held?.height ?? ViewHeight.page, true);
      keys.hides(view.webContents, isCovered);
    },
    coverBrowserView(view, isCovered) {
      const held = views.get(view);
      if (!held || held.isHidden) return;
      if (isCovered) keys.hides(held.page, true);
      else keys.shows(held.page);
    },
    removeBrowserView(view) {
      const held = views.get(view);
      if (!held) return;
      views.delete(view);
      homes.set(view, null);
      keys.hides(held.page);
      try {
        window.contentView.removeChildView(view);
      } catch {
        // The window has gone, and its views with it.
      }
    },
    focusBrowserView: view => keys.goOn(view.webContents),
    readBrowserView: view => keys.reads(view.webContents, true),
    isDestroyed: () => window.isDestroyed(),
    getContentBounds: () => window.getContentBounds(),
  };

  /** Their leave handlers run, but nobody is left who could be asked whether to stay. */
  function closeViews() {
    for (const [view, { page }] of [...views]) {
      host.removeBrowserView(view);
      if (page.isDestroyed()) continue;
      page.on('will-prevent-unload', event => event.preventDefault());
      page.close({ waitForBeforeUnload: true });
    }
  }
  return host;
}

/** Of the order of the largest screens. */
const MAX_BOUND = 16_384;

/**
 * A place in whole pixels within the window, as a page or a peer gave it; null when nothing of it is left there. Without
 * a window only its own sense is tested.
 */
export function fittedBounds(input: unknown, content: { width: number; height: number } | null): Rectangle | null {
  if (!isRecord(input)) return null;
  const number = (name: string) => (input[name] === undefined ? Number.NaN : Math.floor(Number(input[name]) + 0.5));
  const [x, y, width, height] = [number('x'), number('y'), number('width'), number('height')];
  if (![x, y, width, height].every(Number.isFinite)) return null;
  const limit = (size: number | undefined) => clamp(Math.round(size ?? MAX_BOUND), MAX_BOUND);
  const [maxX, maxY] = [limit(content?.width), limit(content?.height)];
  const place = { x: clamp(x, maxX), y: clamp(y, maxY) };
  const fitted = { ...place, width: clamp(width, maxX - place.x), height: clamp(height, maxY - place.y) };
  return fitted.width < 1 || fitted.height < 1 ? null : fitted;
}

const clamp = (value: number, most: number) => Math.min(Math.max(value, 0), most);
