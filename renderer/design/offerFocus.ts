/** Where the person is just writing, or going through a list by keyboard. */
const BUSY = 'input, textarea, [data-conversation]:not([aria-current])';

/** Gives an element the focus, as it is due after a choice, but takes it from nobody who uses it elsewhere. */
export function offerFocus(element: HTMLElement | null | undefined): void {
  if (!document.activeElement?.matches(BUSY)) element?.focus({ preventScroll: true });
}
