import type { WatchedPage } from '../../shared/views/watchedPage.ts';

/** The page of a window that nobody sees. Closing the page ends the window. */
export interface HiddenPage {
  page: WatchedPage;
  resize(size: { width: number; height: number }): void;
  /** Lays it out as on a device with such a screen. */
  emulate(screen: { width: number; height: number; deviceScaleFactor: number }): void;
}
