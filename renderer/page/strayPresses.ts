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
const CONTROL = [
  'button, a, summary, select, input:is([type="button"], [type="checkbox"], [type="radio"], [type="submit"])',
  ...ROLES.map(role => `[role="${role}"]`),
].join();
const controlOf = (target: EventTarget | null) => (target instanceof Element ? target.closest(CONTROL) : null);

/** Nobody sees something new and presses it sooner. */
const SEEN_AFTER_MS = 250;

const PRESSING_KEYS: ReadonlySet<string> = new Set(['Enter', ' ']);
/** There Enter writes. */
const WRITES = 'textarea, [contenteditable="true"]';
const WRITES_BLANKS = `${WRITES}, input:not([type="button"], [type="checkbox"], [type="radio"], [type="submit"])`;

function strayKeys() {
  let last: Pick<KeyboardEvent, 'key' | 'target' | 'timeStamp'> | null = null;
  return (event: KeyboardEvent): boolean => {
    const { key, repeat, target, timeStamp } = event;
    const before = last;
    if (!repeat) last = { key, target, timeStamp };
    if (!PRESSING_KEYS.has(key) || !(target instanceof Element)) return false;
    const writes = key === 'Enter' ? target.matches(WRITES) : target.matches(WRITES_BLANKS);
    const isElsewhere = before?.target !== target;
    // Pressed twice for what is gone by now, it would send what the person has only begun to write.
    if (!repeat) return writes && isElsewhere && before?.key === key && timeStamp - before.timeStamp < SEEN_AFTER_MS;
    // Held down, it was pressed once, for what had the focus then. Elsewhere a blank turns the page.
    const isPaging = key === ' ' && !target.closest(CONTROL);
    return isElsewhere || !(writes || isPaging);
  };
}

function restingPointer() {
  let under: { control: Element | null; x: number; y: number } | null = null;
  /** When something else came under it, without a movement of the hand. */
  let cameAt = Number.NEGATIVE_INFINITY;
  let isStray = false;
  let first: Element | null = null;
  return {
    onPointerMove({ screenX: x, screenY: y }: PointerEvent) {
      if (under) under = { control: under.control, x, y };
    },
    onPointerOver({ target, screenX: x, screenY: y, timeStamp }: PointerEvent) {
      const control = controlOf(target);
      if (control !== under?.control) {
        cameAt = under && under.x === x && under.y === y ? timeStamp : Number.NEGATIVE_INFINITY;
      }
      under = { control, x, y };
    },
    onPointerDown({ timeStamp, pointerType }: PointerEvent) {
      isStray = pointerType === 'mouse' && timeStamp - cameAt < SEEN_AFTER_MS;
    },
    /** `detail` counts the clicks: the second of a double click is meant for what the first one met. */
    isStrayClick({ detail, target }: MouseEvent): boolean {
      const control = controlOf(target);
      if (detail === 1) first = control;
      if (detail === 0 || !control) return false;
      return isStray || control !== first;
    },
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
  hear('click', event => pointer.isStrayClick(event) && drop(event));
  hear('keydown', event => isStrayKey(event) && drop(event));
  return () => end.abort();
}
