// biome-ignore-all lint/performance/useDomNodeTextContent: what is hidden in a text is not read.
/** Where an element can be pressed, and whether a press came there. */
import type { Controls, PageElement } from './controls.ts';

/** What these functions leave on an element for each other. Nobody else sees it. */
export interface Aim extends PageElement {
  /** Whether a press on that is one on this element alone. */
  isPress?: ((hit: Element) => boolean) | null;
  /** Whether it is still what was read. */
  isSame?: (() => boolean) | null;
}
interface Watch {
  isMissed: boolean | null;
  isClicked: boolean;
  end(): void;
}

interface Spot {
  x: number;
  y: number;
}
interface Piece extends Spot {
  width: number;
  height: number;
}

export function makePressing({ CONTROLS, own }: Controls) {
  /** A press there is one on the element alone. 2: the page listens on something in it, too. 1: on what belongs to it. */
  const OWN = 3;
  const STEPS = [0.5, 0.1, 0.9, 0.3, 0.7];
  /** One for the page: that over an element which has been built anew meanwhile would keep the press from the new one. */
  const WATCH = Symbol.for('what watches over the press');
  const world = globalThis as unknown as { [WATCH]?: Watch | undefined };

  const up = (node: Node): Node | null => own(node).parentNode ?? (node as ShadowRoot).host ?? null;
  const isControl = (node: Node) => Boolean(own(node as Element).matches?.(CONTROLS));
  function controlOf(start: Node): PageElement | null {
    let node: Node | null = start;
    while (node && !isControl(node)) node = up(node);
    const found = node as PageElement | null;
    return found?.localName === 'label' && found.control ? found.control : found;
  }

  /** What lies uppermost at a point of the element's own document. */
  function topAt(element: Element, at: Spot): PageElement | null {
    let { x, y } = at;
    const root = element.getRootNode() as Partial<Document>;
    let hit = (root.elementFromPoint ? (root as Document) : element.ownerDocument).elementFromPoint(x, y);
    while (hit?.shadowRoot) {
      const deeper = hit.shadowRoot.elementFromPoint(x, y);
      if (!deeper || deeper === hit) break;
      hit = deeper;
    }
    // Something of the page around may lie over its frame.
    for (let inner: Window = element.ownerDocument.defaultView!; hit && inner !== inner.parent; inner = inner.parent) {
      const frame = inner.frameElement as HTMLElement | null;
      if (!frame) break;
      const drawn = frame.getBoundingClientRect();
      x = drawn.left + (frame.clientLeft + x) * (drawn.width / frame.offsetWidth);
      y = drawn.top + (frame.clientTop + y) * (drawn.height / frame.offsetHeight);
      const around = (frame.getRootNode() as Document).elementFromPoint(x, y);
      if (around !== frame) return around as PageElement | null;
    }
    return hit as PageElement | null;
  }

  /** How surely a press on what lies at a point is one on the element. `heard`: what only a script makes pressable in it. */
  function rankingFor(element: PageElement, heard: readonly Element[]) {
    const page = element.ownerDocument;
    const around = isControl(element) ? null : controlOf(element);
    const shown = [...element.querySelectorAll(CONTROLS)].filter(one => one.getClientRects().length > 0);
    const inner = new Set(shown.map(controlOf));
    const box = element.getBoundingClientRect();
    // Beside so small a thing as the hidden field of an editor a press lands as well.
    const isTiny = box.width < 3 || box.height < 3;
    // A field that is not drawn is pressed by the box that is drawn for it.
    const isUnseen = isTiny || page.defaultView!.getComputedStyle(element).opacity === '0';
    const isOffered = (node: PageElement) =>
      node.offsetWidth > 0 && node.offsetHeight > 0 && !node.closest('[aria-hidden=true]');
    return (hit: PageElement | null): number => {
      let rank = OWN;
      // What a page gives a control of its own to draw lies in that control, which is not seen from here.
      let passed: Node | null = hit !== element && hit?.shadowRoot?.querySelector(CONTROLS) ? hit : null;
      for (let node: Node | null = hit; node; node = up(node)) {
        const at = node as PageElement;
        if (at === element && isTiny) return 1;
        if (at === element || at === around || (at.localName === 'label' && at.control === element)) {
          return passed ? (inner.size === 1 ? 1 : 0) : rank;
        }
        if (at.contains(element)) {
          // What is drawn over a control belongs to it where nothing else is around.
          if (passed || at === page.body || at === page.documentElement || isControl(at)) return 0;
          const isOnly = [...at.querySelectorAll<PageElement>(CONTROLS)]
            .filter(isOffered)
            .every(one => element.contains(one) || controlOf(one) === element);
          const isFitting = at.offsetWidth <= 2 * box.width + 40 && at.offsetHeight <= 2 * box.height + 40;
          return (isOnly && (isUnseen || isFitting)) || (isUnseen && at.offsetHeight <= 120) ? 1 : 0;
        }
        if (isControl(at)) passed = at;
        else if (heard.includes(at)) rank = 2;
      }
      // Another tree's: its host was passed on the way.
      return 0;
    };
  }

  /** Where to try: the middle of its pieces, its own words, all over it, its label. */
  function placesOf(element: PageElement, heard: readonly Element[]) {
    const page = element.ownerDocument;
    const view = page.defaultView!;
    const inView = ({ left, top, right, bottom }: DOMRect): Piece[] => {
      const [x, y] = [Math.max(0, left), Math.max(0, top)];
      const [width, height] = [Math.min(view.innerWidth, right) - x, Math.min(view.innerHeight, bottom) - y];
      return width >= 1 && height >= 1 ? [{ x, y, width, height }] : [];
    };
    const piecesOf = (node: Element | Range) => [...node.getClientRects()].flatMap(inView);
    const at =
      (across: number, down: number) =>
      ({ x, y, width, height }: Piece): Spot => ({ x: x + width * across, y: y + height * down });
    const middles = () => piecesOf(element).map(at(0.5, 0.5));
    const words = () => {
      const found: Spot[] = [];
      const isOther = (node: Node) => node.nodeType === 1 && (isControl(node) || heard.includes(node as Element));
      const walker = page.createTreeWalker(element, 5, node => (isOther(node) ? 2 : 1));
      while (found.length < 20 && walker.nextNode()) {
        if (walker.currentNode.nodeType !== 3 || !walker.currentNode.nodeValue?.trim()) continue;
        const range = page.createRange();
        range.selectNodeContents(walker.currentNode);
        found.push(...piecesOf(range).map(at(0.5, 0.5)));
      }
      return found;
    };
    const spread = () =>
      piecesOf(element)
        .slice(0, 4)
        .flatMap(piece => STEPS.flatMap(down => STEPS.map(across => at(across, down)(piece))));
    const labels = () => [...(element.labels ?? [])].flatMap(piecesOf).map(at(0.5, 0.5));
    const role = element.getAttribute('role');
    const ownKind = role ? `[role="${CSS.escape(role)}"]` : element.localName;
    const holdsOwnKind = element.querySelector(ownKind) !== null;
    return holdsOwnKind ? [words, middles, spread, labels] : [middles, words, spread, labels];
  }

  /** The middle of it is in sight, and nothing lies over it. */
  function isOnTop(element: Element): boolean {
    const { left, top, width, height } = element.getBoundingClientRect();
    return width > 0 && element.contains(topAt(element, { x: left + width / 2, y: top + height / 2 }));
  }
  const classesOf = (element: Element) => [...element.classList];
  /** Made by the same lines, but for what marks the one that is shown. */
  function isSlideLike(one: Element, other: Element): boolean {
    const [own, others] = [one, other].map(classesOf) as [string[], string[]];
    const shared = own.filter(name => others.includes(name)).length;
    return one.localName === other.localName && shared > 0 && shared * 2 >= Math.min(own.length, others.length);
  }
  /** One lies beside the other out of sight, in the same place, or nowhere. */
  function takesTurns(one: Element, shown: Element): boolean {
    if (!isSlideLike(one, shown)) return false;
    const [box, other] = [one.getBoundingClientRect(), shown.getBoundingClientRect()];
    if (box.width === 0) return true;
    if (Math.abs(box.width - other.width) > 1) return false;
    if (Math.abs(box.left - other.left) < 1) return Math.abs(box.top - other.top) < 1;
    let frame = one.parentElement;
    while (frame && !/hidden|clip/.test(getComputedStyle(frame).overflowX)) frame = frame.parentElement;
    const { left = 0, right = innerWidth } = frame?.getBoundingClientRect() ?? {};
    return box.right <= left + 1 || box.left >= right - 1;
  }

  /** They stand where they stood in the element that was read. */
  function sameIn(element: Element, [readAt, ...inner]: readonly Element[]): Element[] {
    return inner.flatMap(one => {
      const path: number[] = [];
      for (let at = one; at !== readAt; at = at.parentElement!) {
        if (!at.parentElement) return [];
        path.unshift([...at.parentElement.children].indexOf(at));
      }
      return path.reduce<Element | undefined>((at, place) => at?.children[place], element) ?? [];
    });
  }

  return {
    /** What the slide says that is shown in place of the one with this element. Empty where there is none, null where it is shown. */
    shownInstead(element: Element): string | null {
      if (isOnTop(element)) return null;
      for (let part: Element | null = element; part?.parentElement; part = part.parentElement) {
        const beside = [...part.parentElement.children].filter(one => one !== part && takesTurns(part!, one));
        // Each slide has a button of its own.
        const shown = beside.find(one => isOnTop(one) && one.querySelector(element.localName) !== null);
        // A clock in it is no other slide.
        if (shown) return (shown as HTMLElement).innerText.replace(/\d+/g, '').slice(0, 200) || ' ';
      }
      return '';
    },

    /**
     * Where a press is one on this element and on nothing else that could be pressed: on its first visible piece, its own
     * words, any other place of it, or its label. Counted in its own document. `lying` are elements in it that only a
     * script makes pressable. `isAnew`: they lie in the one that it was read at, which comes first.
     */
    pressPlace(element: Aim, isAnew: boolean, ...lying: Element[]) {
      const heard = isAnew ? sameIn(element, lying) : lying;
      const rankOf = rankingFor(element, heard);
      const view = element.ownerDocument.defaultView!;
      const { left, top, width, height } = element.getBoundingClientRect();
      const isFramed = view !== view.parent;
      let best: (Piece & { left: number; top: number; rank: number; over?: string }) | null = null;
      for (const places of placesOf(element, heard)) {
        for (const { x, y } of places()) {
          const hit = topAt(element, { x, y });
          const rank = rankOf(hit);
          if (!best || rank > best.rank) {
            const isInner = element.contains(hit) && hit !== element;
            const found = { x, y, left, top, width, height, rank, isInner, isFramed };
            const over = hit?.getAttribute('aria-label') || hit?.innerText || '';
            const isOther = rank === 0 && !hit?.contains(element);
            best = isOther ? { ...found, over: over.trim().replace(/\s+/g, ' ').slice(0, 60) } : found;
          }
          if (rank === OWN) break;
        }
        if (best?.rank === OWN) break;
      }
      const rank = best?.rank ?? -1;
      element.isPress = rank > 0 ? hit => rankOf(hit as PageElement) >= rank : null;
      return best ?? { rank };
    },

    /** The middle of the nearest part around it that is shown: there the pointer brings out what else hides, as players do. */
    shownAround(element: Element): Spot | null {
      const view = element.ownerDocument.defaultView!;
      if (view !== view.parent) return null;
      for (let node = up(element); node; node = up(node)) {
        const at = own(node as HTMLElement);
        if (at.nodeType !== 1 || !at.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue;
        const { left, top, right, bottom } = at.getBoundingClientRect();
        const [x, y] = [Math.max(0, left), Math.max(0, top)];
        const [width, height] = [Math.min(view.innerWidth, right) - x, Math.min(view.innerHeight, bottom) - y];
        const isPointedAt = view.getComputedStyle(node as Element).pointerEvents !== 'none';
        if (width >= 1 && height >= 1 && isPointedAt) return { x: x + width / 2, y: y + height / 2 };
      }
      return null;
    },

    /**
     * Set up right before a press: one that would land on something else, since the page has just moved, never gets there.
     * `isPress` was left by `pressPlace`.
     */
    guardPress(element: Aim) {
      const { isPress, isSame } = element;
      world[WATCH]?.end();
      world[WATCH] = undefined;
      const view = element.ownerDocument.defaultView!;
      for (let root = element.getRootNode() as ShadowRoot; root.host; root = root.host.getRootNode() as ShadowRoot) {
        if (root.mode === 'closed') return;
      }
      if (!isPress) return;
      const kinds = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'contextmenu'];
      const end = () => {
        for (const kind of kinds) view.removeEventListener(kind, hear, true);
      };
      const state: Watch = { isMissed: null, isClicked: false, end };
      function hear(event: Event) {
        const isOther = !isPress!(event.composedPath()[0] as Element);
        state.isMissed ??= isOther || Boolean(isSame && !isSame());
        if (/click|menu/.test(event.type)) {
          // A release beside it makes a click of what holds both.
          state.isClicked = !isOther;
          // The second half of a double press would land there, too.
          if (!state.isMissed) end();
        }
        if (!state.isMissed) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      }
      for (const kind of kinds) view.addEventListener(kind, hear, true);
      // On a busy computer the press comes late.
      setTimeout(end, 2_000);
      world[WATCH] = state;
    },

    /**
     * Null when no press came where the element is, or no click came of it: the page may have changed between the two.
     * Undefined where nobody listened.
     */
    hasMissed(element: PageElement): boolean | null | undefined {
      const watch = world[WATCH];
      world[WATCH] = undefined;
      if (!watch) return undefined;
      const { isMissed, isClicked } = watch;
      watch.end();
      // What works by the press alone is often gone by then, but for real buttons, and a list of the system takes the rest.
      const isShown = element.isConnected && element.getClientRects().length > 0;
      const waits = element.localName !== 'select' && (isShown || element.matches('a[href],button'));
      return isMissed === false && !isClicked && waits ? null : isMissed;
    },
  };
}
