import { heldResources } from './held.ts';
import { forgetCalls, nextCall, recordedCalls } from './surfaces/calls.ts';
import { clipboard, putOnClipboard } from './surfaces/clipboard.ts';
import { chooseItem, clickItem, describeMenu, Menu, pressAccelerator } from './surfaces/menu.ts';
import { clickNotification, shownNotifications } from './surfaces/notification.ts';
import { answer, forgetAnswers, type MenuPick } from './surfaces/questions.ts';
import { changeSettings, resetSettings, type SurfaceSettings } from './surfaces/settings.ts';
import { powerMonitor } from './surfaces/system.ts';
import { describeTrays, trays } from './surfaces/tray.ts';

/**
 * What a test sees of the native surfaces, and what it does in the place of the person and the system. Everything
 * passes as plain data, so the same calls work from another process (`controlClient.ts`).
 */
export const control = {
  /** All recorded calls in order, or those of one member, such as `dialog.showMessageBox`. */
  calls: recordedCalls,
  /** Waits for the next call of a member after call number `after`. */
  nextCall,

  /** Presses a button, by label or index, of the message box that is open or comes next; null closes it. */
  answerMessageBox: (button: string | number | null, options: { checked?: boolean; afterMs?: number } = {}) =>
    answer(
      'messageBox',
      button === null ? null : { button, ...(options.checked !== undefined && { checked: options.checked }) },
      options.afterMs,
    ),
  answerOpenDialog: (paths: string[] | null) => answer('openDialog', paths),
  answerSaveDialog: (path: string | null) => answer('saveDialog', path),
  /** Picks from the context menu that is open or comes next. */
  answerMenu: (pick: MenuPick | null, afterMs = 0) => answer('menu', pick, afterMs),

  applicationMenu() {
    const menu = Menu.getApplicationMenu();
    return menu && describeMenu(menu);
  },
  clickApplicationMenu(pick: MenuPick): boolean {
    const menu = Menu.getApplicationMenu();
    return menu !== null && click(menu, pick);
  },
  /** Presses keys as the focused window gets them; false when no menu item has them. */
  pressAccelerator: (input: Partial<Electron.Input>) => pressAccelerator({ ...noKeys, ...input }),

  trays: describeTrays,
  clickTrayIcon: () => void [...trays.keys()].at(-1)?.emit('click', {}),
  clickTray(pick: MenuPick): boolean {
    const menu = [...trays.values()].at(-1)?.menu;
    return Boolean(menu && click(menu, pick));
  },

  /** The notifications that are on the screen. */
  notifications: () => [...shownNotifications].map(({ title, body }) => ({ title, body })),
  clickNotification: (title: string) => withNotification(title, clickNotification),
  closeNotification: (title: string) => withNotification(title, notification => notification.close()),

  /** What the computer is like: network, theme, displays, secure storage, permissions and more. */
  set: (patch: Partial<SurfaceSettings>) => changeSettings(patch),
  suspend: () => void powerMonitor.emit('suspend'),
  resume: () => void powerMonitor.emit('resume'),

  readClipboard: () => clipboard.readText(),
  /** Texts by format, such as `text/plain`, all of one copy. */
  fillClipboard: (formats: Record<string, string>) => putOnClipboard(formats),

  held: heldResources,

  /** Forgets calls, waiting answers and changed settings. */
  reset() {
    forgetCalls();
    forgetAnswers();
    resetSettings();
  },
};

export type Control = typeof control;

const noKeys: Electron.Input = {
  type: 'keyDown',
  key: '',
  code: '',
  isAutoRepeat: false,
  isComposing: false,
  shift: false,
  control: false,
  alt: false,
  meta: false,
  location: 0,
  modifiers: [],
};

function click(menu: Menu, pick: MenuPick): boolean {
  const item = chooseItem(menu, pick);
  if (item) clickItem(item);
  return item !== null;
}

type Shown = typeof shownNotifications extends Set<infer One> ? One : never;

function withNotification(title: string, act: (notification: Shown) => void): boolean {
  const notification = [...shownNotifications].findLast(one => one.title === title);
  if (notification) act(notification);
  return notification !== undefined;
}
