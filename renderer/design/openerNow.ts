/**
 * What lies over the page gives the focus back to what had it before: to the button that opened it, or to the caret of who
 * pressed that button with the mouse.
 */

export const OVER = '[role="menu"], [role="listbox"], [role="dialog"]';
const before = new WeakMap<Element, HTMLElement>();

/** What had the focus before this opened. That may have lain in something that has gone since, as in a dialog before this one. */
export function wayBack(over: Element): HTMLElement | null {
  const way = before.get(over);
  if (!way || way.isConnected) return way ?? null;
  const outer = way.closest(OVER);
  return outer && wayBack(outer);
}

/** What the person has just used: the focus goes back there. A menu is gone by then, and what had the focus before it is not. */
export function openerNow(): HTMLElement | null {
  const { activeElement } = document;
  if (!(activeElement instanceof HTMLElement) || activeElement === document.body) return null;
  const menu = activeElement.closest('[role="menu"]');
  return menu ? wayBack(menu) : activeElement;
}

export function giveFocusBack(page: Document): void {
  const goBack = (over: Element) => {
    const { activeElement } = page;
    if (activeElement === page.body || over.contains(activeElement)) wayBack(over)?.focus({ preventScroll: true });
  };
  page.addEventListener('focusin', ({ target, relatedTarget }) => {
    const over = target instanceof Element && target.closest(OVER);
    if (!over || !(relatedTarget instanceof HTMLElement) || over.contains(relatedTarget)) return;
    const isKnown = before.has(over);
    // What lay over it gives the focus back, too.
    if (isKnown && relatedTarget.closest(OVER)) return;
    before.set(over, relatedTarget);
    if (isKnown) return;
    // At once: while it fades, the next key would still reach it.
    const closing = new MutationObserver(() => over.hasAttribute('data-closed') && goBack(over));
    closing.observe(over, { attributeFilter: ['data-closed'] });
  });
  page.addEventListener('focusout', ({ target, relatedTarget }) => {
    const over = target instanceof Element && !relatedTarget && target.closest(OVER);
    // Taken away while it was open.
    if (over) queueMicrotask(() => over.isConnected || goBack(over));
  });
}
