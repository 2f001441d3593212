/**
 * Draws the assistant's cursor in a window of its own that lies exactly over the page. While the assistant works there, the
 * same window takes the person's first press: that is how they take over.
 */
import type { BrowserWindow } from 'electron';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { createListeners } from '../../../shared/listeners.ts';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { InAppBrowserPlacement } from '../../../window-contract/browser/inAppBrowserContracts.ts';
import {
  type BrowserCursorCommand,
  browserCursorLabel,
  browserCursorMoveMs,
  browserCursorPointPx,
  browserCursorRectPx,
  type CursorPoint,
} from '../../../window-contract/browser/inAppBrowserCursor.ts';
import {
  type BrowserOverlayCommand,
  IN_APP_BROWSER_OVERLAY_COMMAND_CHANNEL,
} from '../../../window-contract/browser/overlayMessages.ts';
import {
  BROWSER_OVERLAY_POINTER_KINDS,
  type BrowserOverlayPointerKind,
} from '../../../window-contract/browser/userTakeoverPolicy.ts';
import { keepOnItsPage, SEE_THROUGH_WINDOW } from '../../shared/views/guardedPage.ts';
import type { CursorOverlay } from './cursor.ts';
import { inAppBrowserOverlayDocument } from './overlayDocument.ts';

export const IN_APP_BROWSER_OVERLAY_PARTITION = 'vesk-browser-overlay-v1';

type Options = Omit<Electron.BrowserWindowConstructorOptions, 'parent' | 'webPreferences'> & {
  webPreferences: Electron.WebPreferences;
};
type Rectangle = Electron.Rectangle;

export interface CursorOverlayOptions {
  /** Through the gate that keeps pages in their sandbox. */
  createWindow(parent: BrowserWindow, options: Options): BrowserWindow;
  bridgeScript: string;
  isPackaged: boolean;
  parentWindow(): BrowserWindow | null;
  placement(): InAppBrowserPlacement;
  onPlacement(listener: (placement: InAppBrowserPlacement) => void): () => void;
  /** The word in the bubble. */
  typingText(): string;
  clock?: Clock;
  log: Pick<Log, 'warn'>;
}

const MAX_COORDINATE = 16_384;
const FIRST_SIZE = { width: 400, height: 300 };

export type InAppBrowserOverlayController = ReturnType<typeof createCursorOverlay>;

