/** From the ref that the model names to a place in the page that can be pressed, or to why it cannot. */
import type { Protocol } from 'devtools-protocol';
import type { InAppBrowserPointV1, InAppBrowserRectV1 } from '../../../core-contracts/browser/actionRecords.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { BrowserRuns, SnapshotRef } from './browserRuns.ts';
import { Failure, Gone, OutOfView, orNull } from './calls.ts';
import { type DomLayout, LAYOUT_STYLES, readDomSnapshot } from './domLayout.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import {
  coveredMessage,
  DISMISS_WORDS,
  filledMessage,
  type HiddenFact,
  hiddenBehind,
  hiddenMessage,
  type RefOf,
  snapshotVisibility,
} from './inAppBrowserVisibility.ts';
import type { Cdp, HeldElement, PageAccess, PageTab } from './pageAccess.ts';

export interface Viewport {
  width: number;
  height: number;
  pageX: number;
  pageY: number;
}
export interface Point {
  x: number;
  y: number;
}
export interface Box extends Point {
  width: number;
  height: number;
}

export interface ResolvedTarget {
  backendNodeId: number;
  name: string;
  box: Box;
  rect: InAppBrowserRectV1;
  /** As it was when the box was measured: bringing the element into view may have scrolled the page. */
  viewport: Viewport;
}
export interface PressTarget extends ResolvedTarget {
  point: Point;
  /** What lies at the point: the element, or something that is pressed with it. Null when nobody can tell. */
  hit: number | null;
  /** A press there may set off more than the element says. */
  isShared: boolean;
}

/** Of `pressPlace`: a point, and the element's box, in pixels of its own document. */
interface PressPlace extends Box {
  left: number;
  top: number;
  /** -1: nothing of it is in view. 0: a press there is one on something else. 3: it is one on this element alone. */
  rank: number;
  /** What lies there instead; empty where the page lets presses through. */
  over: string;
  isInner: boolean;
  isFramed: boolean;
}
const OWN_ALONE = 3;

function readBox(value: unknown): Box | null {
  const { x, y, width, height } = isRecord(value) ? value : {};
  const isBox = [x, y, width, height].every(side => typeof side === 'number' && Number.isFinite(side));
  return isBox ? ({ x, y, width, height } as Box) : null;
}

function readPressPlace(value: unknown): PressPlace | null {
  if (!isRecord(value)) return null;
  const number = (name: string) => (typeof value[name] === 'number' && Number.isFinite(value[name]) ? value[name] : 0);
  return {
    x: number('x'),
    y: number('y'),
    left: number('left'),
    top: number('top'),
    width: number('width'),
    height: number('height'),
    rank: number('rank'),
    over: typeof value['over'] === 'string' ? value['over'] : '',
    isInner: value['isInner'] === true,
    isFramed: value['isFramed'] === true,
  };
}

/** In the page around its frame, which may be drawn at another size. */
function pointIn(box: Box, { x, y, left, top, width, height, isFramed }: PressPlace): Point {
  if (!isFramed) return { x, y };
  const scale = (drawn: number, own: number) => (drawn > 0 && own > 0 ? drawn / own : 1);
  return { x: box.x + (x - left) * scale(box.width, width), y: box.y + (y - top) * scale(box.height, height) };
}

const DEFAULT_VIEWPORT = { width: 1280, height: 800 };

export function layoutViewport(metrics: Protocol.Page.GetLayoutMetricsResponse): Viewport {
  const layout = metrics.cssLayoutViewport ?? metrics.layoutViewport;
  const visual = metrics.cssVisualViewport ?? metrics.visualViewport;
  const side = (value: number | undefined, fallback: number) => (value && value > 0 ? value : fallback);
  return {
    width: side(layout?.clientWidth, DEFAULT_VIEWPORT.width),
    height: side(layout?.clientHeight, DEFAULT_VIEWPORT.height),
    pageX: visual?.pageX ?? layout?.pageX ?? 0,
    pageY: visual?.pageY ?? layout?.pageY ?? 0,
  };
}

export function quadBox(quad: readonly number[] | undefined): Box | null {
  if (!quad || quad.length < 8 || !quad.every(Number.isFinite)) return null;
  const xs = quad.filter((_, at) => at % 2 === 0);
  const ys = quad.filter((_, at) => at % 2 === 1);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

/** Its middle, or that of the part that is in view. */
export function visiblePoint(box: Box, { width, height }: Pick<Viewport, 'width' | 'height'>): Point | null {
  const centre = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  if (centre.x >= 0 && centre.x <= width && centre.y >= 0 && centre.y <= height) return centre;
  const [left, top] = [Math.max(0, box.x), Math.max(0, box.y)];
  const [right, bottom] = [Math.min(width, box.x + box.width), Math.min(height, box.y + box.height)];
  if (right - left < 1 || bottom - top < 1) return null;
  return { x: (left + right) / 2, y: (top + bottom) / 2 };
}

const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max);
export const viewportOf = async (cdp: Cdp) => layoutViewport(await cdp('Page.getLayoutMetrics'));

