/** The read-only window with all that a high-risk approval would run. */

import { enforceSandboxedWebPreferences } from '../shared/platform/sandboxPolicy.ts';
import type { mainWindow } from '../shared/processWide.wiring.ts';
import { PARAMS_WINDOW_CLOSE_URL, type ParamsDocument } from './nativeReviewDialog.ts';

type AppWindow = NonNullable<ReturnType<typeof mainWindow>>;

/** In memory, and shared with nothing. */
export const APPROVAL_PARAMS_PARTITION = 'approval-review-readonly';

/**
 * Not modal: the system shows no further box on a window with a modal child, and on macOS such a child could not be
 * closed.
 */
export const approvalParamsWindowOptions = (title: string, parent: AppWindow | null) => ({
  title,
  width: 760,
  height: 640,
  show: true,
  modal: false,
  closable: true,
  ...(parent && { parent }),
  autoHideMenuBar: true,
  webPreferences: enforceSandboxedWebPreferences(
    { javascript: false, spellcheck: false, partition: APPROVAL_PARAMS_PARTITION },
    'approval parameters window',
  ),
});

export interface ParamsWindowOptions {
  createWindow(options: ReturnType<typeof approvalParamsWindowOptions>): AppWindow;
  getParent(): AppWindow | null;
}

/** Resolves once the window is closed: true when the person had the whole document before them. */
export type OpenParamsWindow = (document: ParamsDocument, options: { signal: AbortSignal }) => Promise<boolean>;

export const createParamsWindowOpener =
  ({ createWindow, getParent }: ParamsWindowOptions): OpenParamsWindow =>
  async ({ title, html }, { signal }) => {
    if (signal.aborted) return false;
    const window = createWindow(approvalParamsWindowOptions(title, getParent()));
    const page = window.webContents;
    let isClosing = false;
    window.once('close', () => (isClosing = true));
    const closed = new Promise<void>(resolve => void window.once('closed', () => resolve()));
    const close = () => {
      if (!window.isDestroyed()) window.close();
    };

    page.on('will-navigate', event => {
      event.preventDefault();
      if (event.url === PARAMS_WINDOW_CLOSE_URL) close();
    });
    page.on('will-redirect', event => event.preventDefault());
    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    page.on('before-input-event', (event, { type, key }) => {
      if (type !== 'keyDown' || key !== 'Escape') return;
      event.preventDefault();
      close();
    });
    signal.addEventListener('abort', close, { once: true });
    try {
      // A longer address in the other encoding is one that the browser refuses to load.
      await window.loadURL(`data:text/html;charset=utf-8;base64,${Buffer.from(html).toString('base64')}`);
      await closed;
      return true;
    } catch (error) {
      if (isClosing || window.isDestroyed()) return false;
      window.destroy();
      throw error;
    } finally {
      signal.removeEventListener('abort', close);
    }
  };
