import type { Protocol } from 'devtools-protocol';
import { browser } from './chromium/running.ts';
import { colorOf } from './color.ts';
import { inOwnWindow, Layer } from './page/place.ts';
import { Emitter, type PlatformEvent, platformEvent } from './session/emitter.ts';
import { sessionOf } from './session/session.ts';
import { start } from './session/settings.ts';
import { record } from './surfaces/calls.ts';
import type { NativeImage } from './surfaces/nativeImage.ts';
import { screen } from './surfaces/screen.ts';
import { ContentView } from './views/view.ts';
import { WindowPage } from './views/windowPage.ts';
import { WebContents } from './webContents.ts';
import { windows } from './windows.ts';

type Rectangle = Electron.Rectangle;
export type BrowserWindowConstructorOptions = Omit<Electron.BrowserWindowConstructorOptions, 'parent'> & {
  parent?: BrowserWindow;
};

export interface WindowEvents {
  close: [event: PlatformEvent];
  closed: [];
  show: [];
  hide: [];
  'ready-to-show': [];
  focus: [event: PlatformEvent];
  blur: [event: PlatformEvent];
  minimize: [];
  maximize: [];
  unmaximize: [];
  restore: [];
  'enter-full-screen': [];
  'leave-full-screen': [];
  move: [];
  resize: [];
  /** Windows alone tells a window that the session ends: here a test does. */
  'query-session-end': [event: PlatformEvent];
}

/** No window holds so many. */
const ABOVE_VIEWS = 1000;
const DEFAULT_SIZE = { width: 800, height: 600 };
let lastId = 0;
let isReady = () => false;

export function connectReadiness(ready: () => boolean) {
  isReady = ready;
}

