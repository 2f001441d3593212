// biome-ignore-all lint/performance/useDomNodeTextContent: what is hidden in a text is not read.
/** What a page shows, and where it stands. */

export function makeView() {
  /** Nobody could bring them back by hand, and many take it for a drag. What can't be seen there has to be brought in, though. */
  function slidesAround(element: Element): () => void {
    const { left, width } = element.getBoundingClientRect();
    const middle = left + width / 2;
    const held: [box: Element, left: number][] = [];
    // What turns out of sight right now isn't brought back.
    const turning = element.ownerDocument.getAnimations().flatMap(({ effect, playState }) => {
      const { target } = (effect ?? {}) as Partial<KeyframeEffect>;
      if (playState !== 'running' || !target || target === element || !target.contains(element)) return [];
      // Many only rise a little, or grow, as they come into view.
      const moved = JSON.stringify((effect as KeyframeEffect).getKeyframes());
      const isTurn = /translate(?:X|3d)?\((?!0(?:px|%)?[,)])|matrix|"(?:translate|left|right|margin\w*)":/.test(moved);
      return isTurn && Number.isFinite(effect!.getComputedTiming().endTime) ? [target] : [];
    });
    for (let box = element.parentElement; box && box !== element.ownerDocument.body; box = box.parentElement) {
      const around = box.getBoundingClientRect();
      const holdsTurn = turning.some(one => one !== box && box!.contains(one));
      const isInView = holdsTurn || (around.left <= middle && middle <= around.right);
      if (isInView && getComputedStyle(box).overflowX === 'hidden') held.push([box, box.scrollLeft]);
    }
    return () => {
      for (const [box, left] of held) box.scrollTo({ left, behavior: 'instant' });
    };
  }

  return {
    readText() {
      const texts: string[] = [];
      const look = (root: Document | ShadowRoot) => {
        for (const element of root.querySelectorAll('*')) {
          if (element.shadowRoot) {
            for (const child of element.shadowRoot.children as HTMLCollectionOf<HTMLElement>) {
              if (child.localName !== 'style' && child.innerText) texts.push(child.innerText);
            }
            look(element.shadowRoot);
          }
          if (element.localName === 'iframe' || element.localName === 'frame') {
            let inner: Document | null = null;
            try {
              inner = (element as HTMLIFrameElement).contentDocument;
            } catch {}
            if (inner?.body && element.getClientRects().length > 0) {
              texts.push(inner.body.innerText);
              look(inner);
            }
          }
        }
      };
      if (document.body) {
        texts.push(document.body.innerText);
        look(document);
      }
      return { text: texts.filter(Boolean).join('\n\n') };
    },

    /** Of what has no box of its own but that of all it holds, such as a link around a whole card. */
    innerBox(element: Element) {
      const page = element.ownerDocument;
      const view = page.defaultView!;
      if (view !== view.parent || view.getComputedStyle(element).display !== 'contents') return null;
      const range = page.createRange();
      range.selectNodeContents(element);
      const first = [...element.querySelectorAll('*')].find(one => one.getClientRects().length > 0);
      first?.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
      const { x, y, width, height } = range.getBoundingClientRect();
      return { x, y, width, height };
    },

    scrollIntoCenter(element: Element & { labels?: NodeListOf<HTMLElement> | null }) {
      // It takes no press wherever it is brought, and the slides would stay where they are pushed.
      if (element.closest('[inert]')) return;
      const { width, height } = element.getBoundingClientRect();
      const shown = width * height < 2 && element.labels?.[0] ? element.labels[0] : element;
      const putBack = slidesAround(shown);
      shown.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
      putBack();
    },

    /** Up a little: many bars that slide away while one reads on come back then. Whether it could. */
    scrollBack(element: Element): boolean {
      const view = element.ownerDocument.defaultView!;
      const { left, right } = element.getBoundingClientRect();
      // Beside the view waits what a button opens.
      if (right <= 0 || left >= view.innerWidth) return false;
      const from = view.scrollY;
      view.scrollBy({ top: -200, behavior: 'instant' });
      return view.scrollY < from;
    },

    /** With its bars to scroll by, as a picture shows it. */
    viewSize: () => ({ width: innerWidth, height: innerHeight }),

    /** Where the page then is: it may be too short to get there. */
    scrollPage(_page: unknown, x: number, y: number) {
      const told = { x: scrollX, y: scrollY };
      scrollTo({ left: x, top: y, behavior: 'instant' });
      return { from: told, x: scrollX, y: scrollY };
    },
  };
}
