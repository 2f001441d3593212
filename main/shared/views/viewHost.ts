import type { BrowserWindow, WebContentsView } from 'electron';
import { isRecord } from '../../../shared/reading/read.ts';

type Rectangle = Electron.Rectangle;

/** What is asked of a window that holds views. */
export type HostWindow = Pick<BrowserWindow, 'isDestroyed' | 'getContentBounds' | 'once'> & {
  readonly contentView: Pick<BrowserWindow['contentView'], 'addChildView' | 'removeChildView'>;
};

/** What lies above what. Pages of the same height lie in the order in which they came. */
export const ViewHeight = { page: 0, overlay: 1 } as const;
export type ViewHeight = (typeof ViewHeight)[keyof typeof ViewHeight];

/** The views of one window. Nobody else adds any to it, so that their order holds. */
export interface ViewHost {
  /** Takes the view out of another window first. Nothing happens when it is in this one. */
  addBrowserView(view: WebContentsView, height?: ViewHeight): void;
  removeBrowserView(view: WebContentsView): void;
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
  const heights = new Map<WebContentsView, ViewHeight>();
  let isWatched = false;
  const host: ViewHost = {
    addBrowserView(view, height = ViewHeight.page) {
      if (heights.has(view)) return;
      if (!homes.has(view)) view.webContents.once('destroyed', () => homes.get(view)?.removeBrowserView(view));
      homes.get(view)?.removeBrowserView(view);
      homes.set(view, host);
      if (!isWatched) window.once('closed', closeViews);
      isWatched = true;
      const above = [...heights].filter(([, its]) => its > height);
      window.contentView.addChildView(view);
      heights.set(view, height);
      // Adding one that is there already only lifts it.
      for (const [other] of above) window.contentView.addChildView(other);
    },
    removeBrowserView(view) {
      if (!heights.delete(view)) return;
      homes.set(view, null);
      try {
        window.contentView.removeChildView(view);
      } catch {
        // The window has gone, and its views with it.
      }
    },
    isDestroyed: () => window.isDestroyed(),
    getContentBounds: () => window.getContentBounds(),
  };

  /** Their leave handlers run, but nobody is left who could be asked whether to stay. */
  function closeViews() {
    for (const view of [...heights.keys()]) {
      host.removeBrowserView(view);
      const page = view.webContents;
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
