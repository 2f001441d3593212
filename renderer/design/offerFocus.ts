/** Gives an element the focus, unless the person is just writing somewhere else. */
export function offerFocus(element: HTMLElement | null | undefined): void {
  if (!document.activeElement?.matches('input, textarea')) element?.focus({ preventScroll: true });
}
