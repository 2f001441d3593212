import { DISPLAYS, FOLDERS, INSTALLED, RUNNING_AT_FIRST } from './apps.ts';
import {
  type Acts,
  type App,
  type Display,
  type Element,
  isText,
  type MenuItem,
  placedRect,
  type Rect,
  rectHolds,
  type Window,
} from './parts.ts';

export interface Point {
  x: number;
  y: number;
}

/** The application that the companion serves is on the same desktop: its windows cover others, and can be clicked. */
export interface OwnWindows {
  pid: number;
  bundleId: string;
  name: string;
  /** From the lowest to the one in front. */
  list(): { id: number; title: string; frame: Rect }[];
  click(at: Point): void;
  type(text: string): void;
}

export interface Permissions {
  accessibility: boolean;
  screenCapture: boolean;
}

const NO_OWN: OwnWindows = {
  pid: process.pid,
  bundleId: 'com.veskbrell.desktop',
  name: 'VeskBrell',
  list: () => [],
  click() {},
  type() {},
};

export interface DesktopOptions {
  displays?: readonly Display[];
  own?: OwnWindows;
  permissions?: () => Permissions;
  /** Hears where the pointer went. */
  moved?: (to: Point) => void;
  /** Hears that an app came to the front, or with null the application itself. */
  activated?: (app: App | null) => void;
  clipboard?: { read(): Promise<string> };
  now?: () => number;
}

export const BANNER = { x: 1100, y: 36, width: 324, height: 72 };
const ABC = 'com.apple.keylayout.ABC';
const PINYIN = 'com.apple.inputmethod.SCIM.ITABC';

/** One small desktop: what clicks and keys do to it, whoever sends them. */
export class PlayedDesktop implements Acts {
  readonly displays: readonly Display[];
  readonly own: OwnWindows;
  readonly apps: App[] = [];
  /** Null while the application itself is in front. */
  front: App | null = null;
  focused: Element | null = null;
  cursor: Point = { x: 720, y: 450 };
  notification: { title: string; body: string } | null = {
    title: 'Harbour Bank',
    body: 'Your code is 481 516',
  };
  /** An input method swallows what is typed under it. */
  inputSource = PINYIN;
  /** Grows with every change that can be seen. */
  version = 0;
  #isAllSelected = false;
  #pressedAt = { mouse: Number.NEGATIVE_INFINITY, key: Number.NEGATIVE_INFINITY };
  #lastId = 100;
  #isOn = false;
  readonly #options: DesktopOptions;
  readonly #listeners = new Set<() => void>();

  constructor(options: DesktopOptions = {}) {
    this.#options = options;
    this.displays = options.displays ?? DISPLAYS;
    this.own = options.own ?? NO_OWN;
    for (const bundleId of RUNNING_AT_FIRST) this.openApp(bundleId);
    if (options.own) this.front = null;
    this.#isOn = true;
  }

