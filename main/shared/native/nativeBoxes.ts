import type { BrowserWindow, dialog } from 'electron';
import type { Log } from '../../../shared/log.ts';
import { resolveDialogParent } from './dialogParent.ts';
import { fileBoxInChinese } from './fileBoxWords.ts';

export interface NativeBoxesOptions {
  dialog: Pick<typeof dialog, 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog'>;
  isAppWindow(candidate: object): boolean;
  /** A small visible window, where a box without any would hold up the whole process. */
  standInParent: (() => BrowserWindow) | null;
  /** The language of the boxes for files and folders; message boxes come in the right one. */
  prefersChinese(): boolean;
  log: Pick<Log, 'warn'>;
}

type Parent = BrowserWindow | null;

/** Every native box of the application goes through here. */
export interface NativeBoxes {
  /**
   * A box whose signal aborts, or that is closed, answers its cancel button. A quiet one leaves its window where it is:
   * for what others than the person can cause.
   */
  showMessageBox(
    window: Parent,
    options: Electron.MessageBoxOptions,
    quiet?: boolean,
  ): Promise<Electron.MessageBoxReturnValue>;
  showOpenDialog(window: Parent, options: Electron.OpenDialogOptions): Promise<Electron.OpenDialogReturnValue>;
  showSaveDialog(window: Parent, options: Electron.SaveDialogOptions): Promise<Electron.SaveDialogReturnValue>;
  /** Whether a person is being asked something right now. */
  isOpen(): boolean;
  /** A box that is wanted from now on appears after this has settled: keys that still arrive must not answer it. */
  comeAfter(input: Promise<unknown>): void;
  /** Closes all message boxes, as cancelled, and shows no further ones. */
  close(): void;
}

/** No person answers more at once; a page that has gone wild would open hundreds. */
export const MOST_BOXES = 12;

export function createNativeBoxes(options: NativeBoxesOptions): NativeBoxes {
  const { dialog, isAppWindow, standInParent, prefersChinese, log } = options;
  const closing = new AbortController();
  let open = 0;
  const arriving = new Set<Promise<unknown>>();

  function parentOf(window: Parent, quiet?: boolean): Parent {
    const { parent, decision } = resolveDialogParent(window, isAppWindow, quiet);
    if (!['window', 'no_window', 'destroyed'].includes(decision))
      log.warn(`Native dialog shown app-level (${decision}).`);
    return parent;
  }

  /** One too many counts as cancelled. */
  async function counted<T>(cancelled: T, show: () => Promise<T>): Promise<T> {
    if (open >= MOST_BOXES) {
      log.warn('A native dialog was not shown: too many are open.');
      return cancelled;
    }
    open++;
    try {
      if (arriving.size > 0) await Promise.allSettled(arriving);
      return await show();
    } finally {
      open--;
    }
  }

  return {
    showMessageBox(window, options, quiet) {
      const signal = options.signal ? AbortSignal.any([options.signal, closing.signal]) : closing.signal;
      const box = { ...options, signal };
      // Without a button to cancel, none of them was pressed.
      const cancelled = { response: options.cancelId ?? -1, checkboxChecked: false };
      return counted(cancelled, async () => {
        const parent = parentOf(window, quiet);
        if (parent) return dialog.showMessageBox(parent, box);
        if (!standInParent) return dialog.showMessageBox(box);
        const own = standInParent();
        try {
          return await dialog.showMessageBox(own, box);
        } finally {
          own.destroy();
        }
      });
    },
    showOpenDialog: (window, options) =>
      counted({ canceled: true, filePaths: [] }, async () => {
        const parent = parentOf(window);
        const box = prefersChinese() ? fileBoxInChinese(options) : options;
        return parent ? dialog.showOpenDialog(parent, box) : dialog.showOpenDialog(box);
      }),
    showSaveDialog: (window, options) =>
      counted({ canceled: true, filePath: '' }, async () => {
        const parent = parentOf(window);
        const box = prefersChinese() ? fileBoxInChinese(options) : options;
        return parent ? dialog.showSaveDialog(parent, box) : dialog.showSaveDialog(box);
      }),
    isOpen: () => open > 0,
    comeAfter(input) {
      arriving.add(input);
      const arrived = () => void arriving.delete(input);
      input.then(arrived, arrived);
    },
    close: () => closing.abort(),
  };
}
