import type { WebContentsView } from 'electron';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { Latest } from '../../../shared/latest.ts';
import type { ViewPlacedAnswer, ViewPlacement } from '../../../window-contract/requests/views/views.ts';
import { fittedBounds, type ViewHeight, type ViewHost } from './viewHost.ts';

export interface PlacedView {
  place(placement: ViewPlacement): Promise<ViewPlacedAnswer>;
}

/**
 * The views that pages keep a place for, by the id under which their subject opened them. `enter` gives the keys to one, `leave`
 * takes them back, and `callBack` does so once the person rests, as long as it is asked for.
 */
export function createPlacedViews({
  enter,
  leave,
  callBack,
  showsSecret,
}: {
  enter(isBrought: boolean, key: string): boolean;
  leave(): boolean;
  callBack(isAsked: boolean): void;
  showsSecret(hasCaret: boolean): Promise<boolean>;
}) {
  const views = new Map<string, PlacedView>();
  return {
    /** Answers what takes it back. A newer view of the same id replaces the older one. */
    offer(id: string, view: PlacedView): () => void {
      views.set(id, view);
      return () => void (views.get(id) === view && views.delete(id));
    },
    handlers: {
      'view:place': async (_event: unknown, id: string, placement: ViewPlacement): Promise<ViewPlacedAnswer> =>
        (await views.get(id)?.place(placement)) ?? { success: false },
      'view:enter': (_event: unknown, isBrought: boolean, key: string) => ({ success: enter(isBrought, key) }),
      'view:leave': () => ({ success: leave() }),
      'view:showsSecret': async (_event: unknown, hasCaret: boolean) => ({ success: await showsSecret(hasCaret) }),
      'view:callBack': (_event: unknown, isAsked: boolean) => callBack(isAsked),
    },
  };
}

export type PlacedViews = ReturnType<typeof createPlacedViews>;

export interface PlacementOptions {
  view: WebContentsView;
  host(): ViewHost | null;
  height?: ViewHeight;
  /** False for a view whose content the window's own page must never hold. */
  givesSnapshot?: boolean;
  clock?: Clock;
}

/** A dialog must not wait long for the picture of what it covers. */
const SNAPSHOT_WITHIN_MS = 400;
const SNAPSHOT_QUALITY = 70;

/** Keeps a view where the window's page has room for it. Out of sight it goes on, and can be photographed. */
export function placementOf(options: PlacementOptions): PlacedView {
  const { view, host, height, givesSnapshot = true, clock = systemClock } = options;
  // The platform takes it from the view when the page ends.
  const page = view.webContents;
  const newest = new Latest();
  let drawn = '';

  /** Null when it takes too long or fails: the place then stays empty under the dialog. */
  async function snapshot(): Promise<string | undefined> {
    const taken = page
      .capturePage()
      .then(picture => (picture.isEmpty() ? undefined : dataUrlOf(picture.toJPEG(SNAPSHOT_QUALITY))))
      .catch(() => undefined);
    return Promise.race([taken, pause(clock, SNAPSHOT_WITHIN_MS).then(() => undefined)]);
  }

  return {
    async place({ bounds, isShown, isObscured }) {
      const turn = newest.next();
      const window = host();
      if (!window || window.isDestroyed() || page.isDestroyed()) return { success: false };
      const fitted = fittedBounds(bounds, window.getContentBounds());
      if (fitted && JSON.stringify(fitted) !== drawn) {
        view.setBounds(fitted);
        drawn = JSON.stringify(fitted);
      }
      if (fitted && isShown && !isObscured) {
        window.addBrowserView(view, height);
        return { success: true };
      }
      const picture = fitted && isShown && givesSnapshot ? await snapshot() : undefined;
      if (turn.current) window.hideBrowserView(view, isShown && isObscured);
      return { success: fitted !== null, ...(picture && { snapshot: picture }) };
    },
  };
}

const dataUrlOf = (jpeg: Buffer) => `data:image/jpeg;base64,${jpeg.toString('base64')}`;