/** A window as the application knows it. The browser's own window follows as far as it can. */
export class BrowserWindow extends Emitter<WindowEvents> {
  readonly id = ++lastId;
  readonly webContents: WebContents;
  readonly contentView: ContentView;
  /** What fills the window, where views can lie over its page. */
  readonly #page: WindowPage | null;
  /** A child without a frame lies in the window of its parent, so that it can be seen through. */
  readonly #layer: Layer | null = null;
  #isClickThrough = false;
  #isProtected = false;
  #isOnTop = false;
  readonly #isOfDesktop: boolean;
  readonly #options: BrowserWindowConstructorOptions;
  readonly #parent: BrowserWindow | null;
  /** For the stand-in itself: the child windows. */
  readonly family = new Set<BrowserWindow>();
  #title: string;
  #bounds: Rectangle;
  /** The bounds to go back to from a maximised window. */
  #normalBounds: Rectangle;
  #isVisible = false;
  #isMinimized = false;
  #isMaximized = false;
  #isFullScreen = false;
  #isEnabled = true;
  #isDestroyed = false;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    if (!isReady()) throw new Error('Cannot create BrowserWindow before app is ready');
    this.#options = options;
    this.#parent = options.parent ?? null;
    this.#isOnTop = options.alwaysOnTop ?? false;
    this.#title = options.title ?? '';
    this.#bounds = this.#normalBounds = this.#limited(openingBounds(options));
    const preferences = options.webPreferences ?? {};
    const session = sessionOf(preferences);
    const below = options.frame === false && this.#parent ? this.#parent.#page : null;
    // Windows of other partitions hold no views, and start sooner without.
    this.#page = session.partition === '' && !below ? new WindowPage(this.#bounds) : null;
    const layer = below ? new Layer(below, session, false) : this.#page && new Layer(this.#page, session, true);
    if (below) this.#layer = layer;
    else layer?.put({ bounds: null, order: 0, isClickThrough: false });
    // What lies over the played desktop belongs there, and not on the person's own screen: it is drawn where nobody looks.
    // So is what the application looks at without showing it.
    const isHidden = options.show === false && options.paintWhenInitiallyHidden === true;
    const isOfDesktop =
      !start.headless && ((start.playsMac && this.#isOnTop) || isHidden) && options.focusable === false && !below;
    const behind = isOfDesktop ? windows.all().find(window => window.surface)?.surface : null;
    this.#isOfDesktop = Boolean(behind);
    const unseen = behind ? new Layer(behind, session, false) : null;
    unseen?.put({ bounds: { ...this.#bounds, x: 0, y: 0 }, order: -1, isClickThrough: true });
    this.webContents = new WebContents(preferences, session, unseen ?? layer ?? inOwnWindow(session, this.#bounds));
    this.webContents.drawing.sight = () => (this.isVisible() ? 'seen' : 'hidden');
    // With a screen the browser sees to it.
    if (start.headless) this.webContents.bringForward = () => this.focus();
    this.contentView = new ContentView(this.#page, this);
    this.webContents.on('destroyed', () => this.#end());
    this.webContents.on('will-prevent-unload', event =>
      queueMicrotask(() => event.defaultPrevented || windows.closePrevented()),
    );
    this.webContents.once('did-finish-load', () => this.emit('ready-to-show'));
    this.webContents.on('page-title-updated', (event, title) => {
      if (!event.defaultPrevented) this.setTitle(title);
    });
    this.#page?.tell('name', this.#title);
    if (!start.headless && !this.#isOfDesktop) this.#followPerson();
    this.#paint();
    this.#drawBounds();
    this.#parent?.family.add(this);
    windows.add(this);
    if (options.show !== false) this.show();
  }

  static getAllWindows = () => windows.all();
  static getFocusedWindow = () => windows.focused();
  static fromWebContents = (contents: WebContents) =>
    windows.all().find(window => window.webContents === contents) ?? null;
  static fromId = (id: number) => windows.all().find(window => window.id === id) ?? null;

  loadURL(url: string, options?: Electron.LoadURLOptions): Promise<void> {
    return this.webContents.loadURL(url, options);
  }

  loadFile(file: string, options?: Electron.LoadFileOptions): Promise<void> {
    return this.webContents.loadFile(file, options);
  }

  show() {
    this.showInactive();
    this.focus();
  }

  showInactive() {
    if (this.#isVisible || this.#isDestroyed) return;
    this.#isVisible = true;
    this.#setBrowserWindow({ windowState: 'normal' });
    this.emit('show');
  }

  hide() {
    if (!this.#isVisible) return;
    this.#isVisible = false;
    this.#setBrowserWindow({ windowState: 'minimized' });
    const hadFocus = windows.unfocus(this);
    this.emit('hide');
    if (hadFocus && start.headless) windows.focusNext();
  }

  focus() {
    if (!this.#isVisible || this.#isMinimized || this.#options.focusable === false) return;
    // In an active window whoever has the keys keeps them.
    if (!start.headless && windows.focused() !== this) this.webContents.focus();
    windows.focus(this);
  }

  /** For the stand-in itself: the person comes to this window, or leaves it. */
  activated(isActive: boolean) {
    const keys = (this.#layer ? this.surface : this.#page)?.keys;
    // The window's own page has them now, whoever had them before. With a screen the browser sees to that by itself.
    const isGiven = keys && isActive && start.headless;
    if (isGiven) keys.give(null);
    keys?.activate(isActive);
    if (isGiven) this.webContents.focus();
    this.emit(isActive ? 'focus' : 'blur', platformEvent());
  }

  blur() {
    windows.unfocus(this);
  }

  minimize() {
    if (this.#isMinimized) return;
    this.#isMinimized = true;
    this.#setBrowserWindow({ windowState: 'minimized' });
    windows.unfocus(this);
    this.emit('minimize');
  }

  restore() {
    if (!this.#isMinimized) return this.unmaximize();
    this.#isMinimized = false;
    this.#isVisible = true;
    this.#setBrowserWindow({ windowState: 'normal' });
    this.emit('restore');
    this.focus();
  }

  maximize() {
    this.show();
    if (this.#isMaximized) return;
    this.#isMaximized = true;
    this.#moveTo(screen.getDisplayMatching(this.#bounds).workArea);
    this.emit('maximize');
  }

  unmaximize() {
    if (!this.#isMaximized) return;
    this.#isMaximized = false;
    this.#moveTo(this.#normalBounds);
    this.emit('unmaximize');
  }

  setFullScreen(wanted: boolean) {
    if (wanted === this.#isFullScreen) return;
    this.#isFullScreen = wanted;
    this.#setBrowserWindow({ windowState: wanted ? 'fullscreen' : 'normal' });
    // The system draws the change first.
    setImmediate(() => this.emit(wanted ? 'enter-full-screen' : 'leave-full-screen'));
  }

  getBounds = (): Rectangle => ({ ...this.#bounds });
  getNormalBounds = (): Rectangle => ({ ...this.#normalBounds });
  /** Without a frame that anybody could see, the content fills the window. */
  getContentBounds = (): Rectangle => ({ ...this.#bounds });

  getSize = (): [number, number] => [this.#bounds.width, this.#bounds.height];
  getTitle = () => this.#title;
  isVisible = () => this.#isVisible && !this.#isMinimized;
  isMinimized = () => this.#isMinimized;
  isMaximized = () => this.#isMaximized;
  isFullScreen = () => this.#isFullScreen;
  isFocused = () => windows.focused() === this;
  isEnabled = () => this.#isEnabled;
  isModal = () => this.#options.modal === true;
  isDestroyed = () => this.#isDestroyed;
  getParentWindow = () => this.#parent;
  getChildWindows = () => [...this.family];

  setTitle(title: string) {
    this.#title = title;
    this.#page?.tell('name', title);
  }

  setEnabled(enabled: boolean) {
    this.#isEnabled = enabled;
  }

  setBounds(bounds: Partial<Rectangle>) {
    const wanted = this.#limited({ ...this.#bounds, ...bounds });
    this.#isMaximized = false;
    this.#normalBounds = wanted;
    this.#moveTo(wanted);
  }

  /** Clicks go to what lies below, but not on Linux: Wayland knows no such window, and X11 forgets it at the next move. */
  setIgnoreMouseEvents(ignore: boolean, options: Electron.IgnoreMouseEventsOptions = {}) {
    record('BrowserWindow.setIgnoreMouseEvents', this, ignore, options);
    if (process.platform === 'linux' && !start.playsMac) return;
    this.#isClickThrough = ignore;
    this.#drawBounds();
  }

  setAlwaysOnTop(flag: boolean, level?: string) {
    record('BrowserWindow.setAlwaysOnTop', this, flag, level);
    this.#isOnTop = flag;
  }

  isAlwaysOnTop(): boolean {
    return this.#isOnTop;
  }

  setVisibleOnAllWorkspaces(visible: boolean, options: Electron.VisibleOnAllWorkspacesOptions = {}) {
    record('BrowserWindow.setVisibleOnAllWorkspaces', this, visible, options);
  }

  /** Pictures of the screen leave the window out. */
  setContentProtection(enable: boolean) {
    record('BrowserWindow.setContentProtection', this, enable);
    this.#isProtected = enable;
  }

  /** For the stand-in itself: what a picture of the screen holds of this window, or what a person sees of it. */
  async seen({ byPerson = false } = {}): Promise<{ bounds: Rectangle; picture: NativeImage; isOnTop: boolean } | null> {
    if (!this.isVisible() || (this.#isProtected && !byPerson) || this.#layer) return null;
    const picture = this.#page ? await this.#page.picture() : await this.webContents.capturePage();
    return { bounds: this.getBounds(), picture, isOnTop: this.#isOnTop };
  }

  /** For the stand-in itself: whether a click in its bounds is for it. */
  get takesClicks(): boolean {
    return this.isVisible() && !this.#isClickThrough && !this.#layer;
  }

  /** For the stand-in itself: where menus are laid; null where nothing can lie over the page. */
  get surface(): WindowPage | null {
    return this.#page ?? this.#parent?.surface ?? null;
  }

  setContentSize(width: number, height: number) {
    this.setBounds({ width, height });
  }

  setBackgroundColor(color: string) {
    this.#options.backgroundColor = color;
    this.#paint();
  }

  close() {
    if (this.#isDestroyed) return;
    const event = platformEvent();
    this.emit('close', event);
    if (event.defaultPrevented) windows.closePrevented();
    else this.webContents.close({ waitForBeforeUnload: true });
  }

  /** Closes the window at once, without asking anybody. */
  destroy() {
    this.webContents.close();
    this.#end();
  }

  #end() {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#isVisible = false;
    this.#parent?.family.delete(this);
    for (const child of this.family) child.destroy();
    const hadFocus = windows.unfocus(this);
    this.emit('closed');
    windows.remove(this);
    if (hadFocus && start.headless) windows.focusNext();
  }

  #limited(wanted: Rectangle): Rectangle {
    const { minWidth = 0, minHeight = 0, maxWidth = Infinity, maxHeight = Infinity } = this.#options;
    const width = Math.round(Math.min(Math.max(wanted.width, minWidth, 1), maxWidth));
    const height = Math.round(Math.min(Math.max(wanted.height, minHeight, 1), maxHeight));
    return { x: Math.round(wanted.x), y: Math.round(wanted.y), width, height };
  }

  #moveTo(bounds: Rectangle) {
    const before = this.#bounds;
    this.#bounds = bounds;
    this.#drawBounds();
    if (before.x !== bounds.x || before.y !== bounds.y) this.emit('move');
    if (before.width !== bounds.width || before.height !== bounds.height) this.emit('resize');
  }

  #drawBounds(): void {
    const { x: left, y: top, width, height } = this.#bounds;
    if (this.#layer) {
      const origin = this.#parent!.getContentBounds();
      const bounds = { x: left - origin.x, y: top - origin.y, width, height };
      const order = this.isVisible() ? ABOVE_VIEWS + this.id : -1;
      this.#layer.put({ bounds, order, isClickThrough: this.#isClickThrough });
      return;
    }
    const size = { width, height, deviceScaleFactor: 0, mobile: false };
    if (!start.headless && !this.#isOfDesktop) this.#setBrowserWindow({ left, top, width, height });
    else if (this.#page) this.#page.resize(width, height);
    else this.webContents.tell(session => session.tell('Emulation.setDeviceMetricsOverride', size));
  }

  /** With a screen the person moves, sizes and chooses the browser's own window. */
  #followPerson() {
    const moved = (isActive: boolean) => (isActive ? windows.focus(this) : windows.unfocus(this));
    const drawn = this.#page ?? this.#layer;
    if (drawn) drawn.followPerson = moved;
    else for (const name of ['focus', 'blur'] as const) this.webContents.on(name, () => moved(name === 'focus'));
    const follow = () =>
      this.webContents.tell(async () => {
        const { bounds } = await browser().send('Browser.getWindowForTarget', { targetId: await this.#targetId() });
        const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds;
        if (windowState !== 'normal' || width * height === 0) return;
        const before = this.#bounds;
        this.#bounds = this.#normalBounds = { x: left, y: top, width, height };
        if (before.x !== left || before.y !== top) this.emit('move');
        if (before.width !== width || before.height !== height) this.emit('resize');
      });
    for (const moment of ['focus', 'blur', 'resize'] as const) this.webContents.on(moment, follow);
  }

  #paint() {
    const color = colorOf(this.#options.transparent ? '#00000000' : (this.#options.backgroundColor ?? '#FFFFFF'));
    this.webContents.tell(session => session.tell('Emulation.setDefaultBackgroundColorOverride', { color }));
  }

  #setBrowserWindow(bounds: Protocol.Browser.Bounds): void {
    if (this.#isOfDesktop) return;
    if (this.#layer) {
      this.#drawBounds();
      return;
    }
    this.webContents.tell(async () => {
      const { windowId } = await browser().send('Browser.getWindowForTarget', { targetId: await this.#targetId() });
      browser().tell('Browser.setWindowBounds', { windowId, bounds });
    });
  }

  async #targetId(): Promise<string> {
    return this.#page ? (await this.#page.opened).targetId : this.webContents.mainFrame.id;
  }
}

function openingBounds(options: BrowserWindowConstructorOptions): Rectangle {
  const { workArea } = screen.getPrimaryDisplay();
  const { width = DEFAULT_SIZE.width, height = DEFAULT_SIZE.height } = options;
  const x = options.x ?? workArea.x + (workArea.width - width) / 2;
  const y = options.y ?? workArea.y + (workArea.height - height) / 2;
  return { x, y, width, height };
}
