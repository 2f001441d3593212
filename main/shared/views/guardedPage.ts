import type { WebContents } from 'electron';

/** A window of which nothing is seen but what its document draws over others. */
export const SEE_THROUGH_WINDOW = {
  show: false,
  frame: false,
  transparent: true,
  backgroundColor: '#00000000',
  hasShadow: false,
  resizable: false,
  movable: false,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
  skipTaskbar: true,
} as const;

/** A document of our own that is drawn over others: it stays what it is, and nobody looks inside a release's. */
export function keepOnItsPage(page: WebContents, isPackaged: boolean): void {
  page.setWindowOpenHandler(() => ({ action: 'deny' }));
  for (const event of ['will-navigate', 'will-redirect', 'will-attach-webview'] as const) {
    page.on(event as 'will-navigate', one => one.preventDefault());
  }
  page.on('devtools-opened', () => isPackaged && page.closeDevTools());
}
