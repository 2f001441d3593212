/** What the person has just pressed: the focus goes back there. A menu is gone by then, and its button still there. */
export function openerNow(): HTMLElement | null {
  const { activeElement } = document;
  return activeElement instanceof HTMLElement && activeElement !== document.body ? lasting(activeElement) : null;
}

function lasting(opener: HTMLElement): HTMLElement {
  const menu = opener.closest('[role="menu"]');
  const button = menu && document.getElementById(menu.getAttribute('aria-labelledby') ?? '');
  return button ? lasting(button) : opener;
}
