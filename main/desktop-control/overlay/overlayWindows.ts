/** The windows over the displays, one each, in which the assistant's work on the desktop is drawn. No input reaches them. */
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle, WebPreferences } from 'electron';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { keepOnItsPage, SEE_THROUGH_WINDOW } from '../../shared/views/guardedPage.ts';
import { desktopControlOverlayDocument } from './overlayDocument.ts';
import { DESKTOP_CONTROL_OVERLAY_COMMAND_CHANNEL, type OverlayCommand } from './overlayMessages.ts';

export const DESKTOP_CONTROL_OVERLAY_PARTITION = 'vesk-desktop-overlay-v1';

/** In points of the whole desktop. */
export interface OverlayDisplay {
  id: number;
  bounds: Rectangle;
  workArea: Rectangle;
}

export type OverlayWindowOptions = Omit<BrowserWindowConstructorOptions, 'webPreferences'> & {
  webPreferences: WebPreferences;
};

export interface OverlayWindowsOptions {
  platform: string;
  /** Through the gate that keeps pages in their sandbox. */
  createWindow(options: OverlayWindowOptions): BrowserWindow;
  bridgeScript: string;
  isPackaged: boolean;
  log: Pick<Log, 'warn'>;
}

interface Shown {
  window: BrowserWindow;
  display: OverlayDisplay;
  /** Resolves in any case. */
  loaded: Promise<void>;
  /** What was said while the page still loaded; null once it listens. */
  early: OverlayCommand[] | null;
}

const isSame = (a: Rectangle, b: Rectangle) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

export function createOverlayWindows(options: OverlayWindowsOptions) {
  const { platform, isPackaged, log } = options;
  const shown = new Map<number, Shown>();
  const live = () => [...shown.values()].filter(({ window }) => !window.isDestroyed());

  /** Null where such a window would take the person's clicks, whatever it asks for: there the page alone tells of the work. */
  function ensureWindow(display: OverlayDisplay): Shown | null {
    if (platform === 'linux') return null;
    const held = shown.get(display.id);
    if (held && !held.window.isDestroyed()) {
      if (!isSame(held.display.bounds, display.bounds)) held.window.setBounds(display.bounds);
      held.display = display;
      return held;
    }
    const window = options.createWindow({
      ...SEE_THROUGH_WINDOW,
      ...display.bounds,
      closable: false,
      focusable: false,
      alwaysOnTop: true,
      enableLargerThanScreen: true,
      hiddenInMissionControl: true,
      ...(platform === 'darwin' && { type: 'panel' }),
      webPreferences: {
        preload: options.bridgeScript,
        partition: DESKTOP_CONTROL_OVERLAY_PARTITION,
        devTools: !isPackaged,
        spellcheck: false,
        disableDialogs: true,
        backgroundThrottling: false,
      },
    });
    window.setIgnoreMouseEvents(true);
    window.setAlwaysOnTop(true, 'screen-saver');
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
    // Behind the hiding around each capture.
    window.setContentProtection(true);
    window.setBounds(display.bounds);
    keepOnItsPage(window.webContents, isPackaged);
    window.on('closed', () => {
      if (shown.get(display.id)?.window === window) shown.delete(display.id);
    });
    const made: Shown = { window, display, early: [], loaded: Promise.resolve() };
    made.loaded = window
      .loadURL(desktopControlOverlayDocument().address)
      .catch((error: unknown) => {
        const why = error instanceof Error ? messageOf(error).slice(0, 200) : 'unknown';
        log.warn(`Desktop control overlay failed to load: ${why}`);
      })
      .then(() => {
        const early = made.early ?? [];
        made.early = null;
        for (const command of early) send(made, command);
      });
    shown.set(display.id, made);
    return made;
  }

  function send(to: Shown, command: OverlayCommand) {
    if (to.early) return void to.early.push(command);
    const { window } = to;
    if (!window.isDestroyed()) window.webContents.send(DESKTOP_CONTROL_OVERLAY_COMMAND_CHANNEL, command);
  }

  return {
    ensureWindow,
    /** The one that is there. */
    of: (displayId: number | null) => live().find(({ display }) => display.id === displayId) ?? null,
    send,
    visible: () => live().filter(({ window }) => window.isVisible()),
    hideAll({ but = null }: { but?: number | null } = {}) {
      for (const one of live()) {
        if (one.display.id === but) continue;
        send(one, { type: 'clear' });
        if (one.window.isVisible()) one.window.hide();
      }
    },
    destroy() {
      for (const { window } of live()) window.destroy();
      shown.clear();
    },
  };
}
