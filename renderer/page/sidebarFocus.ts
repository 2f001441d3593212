/** Marks the buttons that hide the side and bring it back. Only one of them is there at a time. */
export const TOGGLES_SIDEBAR = { 'data-toggles-sidebar': '' };

/** A `ref` for what goes when the side folds or unfolds: who was in it by keyboard goes on at the other button. */
export const handsFocusOn = (element: HTMLElement | null) => () => {
  if (!element?.contains(document.activeElement)) return;
  queueMicrotask(() => {
    if (document.activeElement !== document.body) return;
    document.querySelector<HTMLElement>('[data-toggles-sidebar]')?.focus({ preventScroll: true });
  });
};
