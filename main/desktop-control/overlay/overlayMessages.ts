/** Between the main process and the pages that draw over the desktop: they run the bridge of the browser's cursor. */
import { IN_APP_BROWSER_OVERLAY_COMMAND_CHANNEL } from '../../../window-contract/browser/overlayMessages.ts';

export const DESKTOP_CONTROL_OVERLAY_COMMAND_CHANNEL = IN_APP_BROWSER_OVERLAY_COMMAND_CHANNEL;

/** Places are pixels of the page. */
export type OverlayCommand =
  | { type: 'banner'; text: string; top: number; pulse: boolean }
  | { type: 'cursor'; kind: string; x: number; y: number; moveMs: number }
  | { type: 'clear' };
