/** Two choices that a page may put before the person in the system's own way: an alert, and a menu of its own items. */

import type { RendererContextMenuItem } from '../../window-contract/requests/contextMenuItems.ts';
import type { ReadConfirmChoice } from '../../window-contract/requests/window.ts';
import { confirmChoiceOptions } from '../approvals/confirmChoice.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';

type MenuItem = Electron.MenuItemConstructorOptions;

export interface NativeChoicesOptions<Event, Window extends { isDestroyed(): boolean }> {
  /** The window whose page asks; null when there is none. */
  windowOf(event: Event): Window | null;
  showMessageBox(window: Window | null, box: Electron.MessageBoxOptions): Promise<{ response: number }>;
  /** Calls back once the menu is gone. */
  popUpMenu(window: Window, items: MenuItem[], closed: () => void): void;
  prefersChinese(): boolean;
}

export function nativeChoiceHandlers<Event, Window extends { isDestroyed(): boolean }>(
  options: NativeChoicesOptions<Event, Window>,
) {
  const { showMessageBox, popUpMenu, prefersChinese } = options;
  const liveWindowOf = (event: Event) => {
    const window = options.windowOf(event);
    return window?.isDestroyed() ? null : window;
  };

  let isAsking = false;

  async function handleConfirmChoice(event: Event, choice: ReadConfirmChoice): Promise<boolean> {
    // Nobody can answer hundreds of boxes, or look past them.
    if (isAsking) return false;
    const asked = confirmChoiceOptions(choice, prefersChinese());
    isAsking = true;
    try {
      return (await showMessageBox(liveWindowOf(event), asked.box)).response === asked.confirmIndex;
    } catch {
      // A box that could not be shown was no yes.
      return false;
    } finally {
      isAsking = false;
    }
  }

  function handleContextMenuPopup(
    event: Event,
    items: RendererContextMenuItem[] | null,
  ): Promise<string | null> | null {
    const window = liveWindowOf(event);
    if (!items || !window) return null;
    return new Promise(resolve => {
      let chosen: string | null = null;
      const menu = items.flatMap(({ id, label, enabled, separatorBefore }, at): MenuItem[] => [
        ...(separatorBefore && at > 0 ? [{ type: 'separator' as const }] : []),
        // A single “&” would underline the next letter and not be seen itself.
        { label: label.replaceAll('&', '&&'), enabled, click: () => void (chosen = id) },
      ]);
      // The click may come after the menu has closed.
      popUpMenu(window, menu, () => setImmediate(() => resolve(chosen)));
    });
  }

  return {
    'dialog:confirmChoice': handleConfirmChoice,
    'contextMenu:popup': handleContextMenuPopup,
  } satisfies RequestHandlers<Event>;
}
