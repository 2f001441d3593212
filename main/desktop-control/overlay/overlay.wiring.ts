import { dirname, join } from 'node:path';
import { app, BrowserWindow, screen, systemPreferences } from 'electron';
import { createListeners } from '../../../shared/listeners.ts';
import type { InputActivity } from '../../../window-contract/browser/userTakeoverPolicy.ts';
import { DESKTOP_CONTROL_OVERLAY_STATE_CHANNEL } from '../../../window-contract/requests/desktopControl.ts';
import { displayAt } from '../../shared/pictures/desktopScreenshotMask.ts';
import { logger } from '../../shared/platform/logger.ts';
import { enforceSandboxedWebPreferences } from '../../shared/platform/sandboxPolicy.ts';
import { nativeBoxes, prefersChinese } from '../../shared/processWide.wiring.ts';
import { withoutEvent } from '../../shared/window/requestRegistrar.ts';
import { createDesktopControlOverlayController } from './desktopControlOverlayController.ts';
import type { OverlayDisplay } from './overlayWindows.ts';

export interface DesktopControlOverlayHub {
  /** Of the desktop that the assistant uses. */
  platform: string;
  inputActivity(): Promise<InputActivity | null>;
  /** A step is being done right now. */
  stepActive?(): boolean;
  sendToRenderer(channel: string, payload: unknown): void;
}

const displayOf = ({ id, bounds, workArea }: Electron.Display): OverlayDisplay => ({
  id,
  bounds: { ...bounds },
  workArea: { ...workArea },
});

function displayForIndex(index?: number): OverlayDisplay | null {
  const display = displayAt(screen, index);
  return display && displayOf(display);
}

function prefersReducedMotion(): boolean {
  try {
    return systemPreferences.getAnimationSettings().prefersReducedMotion;
  } catch {
    return false;
  }
}

/** Shows the assistant's work on the desktop, and who has it in hand. */
export function openDesktopControlOverlay({ sendToRenderer, ...hub }: DesktopControlOverlayHub) {
  const log = logger.of('desktop-control');
  const takeovers = createListeners<[event: { paused: boolean; cause: string }]>(error =>
    log.warn('A listener to a take-over of the desktop failed.', error),
  );
  const controller = createDesktopControlOverlayController({
    ...hub,
    createWindow: ({ webPreferences, ...options }) =>
      new BrowserWindow({
        ...options,
        webPreferences: enforceSandboxedWebPreferences(webPreferences, 'desktop control overlay window'),
      }),
    bridgeScript: join(dirname(import.meta.dirname), 'window-bridge', 'browserOverlay.js'),
    displayForIndex,
    displayForPoint: ({ x, y }) => displayOf(screen.getDisplayNearestPoint({ x: Math.round(x), y: Math.round(y) })),
    cursorPoint: () => screen.getCursorScreenPoint(),
    // No window has the focus while a native box does, and whoever answers that takes nothing over.
    appFocused: () => nativeBoxes.isOpen() || BrowserWindow.getFocusedWindow() !== null,
    onTakeover: takeovers.tell,
    reducedMotion: prefersReducedMotion,
    locale: () => (prefersChinese() ? 'zh' : 'en'),
    isPackaged: app.isPackaged,
    log,
    onState: state => sendToRenderer(DESKTOP_CONTROL_OVERLAY_STATE_CHANNEL, state),
  });
  return {
    presenter: controller.presenter,
    /** The run that the person interrupted is over, or its account is gone. */
    end: controller.end,
    /** `paused` while the person has the desktop: then no step may act. */
    onTakeover: takeovers.add,
    handlers: withoutEvent({
      'desktopControlOverlay:getState': () => controller.state(),
      'desktopControlOverlay:takeover': () => ({ takenOver: controller.takeOver('button') }),
      'desktopControlOverlay:resume': () => ({ resumed: controller.resume() }),
      'desktopControlOverlay:release'() {
        const released = controller.state().active;
        controller.end('released');
        return { released };
      },
    }),
    stop: controller.destroy,
  };
}
