/**
 * A preview lies over the window's page, so whatever the page drew beside an element of it would lie underneath. The field
 * for an instruction is therefore a small window of its own, which goes where the main window goes. Nothing of it is
 * injected into the previewed page.
 */
import type { BrowserWindow } from 'electron';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  SURFACE_POPOVER_CONTENT_CHANNEL,
  SURFACE_POPOVER_FOCUS_CHANNEL,
  type SurfacePopoverAppEvent,
  type SurfacePopoverRequest,
} from '../../../window-contract/requests/views/surfacePopover.ts';
import { keepOnItsPage, SEE_THROUGH_WINDOW } from '../../shared/views/guardedPage.ts';
import { pageLife } from '../../shared/window/pageLife.ts';
import { surfacePopoverDocument } from './popoverDocument.ts';
import { parseSurfacePopoverPageEvent, reportedHeight, surfacePopoverScreenBounds } from './popoverInput.ts';

const SURFACE_POPOVER_PARTITION = 'vesk-surface-popover-v1';
const DEFAULT_HEIGHT = 168;

type WindowOptions = Omit<Electron.BrowserWindowConstructorOptions, 'parent' | 'webPreferences'> & {
  webPreferences: Electron.WebPreferences;
};

export interface SurfacePopoverOptions {
  parentWindow(): BrowserWindow | null;
  /** Through the gate that keeps pages in their sandbox. */
  createWindow(parent: BrowserWindow, options: WindowOptions): BrowserWindow;
  bridgeScript: string;
  /** Gives the keys to the main window's own page. */
  leave(): void;
  emit(event: SurfacePopoverAppEvent): void;
  isPackaged: boolean;
  log: Pick<Log, 'info' | 'warn'>;
}

export class DesktopSurfacePopoverController {
  readonly #options: SurfacePopoverOptions;
  #window: BrowserWindow | null = null;
  #loaded: Promise<void> = Promise.resolve();
  #current: SurfacePopoverRequest | null = null;
  /** A request that was replaced before it was shown hands this on to the next one of its owner: the person types already. */
  #wantsKeys = false;
  #height = DEFAULT_HEIGHT;
  #followed: BrowserWindow | null = null;

  constructor(options: SurfacePopoverOptions) {
    this.#options = options;
  }

  #parent(): BrowserWindow | null {
    const parent = this.#options.parentWindow();
    return parent && !parent.isDestroyed() ? parent : null;
  }
  #live = () => (this.#window && !this.#window.isDestroyed() ? this.#window : null);

  isAppSender = (sender: unknown): boolean => this.#parent()?.webContents === sender;

  /** Loads it before it is asked for: whoever begins to write at once loses no letter. */
  prepare(): void {
    const parent = this.#parent();
    if (parent) this.#ensureWindow(parent);
  }

  /** True when the popover shows this request now, or a newer one. */
  async show(sender: unknown, request: SurfacePopoverRequest): Promise<boolean> {
    const parent = this.#parent();
    if (!this.isAppSender(sender) || !parent || parent.isMinimized()) return false;
    const window = this.#ensureWindow(parent);
    this.#follow(parent);
    // The next page knows nothing of it, and would leave its buttons without an answer.
    pageLife(parent.webContents).addEventListener('abort', this.#leave, { once: true });
    const before = this.#current;
    const isUpdate = before?.ownerId === request.ownerId;
    if (before && !isUpdate) this.#options.emit({ ownerId: before.ownerId, type: 'hidden' });
    this.#current = request;
    this.#wantsKeys = request.focus || (isUpdate && this.#wantsKeys);
    await this.#loaded;
    if (window.isDestroyed() || this.#current !== request) return this.#current !== null;
    window.webContents.send(SURFACE_POPOVER_CONTENT_CHANNEL, request.content);
    this.#place();
    const takesKeys = this.#wantsKeys;
    this.#wantsKeys = false;
    if (!window.isVisible()) {
      if (takesKeys) window.show();
      else window.showInactive();
    }
    if (takesKeys) {
      window.focus();
      window.webContents.send(SURFACE_POPOVER_FOCUS_CHANNEL);
    } else if (request.content.mode === 'status' && window.isFocused()) {
      // Nothing is written there any more, and the person goes on with their next message.
      this.#options.leave();
    }
    return true;
  }

  hide = (sender: unknown, ownerId: string | null): boolean => this.isAppSender(sender) && this.close(ownerId, false);

  close(ownerId: string | null, notify: boolean): boolean {
    const held = this.#current;
    if (!held || (ownerId !== null && held.ownerId !== ownerId)) return false;
    this.#current = null;
    this.#height = DEFAULT_HEIGHT;
    const window = this.#live();
    if (window?.isVisible()) window.hide();
    if (notify) this.#options.emit({ ownerId: held.ownerId, type: 'hidden' });
    this.#follow(null);
    return true;
  }

  #isOwnPage = (sender: unknown) => this.#live()?.webContents === sender;

  handlePageEvent(sender: unknown, payload: unknown): boolean {
    const event = this.#isOwnPage(sender) && this.#current ? parseSurfacePopoverPageEvent(payload) : null;
    if (!event || !this.#current) return false;
    this.#options.emit({ ownerId: this.#current.ownerId, ...event });
    // They go on in the chat, and not in what lies beside it.
    if (event.type === 'cancel') this.#options.leave();
    return true;
  }

  handleResize(sender: unknown, payload: unknown): boolean {
    const height = this.#isOwnPage(sender) ? reportedHeight(payload) : null;
    if (height === null) return false;
    this.#height = height;
    this.#place();
    return true;
  }

  destroy(): void {
    this.#follow(null);
    this.#current = null;
    const window = this.#live();
    this.#window = null;
    window?.destroy();
  }

  readonly #place = () => {
    const [parent, window, request] = [this.#parent(), this.#live(), this.#current];
    if (!parent || !window || !request) return;
    const of = { ...request, mode: request.content.mode, height: this.#height };
    window.setBounds(surfacePopoverScreenBounds(parent.getContentBounds(), of));
  };
  readonly #leave = () => void this.close(null, true);

  #follow(parent: BrowserWindow | null) {
    if (this.#followed === parent) return;
    const before = this.#followed;
    this.#followed = parent;
    for (const [events, act] of [
      [['move', 'resize'], this.#place],
      [['minimize', 'hide'], this.#leave],
    ] as const) {
      for (const name of events) {
        if (before && !before.isDestroyed()) before.off(name as 'move', act);
        parent?.on(name as 'move', act);
      }
    }
  }

  #ensureWindow(parent: BrowserWindow): BrowserWindow {
    const held = this.#live();
    if (held) return held;
    const { createWindow, bridgeScript, isPackaged, log } = this.#options;
    const window = createWindow(parent, {
      ...SEE_THROUGH_WINDOW,
      focusable: true,
      width: 360,
      height: DEFAULT_HEIGHT,
      webPreferences: {
        preload: bridgeScript,
        partition: SURFACE_POPOVER_PARTITION,
        spellcheck: false,
        devTools: !isPackaged,
        disableDialogs: true,
        safeDialogs: true,
      },
    });
    keepOnItsPage(window.webContents, isPackaged);
    window.on('closed', () => {
      if (this.#window === window) this.#window = null;
    });
    this.#window = window;
    this.#loaded = window.loadURL(surfacePopoverDocument().address).catch(error => {
      log.warn(`Surface popover failed to load: ${messageOf(error).slice(0, 200) || 'unknown'}`);
    });
    return window;
  }
}
