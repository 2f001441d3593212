/** What is asked of a window before a native box is attached to it. Older or half-gone windows may lack any of these. */
interface AskedWindow {
  isDestroyed(): boolean;
  isMinimized?(): boolean;
  restore?(): void;
  isVisible?(): boolean;
  show?(): void;
  focus?(): void;
  isEnabled?(): boolean;
  isModal?(): boolean;
  getChildWindows?(): AskedWindow[];
}

export type DialogParentDecision =
  'no_window' | 'not_browser_window' | 'destroyed' | 'window_disabled' | 'modal_child_open' | 'window';

export interface DialogParent<Window> {
  parent: Window | null;
  decision: DialogParentDecision;
}

/**
 * A box on a disabled window never shows and never settles, so such a window is no parent. Any other one is brought
 * before the person first, unless the box is a quiet one. Never throws.
 */
export function resolveDialogParent<Window extends object>(
  candidate: Window | null | undefined,
  isAppWindow: (candidate: object) => boolean = () => true,
  quiet = false,
): DialogParent<Window> {
  const none = (decision: DialogParentDecision) => ({ parent: null, decision });
  if (!candidate) return none('no_window');
  if (!orElse(false, () => isAppWindow(candidate)) || !canTellWhetherDestroyed(candidate)) {
    return none('not_browser_window');
  }
  const window: AskedWindow = candidate;
  if (orElse(true, () => window.isDestroyed())) return none('destroyed');
  if (!quiet) bringToFront(window);
  if (orElse(true, () => window.isEnabled?.()) === false) return none('window_disabled');
  const children = orElse([], () => window.getChildWindows?.() ?? []);
  if (children.some(isOpenAndModal)) return none('modal_child_open');
  return { parent: candidate, decision: 'window' };
}

function bringToFront(window: AskedWindow) {
  orElse(null, () => {
    if (window.isMinimized?.()) window.restore?.();
  });
  orElse(null, () => {
    if (window.isVisible?.() === false) window.show?.();
  });
  orElse(null, () => window.focus?.());
}

const canTellWhetherDestroyed = (candidate: object): candidate is AskedWindow =>
  'isDestroyed' in candidate && typeof candidate.isDestroyed === 'function';

const isOpenAndModal = (child: AskedWindow) =>
  !orElse(true, () => child.isDestroyed()) &&
  orElse(true, () => child.isVisible?.() ?? true) &&
  orElse(false, () => child.isModal?.() ?? false);

function orElse<T>(fallback: T, ask: () => T): T {
  try {
    return ask();
  } catch {
    return fallback;
  }
}