export function createCursorOverlay(options: CursorOverlayOptions) {
  const { parentWindow, placement, isPackaged, clock = systemClock, log } = options;
  const pointers = createListeners<[tabId: string, at: { x: number; y: number }, kind: BrowserOverlayPointerKind]>();
  const shielded = new Set<string>();
  /** Where the arrow was in each tab, for when it is shown again. */
  const last = new Map<string, CursorPoint>();
  let made: { window: BrowserWindow; loaded: Promise<void> } | null = null;
  let followed: BrowserWindow | null = null;
  let shownTab: string | null = null;
  let applied = false;

  const liveWindow = () => (made && !made.window.isDestroyed() ? made.window : null);
  const send = (command: BrowserOverlayCommand) => {
    const page = liveWindow()?.webContents;
    if (page && !page.isDestroyed()) page.send(IN_APP_BROWSER_OVERLAY_COMMAND_CHANNEL, command);
  };

  function screenBounds(): Rectangle | null {
    const parent = parentWindow();
    const { bounds, hidden } = placement();
    if (!parent || parent.isDestroyed() || parent.isMinimized() || hidden || !bounds) return null;
    const content = parent.getContentBounds();
    return {
      x: Math.round(content.x + bounds.x),
      y: Math.round(content.y + bounds.y),
      width: Math.max(1, Math.round(bounds.width)),
      height: Math.max(1, Math.round(bounds.height)),
    };
  }

  function applyShield() {
    const window = liveWindow();
    if (!window) return;
    const on = shownTab !== null && shielded.has(shownTab) && window.isVisible();
    if (on === applied) return;
    applied = on;
    if (on) window.setIgnoreMouseEvents(false);
    else window.setIgnoreMouseEvents(true, { forward: true });
    send({ type: 'shield', on });
  }

  function hide() {
    const window = liveWindow();
    if (window?.isVisible()) window.hide();
    shownTab = null;
    applyShield();
  }

  function place() {
    // The window may be back from where it was minimised to.
    if (shownTab === null) return showAgain();
    const bounds = screenBounds();
    if (bounds) liveWindow()?.setBounds(bounds);
    else hide();
  }

  function ensureWindow(parent: BrowserWindow) {
    if (made && liveWindow()) return made;
    const window = options.createWindow(parent, {
      ...SEE_THROUGH_WINDOW,
      ...FIRST_SIZE,
      focusable: false,
      acceptFirstMouse: true,
      webPreferences: {
        preload: options.bridgeScript,
        partition: IN_APP_BROWSER_OVERLAY_PARTITION,
        devTools: !isPackaged,
        spellcheck: false,
        disableDialogs: true,
        backgroundThrottling: false,
      },
    });
    window.setIgnoreMouseEvents(true, { forward: true });
    applied = false;
    keepOnItsPage(window.webContents, isPackaged);
    window.on('closed', () => {
      if (made?.window !== window) return;
      made = null;
      shownTab = null;
      applied = false;
    });
    const loaded = window.loadURL(inAppBrowserOverlayDocument().address).catch(error => {
      log.warn(`In-app browser overlay failed to load: ${messageOf(error).slice(0, 200) || 'unknown'}`);
    });
    made = { window, loaded };
    return made;
  }

  function follow(parent: BrowserWindow) {
    if (followed === parent) return;
    if (followed && !followed.isDestroyed()) for (const name of FOLLOWED) followed.off(name as 'move', place);
    followed = parent;
    for (const name of FOLLOWED) parent.on(name as 'move', place);
  }

  /** The size of the page that it now lies over; null while the tab is not in sight, or once nobody wants it any more. */
  async function showOver(tabId: string, isWanted: () => boolean): Promise<{ width: number; height: number } | null> {
    const parent = parentWindow();
    if (placement().activeTabId !== tabId || !screenBounds() || !parent) return null;
    const { window, loaded } = ensureWindow(parent);
    follow(parent);
    await loaded;
    const bounds = screenBounds();
    if (window.isDestroyed() || !bounds || placement().activeTabId !== tabId || !isWanted()) return null;
    window.setBounds(bounds);
    shownTab = tabId;
    if (!window.isVisible()) window.showInactive();
    applyShield();
    return bounds;
  }

  async function rest(tabId: string, at: CursorPoint) {
    const size = await showOver(tabId, () => last.get(tabId) === at);
    if (size) send({ type: 'rest', ...browserCursorPointPx(at, size), label: '' });
  }

  const showShield = (tabId: string) => void showOver(tabId, () => shielded.has(tabId)).catch(() => {});

  /** What stood over the tab that is now in sight. */
  function showAgain() {
    const { activeTabId, hidden } = placement();
    if (hidden || activeTabId === null) return;
    const at = last.get(activeTabId);
    if (at) rest(activeTabId, at).catch(() => {});
    else if (shielded.has(activeTabId)) showShield(activeTabId);
  }

  const stopPlacement = options.onPlacement(now => {
    if (!now.hidden && now.bounds && now.activeTabId === shownTab) return place();
    if (shownTab !== null) send({ type: 'clear' });
    hide();
    showAgain();
  });

  return {
    async cursor(tabId: string, command: BrowserCursorCommand) {
      const label = browserCursorLabel(command.label);
      const from = last.get(tabId);
      last.set(tabId, command.to);
      const size = await showOver(tabId, () => last.get(tabId) === command.to);
      if (!size) return;
      const to = browserCursorPointPx(command.to, size);
      const moveMs = browserCursorMoveMs(from ? browserCursorPointPx(from, size) : null, to, false);
      const { kind, rect, direction, holdMs = 0 } = command;
      send({
        type: 'cursor',
        kind,
        ...to,
        moveMs,
        label,
        direction,
        holdMs,
        rect: rect && browserCursorRectPx(rect, size),
        typing: kind === 'type' ? options.typingText() : '',
      });
      if (moveMs > 0) await pause(clock, moveMs);
    },

    clear(tabId: string | null) {
      if (tabId === null) {
        last.clear();
        shielded.clear();
      } else {
        last.delete(tabId);
        shielded.delete(tabId);
        if (tabId !== shownTab) return;
      }
      send({ type: 'clear' });
      hide();
    },

    shield(tabId: string, on: boolean) {
      if (on) shielded.add(tabId);
      else shielded.delete(tabId);
      // Nothing was drawn there yet, but the page is the assistant's already.
      if (on && shownTab !== tabId && placement().activeTabId === tabId) showShield(tabId);
      applyShield();
    },
    shieldApplied: () => applied,
    onPointer: pointers.add,

    /** False for what is no report of this window about the page that it lies over. */
    handlePointer(sender: unknown, payload: unknown): boolean {
      const window = liveWindow();
      if (!window || sender !== window.webContents || shownTab === null || !isRecord(payload)) return false;
      const { x, y, kind = 'move' } = payload;
      const isInReach = (value: unknown): value is number =>
        typeof value === 'number' && Number.isFinite(value) && Math.abs(value) <= MAX_COORDINATE;
      const known = BROWSER_OVERLAY_POINTER_KINDS.find(one => one === kind);
      if (!isInReach(x) || !isInReach(y) || !known) return false;
      // The page itself has seen a press that went through.
      if ((known === 'down' || known === 'wheel') && !applied) return false;
      pointers.tell(shownTab, { x, y }, known);
      return true;
    },

    destroy() {
      stopPlacement();
      if (followed && !followed.isDestroyed()) for (const name of FOLLOWED) followed.off(name as 'move', place);
      followed = null;
      last.clear();
      shielded.clear();
      const window = liveWindow();
      made = null;
      shownTab = null;
      window?.destroy();
    },
  } satisfies CursorOverlay & Record<string, unknown>;
}

const FOLLOWED = ['move', 'resize', 'minimize', 'restore'] as const;