export const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 });
export const pointRatio = ({ x, y }: Point, { width, height }: Viewport): InAppBrowserPointV1 => ({
  x: clamp(x / width, 0, 1),
  y: clamp(y / height, 0, 1),
});
/** As far as a fact may reach beyond the part that is in view. */
const FAR = 1e4;
const rectRatio = (box: Box, { width, height }: Viewport): InAppBrowserRectV1 => ({
  x: clamp(box.x / width, -FAR, FAR),
  y: clamp(box.y / height, -FAR, FAR),
  width: clamp(box.width / width, 0, FAR),
  height: clamp(box.height / height, 0, FAR),
});

const NOT_IN_SNAPSHOT = 'This ref is not in the latest snapshot of the page: take a new browser.snapshot.';
const MAX_RENEWALS = 4;
/** A list above it may grow each time one comes to its end. */
const MAX_SCROLLS = 5;
const covered = (detail: string) => new Failure('element_not_visible', detail);
const OFFSCREEN: HiddenFact = { kind: 'offscreen', control: null };

export type Targets = ReturnType<typeof createTargets>;

export function createTargets(
  { snapshots }: Pick<BrowserRuns, 'snapshots'>,
  { callOn, findAgain }: Pick<PageAccess, 'callOn' | 'findAgain'>,
) {
  const refsOf = (tabId: string) => [...(snapshots.get(tabId)?.refs ?? [])];
  const refLookup =
    (tabId: string): RefOf =>
    id =>
      refsOf(tabId).find(([, { backendNodeId }]) => backendNodeId === id)?.[0] ?? null;

  const pageLayout = (cdp: Cdp): Promise<DomLayout | null> =>
    orNull(
      cdp('DOMSnapshot.captureSnapshot', {
        computedStyles: LAYOUT_STYLES,
        includeDOMRects: false,
        includePaintOrder: false,
      }).then(readDomSnapshot),
    );

  async function diagnoseHidden(cdp: Cdp, backendNodeId: number, known?: DomLayout) {
    const layout = known ?? (await pageLayout(cdp));
    if (!layout?.has(backendNodeId)) return { present: false, fact: null };
    const tree = await orNull(cdp('Accessibility.getFullAXTree'));
    return { present: true, fact: snapshotVisibility(tree?.nodes ?? [], layout)(backendNodeId) };
  }

  /** The engine counts from the top of the page, not of what is in view. */
  async function hitTest(
    cdp: Cdp,
    { x, y }: Point,
    { pageX, pageY }: Pick<Viewport, 'pageX' | 'pageY'>,
  ): Promise<number | null> {
    const hit = await orNull(
      cdp('DOM.getNodeForLocation', {
        x: Math.round(x + pageX),
        y: Math.round(y + pageY),
        includeUserAgentShadowDOM: false,
        ignorePointerEventsNone: false,
      }),
    );
    return Number.isSafeInteger(hit?.backendNodeId) ? hit!.backendNodeId : null;
  }

  const notVisible = (tabId: string, fact: HiddenFact | null) =>
    new Failure('element_not_visible', hiddenMessage(fact, refLookup(tabId)));

  function refOf(tabId: string, ref: string): SnapshotRef {
    const known = snapshots.get(tabId)?.refs.get(ref);
    if (!known) throw new Failure('element_not_found', NOT_IN_SNAPSHOT);
    return known;
  }

  /** `mayBeEmpty`: what has no size may be pressed or written to through what is shown for it. */
  async function boxOf(
    cdp: Cdp,
    tabId: string,
    ref: string,
    isScrolled: boolean,
    mayBeEmpty = false,
  ): Promise<ResolvedTarget> {
    const { backendNodeId, name } = refOf(tabId, ref);
    const { document: seen } = snapshots.get(tabId)!;
    const [measured, document] = await Promise.all([
      // Sent together, done in turn: the box is that after the scrolling.
      orNull(
        Promise.all([
          isScrolled && cdp('DOM.scrollIntoViewIfNeeded', { backendNodeId }),
          cdp('DOM.getBoxModel', { backendNodeId }),
          viewportOf(cdp),
        ]),
      ),
      orNull(cdp('Page.getFrameTree').then(({ frameTree }) => frameTree.frame.loaderId)),
    ]);
    if (seen !== null && document !== null && document !== seen)
      throw new Failure('element_not_found', NOT_IN_SNAPSHOT);
    const isInner = !measured && mayBeEmpty;
    const [, model, viewport = isInner ? await viewportOf(cdp) : undefined] = measured ?? [];
    const box = isInner
      ? readBox(await orNull(callOn(cdp, backendNodeId, EXECUTOR_FIXED_FUNCTIONS.innerBox)))
      : (quadBox(model?.model?.border) ?? quadBox(model?.model?.content));
    if (!viewport || !box || (!mayBeEmpty && (box.width <= 0 || box.height <= 0))) {
      const { present, fact } = await diagnoseHidden(cdp, backendNodeId);
      if (!measured && !present) throw new Gone();
      throw notVisible(tabId, fact);
    }
    return { backendNodeId, name, box, rect: rectRatio(box, viewport), viewport };
  }

  /** Why an element can't be pressed: it is hidden, or something else lies all over it. Null when nobody can tell. */
  async function obstacle(cdp: Cdp, tabId: string, target: number, hit: number | null, place: PressPlace | null) {
    const layout = await pageLayout(cdp);
    if (layout?.hiddenKind(target)) return notVisible(tabId, (await diagnoseHidden(cdp, target, layout)).fact);
    const overlay = layout && hit !== null ? layout.coveringOverlay(target, hit) : null;
    if (!overlay) {
      if (!place || place.rank > 0) return null;
      const over = { name: place.over, ref: hit === null ? null : refLookup(tabId)(hit) };
      return covered(place.isInner ? filledMessage(over) : hiddenBehind(over));
    }
    const dismiss = refsOf(tabId)
      .filter(([, one]) => DISMISS_WORDS.test(one.name) && layout!.contains(overlay.backendNodeId, one.backendNodeId))
      .map(([ref, { name }]) => ({ ref, name }));
    return covered(coveredMessage(overlay, dismiss));
  }

  return {
    refLookup,
    /** Works on the element of a ref, or on the one that stands for the same by now: some pages build lists anew all the time. */
    async whileThere<T>({ cdp, tabId }: PageTab, ref: string, work: (at: SnapshotRef) => Promise<T>): Promise<T> {
      const known = refOf(tabId, ref);
      for (let triesLeft = MAX_RENEWALS; ; triesLeft--) {
        try {
          return await work(known);
        } catch (error) {
          const isGone = error instanceof Gone && triesLeft > 0;
          const readAt = known.readAt ?? [known.backendNodeId];
          const again = isGone ? await orNull(findAgain(cdp, ...readAt)) : null;
          if (again === null || again === known.backendNodeId) throw error;
          Object.assign(known, { backendNodeId: again, readAt });
        }
      }
    },
    pageLayout,
    hitTest,
    refOf,
    boxOf,

    /** `element` is the one that the ref names, or null where the page does not let it be reached. */
    async actionableBoxOf(
      cdp: Cdp,
      tabId: string,
      ref: string,
      element: Promise<HeldElement | null>,
    ): Promise<PressTarget> {
      const { pressPlace, scrollIntoCenter } = EXECUTOR_FIXED_FUNCTIONS;
      let target = await boxOf(cdp, tabId, ref, false, true);
      for (let scrolls = 0; ; scrolls++) {
        const { backendNodeId, viewport, box } = target;
        const { readAt, holds = [] } = refOf(tabId, ref);
        const found = orNull(
          element.then(one => one?.call(pressPlace, [readAt !== undefined], [...(readAt ?? []), ...holds])),
        );
        const place = readPressPlace(await found);
        const point = !place ? visiblePoint(box, viewport) : place.rank < 0 ? null : pointIn(box, place);
        let failure: Failure | null;
        let isLast = scrolls > 0;
        if (point && visiblePoint({ ...point, width: 0, height: 0 }, viewport)) {
          const hit = await hitTest(cdp, point, viewport);
          const isSure = place !== null && place.rank > 0 && !place.isFramed;
          const isFree = isSure || hit === null || hit === backendNodeId;
          failure = isFree ? null : await obstacle(cdp, tabId, backendNodeId, hit, place);
          if (!failure) return { ...target, point, hit, isShared: place?.rank !== OWN_ALONE };
        } else {
          isLast = scrolls === MAX_SCROLLS;
          const { fact } = isLast ? await diagnoseHidden(cdp, backendNodeId) : { fact: null };
          failure = new OutOfView(hiddenMessage(fact ?? OFFSCREEN, refLookup(tabId)));
        }
        if (isLast) throw failure;
        const scrolled = callOn(cdp, backendNodeId, scrollIntoCenter);
        if ((await orNull(scrolled.then(() => true))) === null) throw failure;
        target = await boxOf(cdp, tabId, ref, false, true);
      }
    },
  };
}
