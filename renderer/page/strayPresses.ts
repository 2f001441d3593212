/**
 * A press counts for what the person saw when they pressed. Pages change at any moment: lists move up, menus and dialogs
 * open, “Stop” becomes “Send”. What comes under a key or a pointer that way is not meant, wherever it stands.
 */
const ROLES = [
  'menuitem',
  'menuitemcheckbox',
  'menuitemradio',
  'option',
  'switch',
  'checkbox',
  'radio',
  'tab',
  'button',
];
const PRESSED_INPUT = '[type="button"], [type="checkbox"], [type="radio"], [type="range"], [type="submit"]';
export const CONTROL = [
  `button, a, summary, select, input:is(${PRESSED_INPUT})`,
  ...ROLES.map(role => `[role="${role}"]`),
].join();
const controlOf = (target: EventTarget | null) => (target instanceof Element ? target.closest(CONTROL) : null);

/**
 * What stops, sends, takes away or answers a question, and all of the list of tasks, which moves whenever one begins, asks or
 * ends. Anywhere else a press that went astray is soon made good.
 */
const WEIGHTY = [
  '[data-kind="danger"], [data-danger], .Composer-stop, .Composer-send, .NowLine button, .AskChoices button',
  '.UndoButton, .TasksPart button',
].join();

/** Nobody sees something new and presses it sooner. */
const SEEN_AFTER_MS = 250;

const PRESSING_KEYS: ReadonlySet<string> = new Set(['Enter', ' ']);
/** Lists are searched by typing. */
const BUTTON = 'button:not([role]), a:not([role])';
/** Whoever has just typed a letter there writes words, and presses nothing. */
const WRITES_ON_MS = 1_000;
/** There Enter writes. */
const WRITES = 'textarea, [contenteditable="true"]';
export const WRITES_BLANKS = `${WRITES}, input:not(${PRESSED_INPUT})`;

function strayKeys() {
  let last: (Pick<KeyboardEvent, 'key' | 'target' | 'timeStamp'> & { isLetter: boolean }) | null = null;
  return (event: KeyboardEvent): boolean => {
    const { key, repeat, target, timeStamp, ctrlKey, metaKey, altKey } = event;
    const before = last;
    const isLetter = [...key].length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey;
    if (!repeat) last = { key, target, timeStamp, isLetter };
    if (!PRESSING_KEYS.has(key) || !(target instanceof Element)) return false;
    const writes = key === 'Enter' ? target.matches(WRITES) : target.matches(WRITES_BLANKS);
    const isElsewhere = before?.target !== target;
    const isWord = !isElsewhere && before.isLetter && timeStamp - before.timeStamp < WRITES_ON_MS;
    if (isWord && !repeat && target.matches(BUTTON)) {
      // So are the words after it.
      last = before;
      return true;
    }
    // Pressed twice for what is gone by now, it would send what the person has only begun to write.
    if (!repeat) return writes && isElsewhere && before?.key === key && timeStamp - before.timeStamp < SEEN_AFTER_MS;
    // Held down, it was pressed once, for what had the focus then. Elsewhere a blank turns the page.
    const isPaging = key === ' ' && !target.closest(CONTROL);
    return isElsewhere || !(writes || isPaging);
  };
}

interface Point {
  x: number;
  y: number;
}
/** By so much a resting pointer moves when its button is pressed. */
const HAND_SHAKES = 4;

function restingPointer() {
  let at: Point | null = null;
  /** Where it was when something came under it. */
  let restedAt: Point = { x: 0, y: 0 };
  let under: Element | null = null;
  /** What was under it since the hand last moved, and since when. What it was moved to was there before. */
  let seen = new Map<Element | null, number>();
  let isStray = false;
  let first: Element | null = null;
  const isAt = ({ screenX, screenY }: MouseEvent) => at !== null && at.x === screenX && at.y === screenY;
  return {
    onPointerMove(event: PointerEvent) {
      if (isAt(event)) return;
      const { screenX: x, screenY: y } = event;
      at = { x, y };
      // Moved to it by hand.
      if (Math.hypot(x - restedAt.x, y - restedAt.y) > HAND_SHAKES) seen = new Map([[under, Number.NEGATIVE_INFINITY]]);
    },
    onPointerOver(event: PointerEvent) {
      const rests = isAt(event);
      if (!rests) seen.clear();
      at = { x: event.screenX, y: event.screenY };
      restedAt = at;
      under = controlOf(event.target);
      // With each one that has gone, its whole page would stay for as long as nobody touches the mouse.
      for (const one of seen.keys()) if (one?.isConnected === false) seen.delete(one);
      if (!seen.has(under)) seen.set(under, rests ? event.timeStamp : Number.NEGATIVE_INFINITY);
    },
    onPointerDown({ timeStamp, pointerType }: PointerEvent) {
      isStray = pointerType === 'mouse' && timeStamp - (seen.get(under) ?? Number.NEGATIVE_INFINITY) < SEEN_AFTER_MS;
    },
    /** Menus open before the button is let go. */
    isStrayStart: ({ target }: MouseEvent): boolean => isStray && controlOf(target)?.matches(WEIGHTY) === true,
    /** `detail` counts the clicks: the second of a double click is meant for what the first one met. */
    isStrayClick({ detail, target }: MouseEvent): boolean {
      const control = controlOf(target);
      if (detail === 1) first = control;
      return detail > 0 && control?.matches(WEIGHTY) === true && (isStray || control !== first);
    },
    isStrayDouble: ({ target }: MouseEvent): boolean => controlOf(target) !== first,
  };
}

export function ignoreStrayPresses(page: Document): () => void {
  const isStrayKey = strayKeys();
  const pointer = restingPointer();
  const end = new AbortController();
  const hear = <K extends keyof DocumentEventMap>(type: K, listener: (event: DocumentEventMap[K]) => void) =>
    page.addEventListener(type, listener, { capture: true, signal: end.signal });
  const drop = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  hear('pointermove', pointer.onPointerMove);
  hear('pointerover', pointer.onPointerOver);
  hear('pointerdown', pointer.onPointerDown);
  hear('mousedown', event => pointer.isStrayStart(event) && drop(event));
  hear('click', event => pointer.isStrayClick(event) && drop(event));
  hear('dblclick', event => pointer.isStrayDouble(event) && drop(event));
  // What is passed on from where it was pressed has been looked at there.
  hear('keydown', event => event.isTrusted && isStrayKey(event) && drop(event));
  return () => end.abort();
}
