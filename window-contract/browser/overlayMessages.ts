/** Between the main process and the window that draws the assistant's cursor. */
import type { BROWSER_CURSOR_KINDS, BrowserCursorDirection, CursorRect } from './inAppBrowserCursor.ts';

export const IN_APP_BROWSER_OVERLAY_COMMAND_CHANNEL = 'inAppBrowserOverlay:command';
export const IN_APP_BROWSER_OVERLAY_POINTER_CHANNEL = 'inAppBrowserOverlay:pointer';

/** Places are pixels of the window. */
export type BrowserOverlayCommand =
  | {
      type: 'cursor';
      kind: (typeof BROWSER_CURSOR_KINDS)[number];
      x: number;
      y: number;
      moveMs: number;
      label: string;
      rect: CursorRect | null;
      direction: BrowserCursorDirection | null;
      holdMs: number;
      /** The word in the bubble, where something is typed. */
      typing: string;
    }
  | { type: 'rest'; x: number; y: number; label: string }
  | { type: 'clear' }
  | { type: 'shield'; on: boolean };
