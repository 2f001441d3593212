import { type KeysWindow, keysOf } from './windowKeys.ts';

export interface AppWindow {
  isDestroyed(): boolean;
  isMinimized(): boolean;
  restore(): void;
  show(): void;
  focus(): void;
}

/** Brings a window before the person, wherever it was left. */
export function focusWindow(window: AppWindow | null): void {
  if (!window || window.isDestroyed()) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** For what the window's own page shows next: in a window that is in front already, the one above moves no keys. */
export function focusPage(window: (AppWindow & KeysWindow) | null): void {
  focusWindow(window);
  if (window && !window.isDestroyed()) keysOf(window).toOwnPage();
}
