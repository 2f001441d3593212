/**
 * A key that is held down was pressed once, for what had the focus then. What it would go on to press is often something
 * else: the next question, the first entry of a menu that has just opened.
 */
const PRESSES: ReadonlySet<string> = new Set(['Enter', ' ']);
/** There it writes. */
const WRITES = 'textarea, [contenteditable="true"]';
const WRITES_BLANKS = `${WRITES}, input:not([type="button"], [type="checkbox"], [type="radio"], [type="submit"])`;
/** Elsewhere a blank turns the page. */
const CONTROLS = 'button, a, input, select, summary, [role]';

export function ignoreHeldKeys(page: Document): () => void {
  let pressedAt: EventTarget | null = null;
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, repeat, target } = event;
    if (!repeat) pressedAt = target;
    if (!repeat || !PRESSES.has(key) || !(target instanceof Element)) return;
    const goesOn =
      key === 'Enter' ? target.matches(WRITES) : target.matches(WRITES_BLANKS) || !target.closest(CONTROLS);
    if (goesOn && target === pressedAt) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  page.addEventListener('keydown', onKeyDown, true);
  return () => page.removeEventListener('keydown', onKeyDown, true);
}
