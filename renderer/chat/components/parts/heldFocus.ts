/** Keeps what the person writes out of a widget whose page takes the focus by itself, as many do when they begin. */
const JUST_TYPED_MS = 1_000;
const JUST_BEGUN_MS = 500;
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
  /** Nobody tells of a press in there, only that the pointer is over it. */
  const isMeant = (widget: Element) =>
    isWithin(JUST_STEPPED_MS, steppedAt) ||
    (widget.matches(':hover') && !isWithin(JUST_TYPED_MS, typedAt) && !isWithin(JUST_BEGUN_MS, begunAt));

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
        if (++taken === MOST_TAKEN) takenTooOften();
      });
    },
    always,
  );
  return () => ending.abort();
}
