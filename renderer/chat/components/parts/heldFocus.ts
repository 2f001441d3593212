/** Keeps what the person writes out of a widget whose page takes the focus by itself, as many do when they begin. */

/** Where the pointer is over it, the person may press something in there soon. */
const JUST_TYPED_MS = { elsewhere: 1_000, over: 300 } as const;
/** Its scripts may have much to do first. */
const JUST_BEGUN_MS = { elsewhere: 3_000, over: 500 } as const;
const JUST_STEPPED_MS = 200;
/** One that takes it again and again gets some of the keys each time. */
const MOST_TAKEN = 5;

export function holdFocus(frame: () => HTMLIFrameElement | null, takenTooOften: () => void): () => void {
  let left: EventTarget | null = null;
  let typedAt = Number.NEGATIVE_INFINITY;
  let steppedAt = Number.NEGATIVE_INFINITY;
  let begunAt = performance.now();
  let taken = 0;
  const isWithin = (limit: number, at: number) => performance.now() - at < limit;
  /**
   * Nobody tells of a press in there, and a screen reader leads into it without a key. So only what comes in the midst of
   * typing, or with the widget itself, counts as its own doing.
   */
  const isMeant = (widget: Element) => {
    const pointer = widget.matches(':hover') ? 'over' : 'elsewhere';
    const isOwnDoing = isWithin(JUST_TYPED_MS[pointer], typedAt) || isWithin(JUST_BEGUN_MS[pointer], begunAt);
    return isWithin(JUST_STEPPED_MS, steppedAt) || !isOwnDoing;
  };

  const ending = new AbortController();
  const always = { capture: true, signal: ending.signal };
  document.addEventListener(
    'keydown',
    ({ key }) => {
      if (key === 'Tab' || key === 'F6') steppedAt = performance.now();
      else typedAt = performance.now();
    },
    always,
  );
  document.addEventListener('focusout', ({ target }) => void (left = target), always);
  document.addEventListener('load', ({ target }) => void (target === frame() && (begunAt = performance.now())), always);
  window.addEventListener(
    'blur',
    () => {
      const widget = frame();
      const back = left;
      if (!widget || document.activeElement !== widget || !(back instanceof HTMLElement) || isMeant(widget)) return;
      // While it is being lost it can't be given back.
      setTimeout(() => {
        if (!document.hasFocus() || !back.isConnected) return;
        window.focus();
        back.focus({ preventScroll: true });
        // Where the pointer is over it, the person may have pressed.
        if (!widget.matches(':hover') && ++taken === MOST_TAKEN) takenTooOften();
      });
    },
    always,
  );
  return () => ending.abort();
}
