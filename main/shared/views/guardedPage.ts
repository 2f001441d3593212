import type { WebContents } from 'electron';

/** A document of our own that is drawn over others: it stays what it is, and nobody looks inside a release's. */
export function keepOnItsPage(page: WebContents, isPackaged: boolean): void {
  page.setWindowOpenHandler(() => ({ action: 'deny' }));
  for (const event of ['will-navigate', 'will-redirect', 'will-attach-webview'] as const) {
    page.on(event as 'will-navigate', one => one.preventDefault());
  }
  page.on('devtools-opened', () => isPackaged && page.closeDevTools());
}