  get permissions(): Permissions {
    return this.#options.permissions?.() ?? { accessibility: true, screenCapture: true };
  }
  readonly now = () => this.#options.now?.() ?? performance.now();

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  changed(): void {
    this.version++;
    for (const listener of this.#listeners) listener();
  }

  /** From the lowest to the one in front. */
  windows(): { app: App; window: Window }[] {
    return this.apps.flatMap(app => app.windows.map(window => ({ app, window })));
  }

  installed(wanted: string): (typeof INSTALLED)[number] | undefined {
    const name = wanted.toLowerCase();
    return INSTALLED.find(app => app.bundleId.toLowerCase() === name || app.name.toLowerCase() === name);
  }

  /** Starts the app, or brings it to the front. */
  openApp(wanted: string): boolean {
    const known = this.installed(wanted);
    if (!known) return false;
    let app = this.apps.find(({ bundleId }) => bundleId === known.bundleId);
    if (!app) {
      const { bundleId, name, menus } = known;
      app = { pid: 1000 + this.#lastId++, bundleId, name, menus, windows: [] };
      for (const window of known.opens()) app.windows.push({ ...window, id: this.#lastId++ });
      this.apps.push(app);
    }
    this.activate(app);
    return true;
  }

  activate(app: App | null): void {
    if (this.front === app) return;
    this.front = app;
    if (app) this.apps.push(...this.apps.splice(this.apps.indexOf(app), 1));
    this.focus(app?.windows.at(-1)?.elements.find(isText) ?? null);
    if (this.#isOn) this.#options.activated?.(app);
    this.changed();
  }

  raise(app: App, window: Window): void {
    app.windows.push(...app.windows.splice(app.windows.indexOf(window), 1));
    this.activate(app);
    this.changed();
  }

  focus(element: Element | null): void {
    this.focused = element;
    this.#isAllSelected = false;
  }

  newWindow(app: App, window: Omit<Window, 'id'>): void {
    app.windows.push({ ...window, id: this.#lastId++ });
    this.focus(app.windows.at(-1)!.elements.find(isText) ?? null);
  }

  openDialog(window: Window): void {
    window.dialog = { folder: '~/Documents' };
  }

  /** What lies on top there: of the application itself, of another app, or nothing. */
  at(point: Point): { own: true } | { own: false; app: App; window: Window; element: Element | null } | null {
    const ownOnTop = this.own.list().some(({ frame }) => rectHolds(frame, point));
    if (this.front === null && ownOnTop) return { own: true };
    const found = this.windows().findLast(({ window }) => rectHolds(window.frame, point));
    if (found) {
      const element = found.window.elements.findLast(one => rectHolds(placedRect(found.window, one), point)) ?? null;
      return { own: false, ...found, element };
    }
    return ownOnTop ? { own: true } : null;
  }

  /** Of the companion or of the person: the system hears both the same way. */
  click(point: Point, { isRight = false } = {}): void {
    this.moveTo(point);
    this.#pressedAt.mouse = this.now();
    if (this.notification && rectHolds(BANNER, point)) {
      this.notification = null;
      this.changed();
      return;
    }
    const hit = this.at(point);
    if (hit?.own) {
      this.activate(null);
      this.own.click(point);
    } else if (hit) {
      this.raise(hit.app, hit.window);
      if (hit.window.dialog) hit.window.dialog = undefined as never;
      else if (hit.element && !isRight) this.press(hit.element, hit.window);
    }
    this.changed();
  }

  press(element: Element, window: Window): void {
    if (element.enabled === false) return;
    if (isText(element)) this.focus(element);
    if (element.role === 'AXCheckBox') element.value = element.value === '1' ? '0' : '1';
    element.press?.(this, window);
    this.changed();
  }

  moveTo(point: Point): void {
    this.cursor = { ...point };
    this.#options.moved?.(this.cursor);
  }

  /** A typed text as the app in front gets it. */
  type(text: string): void {
    this.#pressedAt.key = this.now();
    if (this.front === null) this.own.type(text);
    else if (this.focused) {
      this.focused.value = (this.#isAllSelected ? '' : (this.focused.value ?? '')) + text;
      this.#isAllSelected = false;
    }
    this.changed();
  }

  async pressKey(key: string, modifiers: readonly string[]): Promise<void> {
    this.#pressedAt.key = this.now();
    const field = this.focused;
    if (modifiers.some(one => /^(?:cmd|command|meta)$/.test(one))) {
      if (key === 'a') this.#isAllSelected = true;
      if (key === 'v') this.type((await this.#options.clipboard?.read()) ?? '');
    } else if (modifiers.some(one => one !== 'shift')) {
      // Nothing here listens to them.
    } else if (key === 'tab') {
      const fields = this.front?.windows.at(-1)?.elements.filter(isText) ?? [];
      this.focus(fields[(fields.indexOf(field!) + 1) % fields.length] ?? null);
    } else if (key === 'return' && field?.role !== 'AXTextArea') {
      const window = this.front?.windows.at(-1);
      const button = window?.elements.find(({ role }) => role === 'AXButton');
      if (window && button) this.press(button, window);
    } else if (key === 'return') this.type('\n');
    else if (key === 'delete' && field) {
      field.value = this.#isAllSelected ? '' : [...(field.value ?? '')].slice(0, -1).join('');
      this.#isAllSelected = false;
    } else if (key === 'escape') {
      const window = this.front?.windows.at(-1);
      if (window) delete window.dialog;
    } else if ([...key].length === 1) this.type(modifiers.includes('shift') ? key.toUpperCase() : key);
    this.changed();
  }

  chooseMenu(app: App, path: readonly string[]): 'item-not-found' | 'item-disabled' | readonly string[] {
    let items: readonly MenuItem[] = app.menus;
    let item: MenuItem | undefined;
    const titles: string[] = [];
    for (const wanted of path) {
      item = items.find(({ title }) => title.replace(/\.\.\.$/, '') === wanted.replace(/(?:\.\.\.|…)$/, ''));
      if (!item) return 'item-not-found';
      if (item.disabled) return 'item-disabled';
      titles.push(item.title);
      items = item.items ?? [];
    }
    if (!item || item.items) return 'item-not-found';
    item.choose?.(this, app);
    this.changed();
    return titles;
  }

  goToFolder(window: Window, folder: string): boolean {
    const found = FOLDERS.includes(folder.length > 1 ? folder.replace(/\/$/, '') : folder);
    if (found) {
      window.dialog = { folder };
      this.changed();
    }
    return found;
  }

  inputAgo(): { mouseDownAgoMs: number | null; keyDownAgoMs: number | null } {
    const ago = (at: number) => (Number.isFinite(at) ? this.now() - at : null);
    return { mouseDownAgoMs: ago(this.#pressedAt.mouse), keyDownAgoMs: ago(this.#pressedAt.key) };
  }

  switchInputSource(id = ABC): string {
    const before = this.inputSource;
    this.inputSource = id;
    return before;
  }

  get takesAscii(): boolean {
    return this.inputSource === ABC;
  }
}
