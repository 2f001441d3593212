/** What this script draws over the page. Its style is set by properties, since the page's policy may forbid any in markup. */
import { bodyOf, boxOf, isInPage, makeElement, rootOf, setAttribute } from './dom.ts';
import { OVERLAY_ATTRIBUTE } from './elements.ts';

type Style = Readonly<Record<string, string>>;

/** The page's own rules hold for no part of it. */
function restyleElement(element: HTMLElement, style: Style) {
  for (const [name, value] of Object.entries(style)) element.style.setProperty(name, value, 'important');
}

const ANEW: Style = { all: 'initial' };
/** What is important does not move: this names only what the page could disturb. */
const PLAIN: Style = { display: 'block', margin: '0', padding: '0', border: '0', 'background-color': 'transparent' };

function add(style: Style, base = ANEW): HTMLDivElement {
  const element = makeElement('div');
  setAttribute(element, OVERLAY_ATTRIBUTE, '');
  restyleElement(element, {
    ...base,
    position: 'fixed',
    'box-sizing': 'border-box',
    'pointer-events': 'none',
    ...style,
  });
  (rootOf() ?? bodyOf())?.append(element);
  return element;
}

function addBox(style: Style, base?: Style): HTMLDivElement {
  const box = add({ visibility: 'hidden', 'z-index': '2147483646', 'border-radius': '4px', ...style }, base);
  setAttribute(box, 'aria-hidden', 'true');
  return box;
}

function placeBox(box: HTMLElement, over: Element | null) {
  const { left, top, width, height } = over && isInPage(over) ? boxOf(over) : new DOMRect();
  if (width <= 0 || height <= 0) return restyleElement(box, { visibility: 'hidden' });
  const at = { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` };
  restyleElement(box, { ...at, visibility: 'visible' });
}

const TINT = 'rgba(76, 110, 80, 0.08)';
const HIDDEN_TEXT = {
  width: '1px',
  height: '1px',
  overflow: 'hidden',
  'clip-path': 'inset(50%)',
  'white-space': 'nowrap',
};

/** Boxes over what is pointed at and over what was chosen, and a voice for those who don't see them. */
export function createOverlay() {
  const parts = new Map<string, HTMLDivElement>();
  /** The page may have removed it. */
  function part(name: string, make: () => HTMLDivElement): HTMLDivElement {
    const held = parts.get(name);
    if (held && isInPage(held)) return held;
    const made = make();
    parts.set(name, made);
    return made;
  }
  const hover = () => part('hover', () => addBox({ border: '2px dashed #4c6e50', background: TINT }));
  const selection = () => part('selection', () => addBox({ border: '2px solid #2f5d34', background: TINT }));
  const announcer = () =>
    part('announcer', () => {
      const voice = add(HIDDEN_TEXT);
      setAttribute(voice, 'role', 'status');
      setAttribute(voice, 'aria-live', 'polite');
      return voice;
    });
  return {
    ensure: () => void [hover(), selection(), announcer()],
    /** Makes nothing only to hide it. */
    draw(of: { hovered: Element | null; selected: Element | null; isFaint: boolean }) {
      if (of.hovered || parts.has('hover')) placeBox(hover(), of.hovered);
      if (!of.selected && !parts.has('selection')) return;
      restyleElement(selection(), { opacity: of.isFaint ? '0.45' : '1' });
      placeBox(selection(), of.selected);
    },
    announce: (text: string) => void (announcer().textContent = text),
  };
}

const ORANGE = '#de9828';
const RED = '#d64545';
const DASH = 8;
const PERIOD_MS = 800;
const FAILED_MS = 2_000;
const FADE_MS = 400;
const isCalm = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Runs around an element while it is being changed. */
export function addMarquee(onGone: () => void) {
  const box = addBox({}, PLAIN);
  const period = 2 * DASH;
  let animation: Animation;
  if (isCalm()) {
    restyleElement(box, { outline: `2px solid ${ORANGE}`, 'outline-offset': '-2px' });
    const opacity = [1, 0.35, 1];
    animation = box.animate(
      { opacity },
      { duration: 2_400, easing: 'ease-in-out', iterations: Number.POSITIVE_INFINITY },
    );
  } else {
    const line = (direction: string) =>
      `repeating-linear-gradient(${direction}, ${ORANGE} 0 ${DASH}px, transparent ${DASH}px ${period}px)`;
    // Each side is one period longer than the box, and moves by as much.
    const longer = `calc(100% + ${period}px)`;
    const [across, down] = [line('90deg'), line('180deg')];
    restyleElement(box, {
      'background-image': [across, down, across, down].join(),
      'background-repeat': 'no-repeat',
      'background-size': `${longer} 2px, 2px ${longer}, ${longer} 2px, 2px ${longer}`,
    });
    const at = (moved: number) =>
      [`${moved - period}px 0`, `100% ${moved - period}px`, `${-moved}px 100%`, `0 ${-moved}px`].join();
    const backgroundPosition = [at(0), at(period)];
    animation = box.animate({ backgroundPosition }, { duration: PERIOD_MS, iterations: Number.POSITIVE_INFINITY });
  }
  const remove = () => {
    box.remove();
    onGone();
  };
  return {
    place: (over: Element) => placeBox(box, over),
    end(status: 'success' | 'failed') {
      animation.cancel();
      if (status === 'failed') {
        restyleElement(box, { 'background-image': 'none', outline: `2px solid ${RED}`, 'outline-offset': '-2px' });
        setTimeout(remove, FAILED_MS);
        return;
      }
      box.animate({ opacity: [1, 0] }, { duration: isCalm() ? 1 : FADE_MS, easing: 'ease-out' }).onfinish = remove;
    },
  };
}
