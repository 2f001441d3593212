import type {
  BrowserWindow,
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import type { Log } from '../../shared/log.ts';
import { resolveDialogParent } from './dialogParent.ts';

export interface NativeBoxesOptions {
  dialog: Pick<Dialog, 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog'>;
  isAppWindow(candidate: object): boolean;
  /** A small visible window, where a box without any would hold up the whole process. */
  standInParent: (() => BrowserWindow) | null;
  log: Pick<Log, 'warn'>;
}

type Parent = BrowserWindow | null;

/** Every native box of the application goes through here. */
export interface NativeBoxes {
  /** A box whose signal aborts, or that is closed, answers its cancel button. */
  showMessageBox(window: Parent, options: MessageBoxOptions): Promise<MessageBoxReturnValue>;
  showOpenDialog(window: Parent, options: OpenDialogOptions): Promise<OpenDialogReturnValue>;
  showSaveDialog(window: Parent, options: SaveDialogOptions): Promise<SaveDialogReturnValue>;
  /** Whether a person is being asked something right now. */
  isOpen(): boolean;
  /** Closes all message boxes, as cancelled, and shows no further ones. */
  close(): void;
}

export function createNativeBoxes({ dialog, isAppWindow, standInParent, log }: NativeBoxesOptions): NativeBoxes {
  const closing = new AbortController();
  let open = 0;

  function parentOf(window: Parent): Parent {
    const { parent, decision } = resolveDialogParent(window, isAppWindow);
    if (!['window', 'no_window', 'destroyed'].includes(decision))
      log.warn(`Native dialog shown app-level (${decision}).`);
    return parent;
  }

  async function counted<T>(show: () => Promise<T>): Promise<T> {
    open++;
    try {
      return await show();
    } finally {
      open--;
    }
  }

  return {
    showMessageBox(window, options) {
      const signal = options.signal ? AbortSignal.any([options.signal, closing.signal]) : closing.signal;
      const box = { ...options, signal };
      return counted(async () => {
        const parent = parentOf(window);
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
      counted(async () => {
        const parent = parentOf(window);
        return parent ? dialog.showOpenDialog(parent, options) : dialog.showOpenDialog(options);
      }),
    showSaveDialog: (window, options) =>
      counted(async () => {
        const parent = parentOf(window);
        return parent ? dialog.showSaveDialog(parent, options) : dialog.showSaveDialog(options);
      }),
    isOpen: () => open > 0,
    close: () => closing.abort(),
  };
}
