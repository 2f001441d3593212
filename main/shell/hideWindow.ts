export interface HidableWindow {
  hide(): void;
  isFullScreen(): boolean;
  setFullScreen(wanted: boolean): void;
  once(event: 'leave-full-screen', listener: () => void): unknown;
}

/** Takes a window out of sight. Hidden in full screen, it would leave a black one behind on macOS. */
export function hideWindow(window: HidableWindow): void {
  const hide = () => window.hide();
  if (window.isFullScreen()) {
    window.once('leave-full-screen', hide);
    window.setFullScreen(false);
  } else hide();
}
