import { resolve as resolvePath } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import { type EventOf, ProtocolError, type Session as ProtocolSession } from './chromium/connection.ts';
import { browser, connection } from './chromium/running.ts';
import { ipcMain } from './ipcMain.ts';
import { contextMenuParams } from './page/contextMenu.ts';
import { Debugger } from './page/debugger.ts';
import { download } from './page/downloads.ts';
import type { WebFrameMain } from './page/frames.ts';
import { FrameTree } from './page/frameTree.ts';
import { NavigationHistory } from './page/history.ts';
import { passesKey } from './page/input.ts';
import { sentKey } from './page/keys.ts';
import { PageCommands } from './page/pageCommands.ts';
import type { ConsoleLevel } from './page/pageEvents.ts';
import { type DocumentAnswer, PageLoad } from './page/pageLoad.ts';
import { PageScripts } from './page/pageScripts.ts';
import { frameOwners, pages } from './page/pages.ts';
import type { FromWatcher } from './page/pageWatcher.ts';
import type { PagePlace } from './page/place.ts';
import type { PreloadLine } from './page/preloadLine.ts';
import type { FromPage } from './page/preloadWorld.ts';
import { Drawing } from './page/sight.ts';
import { readPreload } from './page/source.ts';
import { platformEvent } from './session/emitter.ts';
import { requestPermission } from './session/permissions.ts';
import { toApplicationAddress } from './session/schemes.ts';
import type { Session } from './session/session.ts';
import { hasPerson } from './session/settings.ts';
import { userAgent } from './session/userAgent.ts';
import { type NativeImage, nativeImage } from './surfaces/nativeImage.ts';
import { nativeTheme } from './surfaces/nativeTheme.ts';
import { watchPersonKeys } from './surfaces/personKeys.ts';
import { settings } from './surfaces/settings.ts';
import type { LayerReport } from './views/windowPage.ts';

type WindowOpenHandler = (details: Electron.HandlerDetails) => { action: 'deny' };

/** The browser ties no page to a process, so each page has a number beyond all real ones. */
const FIRST_PAGE_PROCESS = 2 ** 30;
let lastId = 0;

export class WebContents extends PageCommands {
  readonly id = ++lastId;
  readonly session: Session;
  /** For the stand-in itself: settles when the page is there and hears everything. */
  readonly opened: Promise<ProtocolSession>;
  /** For the stand-in itself: what is loaded after the page was ended waits for that, and gets a new process. */
  ended = Promise.resolve();
  readonly #preferences: Electron.WebPreferences;
  /** For the stand-in itself. */
  readonly place: PagePlace;
  readonly #frames: FrameTree;
  readonly #load = new PageLoad(this);
  readonly #scripts = new PageScripts();
  readonly navigationHistory = new NavigationHistory(act => this.tell(act));
  /** For the stand-in itself: whether there is a picture of the page. */
  readonly drawing = new Drawing();
  readonly debugger = new Debugger({
    opened: () => this.opened,
    targetId: () => this.mainFrame.id,
    reload: ignoreCache => this.#loadAgain(ignoreCache),
    // A person's own browser reports its keys itself.
    typeInto: ({ type: kind, button }, type) => {
      // With the right button a page tells of the menu as well.
      if (kind === 'mousePressed') {
        this.#ownPresses = { left: button === 'right' ? 2 : 1, until: Date.now() + PRESS_TOLD_WITHIN_MS };
      }
      return this.place.typeInto(type, async lend => {
        const session = await this.opened;
        await session.send('Runtime.evaluate', KEEP_FOCUS);
        await lend();
        await session.send('Runtime.evaluate', FOCUS_AGAIN);
      });
    },
    drawing: this.drawing,
    passesKey: event => hasPerson() || passesKey(this, event),
    announceFiles: async paths => this.mainFrame.line?.announceFiles(paths),
  });
  #sentKeys = Promise.resolve();
  #peerCalls = 'default';
  #isFocused = false;
  #focusedFrame: WebFrameMain | null = null;
  /** The page itself has the focus, too, while it hands it to a frame. */
  readonly #withFocus = new Set<WebFrameMain>();
  /** Of the application itself, over the protocol. The page tells of them like of any other. */
  #ownPresses = { left: 0, until: 0 };
  /** As of the last input. */
  #zoomFactor = 1;
  #isCrashed = false;
  #isLeaving = false;
  #isDestroyed = false;
  #title = '';
  #windowOpenHandler: WindowOpenHandler | null = null;

  constructor(preferences: Electron.WebPreferences, session: Session, place: PagePlace) {
    super();
    this.#preferences = preferences;
    this.session = session;
    this.place = place;
    this.#frames = new FrameTree(this, readPreload(preferences), {
      hasPeerCalls: () => this.#peerCalls !== 'disable_non_proxied_udp',
      watched: (message, frameId, answer) => this.#watched(message, frameId, answer),
      heard: (frame, from, message) => this.#hear(frame, from, message),
      navigated: (frame, facts, session) => {
        if (frame !== this.mainFrame || this.#isLeaving) return;
        this.#isCrashed = false;
        this.#title = '';
        void this.navigationHistory.read(session);
        this.#load.committed(facts.unreachableUrl !== undefined);
      },
      removed: frame => {
        this.#frameFelt(frame, false);
        if (frame !== this.#focusedFrame) return;
        this.#focusedFrame = this.mainFrame;
        this.place.lostFrame();
      },
      navigatedInside: frame =>
        this.tell(async session => {
          // Listeners ask at once whether there is a way back.
          await this.navigationHistory.read(session);
          this.emit('did-navigate-in-page', platformEvent(), frame.url, frame === this.mainFrame);
        }),
    });
    pages.add(this);
    this.opened = this.#open();
    this.opened.catch(() => this.#end());
  }

  /** For the stand-in itself. */
  get hasPlugins(): boolean {
    return this.#preferences.plugins === true;
  }

  get mainFrame(): WebFrameMain {
    return this.#frames.main;
  }

  get focusedFrame(): WebFrameMain | null {
    return this.#focusedFrame;
  }

  async #open(): Promise<ProtocolSession> {
    const targetId = await this.place.open(
      report => this.#reported(report),
      () => this.#load.wantedAddress,
    );
    this.#frames.begin(targetId);
    const { sessionId } = await browser().send('Target.attachToTarget', { targetId, flatten: true });
    const session = connection().session(sessionId);
    session.onEnd(() => this.#end());
    session.on('Page.windowOpen', event => this.#windowOpened(event));
    session.on('Page.javascriptDialogOpening', ({ type }) => this.#dialogOpened(session, type));
    session.on('Runtime.consoleAPICalled', event => this.#console(event));
    // What is wrong with a part of a page is only written down.
    session.on('Log.entryAdded', ({ entry: { text, url = '' } }) => {
      const error = /net::(ERR_CERT_\w+)/.exec(text)?.[1];
      if (error) this.certificateRefused(url, error);
    });
    this.#load.attach(session);
    drawTheme(session);
    await Promise.all([
      this.#frames.attach(session),
      session.send('Log.enable'),
      watchPersonKeys(session, {
        before: input => !hasPerson() || this.#hearsKey(input),
        // The window's own page is what people mostly type into: there the browser alone handles every key.
        areHeld: hasPerson() && this.place.isView && this.listenerCount('before-input-event') > 0,
      }),
      userAgent().then(text =>
        session.send('Emulation.setUserAgentOverride', this.session.identity ?? { userAgent: text }),
      ),
      this.#preferences.javascript === false && session.send('Emulation.setScriptExecutionDisabled', { value: true }),
    ]);
    return session;
  }

  #hearsKey(input: Electron.Input): boolean {
    const event = platformEvent();
    this.emit('before-input-event', event, input);
    return !event.defaultPrevented;
  }

  #hear(frame: WebFrameMain, from: PreloadLine, message: FromPage) {
    if (message.type !== 'preload-error') return void ipcMain.receive(this, frame, from, message);
    const { name, stack } = message;
    const error = Object.assign(new Error(message.message), { name, stack });
    const { preload = '' } = this.#preferences;
    console.error(`Unable to load preload script: ${preload}`, error);
    this.emit('preload-error', platformEvent(), preload, error);
  }

  #watched(message: FromWatcher, frameId: string, answer: (id: number, granted: boolean) => void) {
    const frame = frameOwners.get(frameId)?.frame;
    if (!frame) return;
    if (message.type === 'context-menu') {
      this.emit('context-menu', platformEvent(), contextMenuParams(message.params, frame, this.getURL()));
    } else if (message.type === 'permission') {
      const { id, permission } = message;
      requestPermission(this, frame, permission).then(
        granted => answer(id, granted),
        () => {},
      );
    } else if (message.type === 'press') {
      const { left, until } = this.#ownPresses;
      if (left > 0 && Date.now() < until) return void this.#ownPresses.left--;
      this.bringForward();
      // Whoever the application gave the keys to in a window that came forward loses them to the page under the pointer.
      this.tell(() => this.place.pressed(message));
    } else if (message.type === 'input') {
      const { input, isApart, zoom } = message;
      this.#zoomFactor = zoom;
      // The wheel takes another way.
      if (/^mouse(?!Wheel)/.test(input.type)) this.emit('before-mouse-event', platformEvent(), input);
      if (!isApart) this.emit('input-event', platformEvent(), input);
    } else if (message.type === 'icons') {
      this.emit('page-favicon-updated', platformEvent(), message.addresses.map(toApplicationAddress));
    } else if (message.type === 'title') {
      this.#title = message.title;
      this.emit('page-title-updated', platformEvent(), message.title, true);
    } else if (message.type === 'resize') {
      this.emit('resize');
    } else {
      this.#frameFelt(frame, message.type === 'focus');
      if (!this.drawing.emulatesFocus) this.place.felt(this.#withFocus.size > 0);
    }
  }

  /** When the whole page loses the focus, the frame still has it there. */
  #frameFelt(frame: WebFrameMain, hasFocus: boolean) {
    if (hasFocus) this.#withFocus.add(frame);
    else this.#withFocus.delete(frame);
    const all = [...this.#withFocus];
    this.#focusedFrame = all.find(one => one !== this.mainFrame) ?? all[0] ?? this.#focusedFrame;
  }

  #reported(report: LayerReport) {
    if (report.type === 'full-screen') return void this.emit('enter-html-full-screen');
    if (report.type === 'keys') {
      this.#isFocused = report.hasKeys;
      return void this.emit(report.hasKeys ? 'focus' : 'blur');
    }
    const { url, name, disposition } = report;
    this.#windowOpenHandler?.({
      url: toApplicationAddress(url),
      frameName: name,
      features: '',
      disposition,
      referrer: { url: this.getURL(), policy: 'strict-origin-when-cross-origin' },
    });
  }

  #windowOpened({ url, windowName, windowFeatures }: EventOf<'Page.windowOpen'>) {
    // A page that is laid into a window reports its own.
    if (!this.place.asksBeforeUnload) return;
    // The page that was opened is closed at once, whatever the answer: the application denies them all.
    this.#windowOpenHandler?.({
      url,
      frameName: windowName,
      features: windowFeatures.join(),
      disposition: 'foreground-tab',
      referrer: { url: this.getURL(), policy: 'strict-origin-when-cross-origin' },
    });
  }

  #dialogOpened(session: ProtocolSession, type: EventOf<'Page.javascriptDialogOpening'>['type']) {
    const event = platformEvent();
    if (type === 'beforeunload') this.emit('will-prevent-unload', event);
    session.tell('Page.handleJavaScriptDialog', { accept: event.defaultPrevented });
  }

  #console({ type, args, stackTrace }: EventOf<'Runtime.consoleAPICalled'>) {
    const levels: Partial<Record<typeof type, ConsoleLevel>> = {
      error: 'error',
      assert: 'error',
      warning: 'warning',
      debug: 'debug',
    };
    const place = stackTrace?.callFrames[0];
    const line = {
      message: args.map(({ value, description }) => `${value ?? description ?? ''}`).join(' '),
      level: levels[type] ?? 'info',
      lineNumber: (place?.lineNumber ?? -1) + 1,
      sourceId: place?.url ?? '',
    };
    this.emit('console-message', platformEvent(line));
  }

  /** Holds from the next document on that a frame loads. */
  setWebRTCIPHandlingPolicy(policy: Parameters<Electron.WebContents['setWebRTCIPHandlingPolicy']>[0]) {
    this.#peerCalls = policy;
  }

  isLoadingMainFrame = (): boolean => this.#load.isLoading;

  loadURL(url: string, options: Electron.LoadURLOptions = {}): Promise<void> {
    const loaded = this.#load.to(url, options);
    // A listener of `did-fail-load` may be all that the caller wants.
    loaded.catch(() => {});
    return loaded;
  }

  loadFile(file: string, { query = {}, search, hash }: Electron.LoadFileOptions = {}): Promise<void> {
    const url = pathToFileURL(resolvePath(file));
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    if (search) url.search = search;
    if (hash) url.hash = hash;
    return this.loadURL(url.href);
  }

  reload() {
    this.#loadAgain(false);
  }

  reloadIgnoringCache() {
    this.#loadAgain(true);
  }

  #loadAgain(ignoreCache: boolean) {
    // What crashed has nothing left that could load it again.
    if (this.#isCrashed) void this.loadURL(this.getURL());
    else this.#load.again(session => this.place.reload(session, ignoreCache));
  }

  send(channel: string, ...args: unknown[]) {
    this.mainFrame.send(channel, ...args);
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.#scripts.run(await this.opened, code, userGesture);
  }

  async executeJavaScriptInIsolatedWorld(worldId: number, scripts: Electron.WebSource[], userGesture = false) {
    return this.#scripts.runApart(await this.opened, this.mainFrame.id, worldId, scripts, userGesture);
  }

  async insertCSS(css: string): Promise<string> {
    return this.#scripts.insertStyle(await this.opened, this.mainFrame.id, css);
  }

  async removeInsertedCSS(key: string): Promise<void> {
    await this.#scripts.removeStyle(await this.opened, key);
  }

  /** What the page looks like, also while it lies under others. */
  async capturePage(area?: Electron.Rectangle, _options?: Electron.Opts): Promise<NativeImage> {
    if (!this.drawing.isOn) throw new Error('Current display surface not available for capture');
    const session = await this.opened;
    const { data } = await session.send('Page.captureScreenshot', {
      format: 'png',
      ...(area && { clip: { ...area, scale: 1 } }),
    });
    return nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
  }

  downloadURL(url: string) {
    void download(this, url);
  }

  enableDeviceEmulation({ viewSize, deviceScaleFactor }: Electron.Parameters) {
    this.tell(session =>
      session.tell('Emulation.setDeviceMetricsOverride', { ...viewSize, deviceScaleFactor, mobile: false }),
    );
  }

  /** Keys only, for a page that has them. The application hears them like any others. */
  sendInputEvent(input: Electron.KeyboardInputEvent) {
    const event = sentKey(input);
    const send = async () => {
      const session = await this.opened;
      await this.place.typedInto(session);
      if (event.type === 'char' || hasPerson() || passesKey(this, event)) session.tell('Input.dispatchKeyEvent', event);
    };
    this.#sentKeys = this.#sentKeys.then(send).catch(() => {});
  }

  /** Pages here never slow down for being out of sight. */
  setBackgroundThrottling(_allowed: boolean) {}

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#windowOpenHandler = handler;
  }

  getURL = () => this.mainFrame.url;
  getTitle = () => this.#title || this.getURL().replace(/^https?:\/\//, '');
  isFocused = () => this.#isFocused;
  getZoomFactor = () => this.#zoomFactor;
  isLoading = () => this.#load.isLoading;
  isCrashed = () => this.#isCrashed;
  isDestroyed = () => this.#isDestroyed;
  getOSProcessId = () => (this.#isCrashed || this.#isDestroyed ? 0 : FIRST_PAGE_PROCESS + this.id);

  forcefullyCrashRenderer() {
    if (!this.#isCrashed) this.ended = new Promise(resolve => this.once('render-process-gone', () => resolve()));
    this.tell(session => session.tell('Page.crash'));
  }

  close({ waitForBeforeUnload = false } = {}) {
    this.tell(async session => {
      const isAsked = waitForBeforeUnload && !this.#isCrashed;
      if (isAsked && this.place.asksBeforeUnload) return session.tell('Page.close');
      if (isAsked && !(await this.#mayLeave(session))) return;
      this.#isLeaving = isAsked;
      if (isAsked) await leave(session);
      this.place.close();
    });
  }

  async #mayLeave(session: ProtocolSession): Promise<boolean> {
    const expression = `(${wantsToStay})()`;
    const asked = session.send('Runtime.evaluate', { expression, userGesture: true }).catch(() => null);
    const answer = await Promise.race([asked, pause(LEAVES_WITHIN_MS, null, { ref: false })]);
    if (answer?.result.value !== true) return true;
    const event = platformEvent();
    this.emit('will-prevent-unload', event);
    return event.defaultPrevented;
  }

  override focus() {
    if (this.drawing.sight() !== 'seen') return;
    this.bringForward();
    this.tell(session => this.place.focus(session));
  }

  /** For the stand-in itself: the window of a page that is pressed or gets the keys comes to the front. */
  bringForward = () => {};

  /** For the stand-in itself: `steps` makes the site larger or smaller for good, and 0 shows it as it was made. */
  zoom(steps: number) {
    this.tell(() => this.place.zoom(steps));
  }

  protected targetId = () => this.mainFrame.id;

  tell(act: (session: ProtocolSession) => unknown) {
    this.opened.then(act).catch(error => {
      if (!(error instanceof ProtocolError)) throw error;
    });
  }

  /** For the stand-in itself. */
  followTheme() {
    this.tell(drawTheme);
  }

  /** For the stand-in itself. */
  crashed(status: string, exitCode: number) {
    if (this.#isCrashed) return;
    this.#isCrashed = true;
    this.mainFrame.line = null;
    this.emit('render-process-gone', platformEvent(), { reason: status === 'oom' ? 'oom' : 'crashed', exitCode });
  }

  /** For the stand-in itself: a listener stops a navigation that the page began, and the page stays. */
  preventsNavigation = (frame: WebFrameMain, url: string, isRedirect: boolean) =>
    this.#load.prevents(frame, url, isRedirect);

  /** For the stand-in itself: what the request of the main document came to. */
  documentAnswered(answer: DocumentAnswer) {
    this.#load.answer = answer;
  }

  /** For the stand-in itself: what the application sends with its own load. */
  takeRequest = () => this.#load.takeRequest();

  /** For the stand-in itself: the browser has refused it by now, whatever is answered. */
  certificateRefused(url: string, error: string) {
    this.emit('certificate-error', platformEvent(), url, `net::${error}`, null, () => {}, true);
  }

  /** For the stand-in itself. Nobody is asked unless a listener wants to answer. */
  loginAsked(
    url: string,
    firstAuthAttempt: boolean,
    { origin, scheme, realm, source }: Protocol.Fetch.AuthChallenge,
    answer: (username?: string, password?: string) => void,
  ) {
    const event = platformEvent();
    const { hostname: host, port } = new URL(origin);
    const info = { isProxy: source === 'Proxy', scheme, host, port: Number(port), realm };
    this.emit('login', event, { url, pid: this.getOSProcessId(), firstAuthAttempt }, info, answer);
    if (!event.defaultPrevented) answer();
  }

  #end() {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    pages.remove(this);
    this.#frames.end();
    this.#load.end();
    this.emit('destroyed');
  }
}

/** A page that gets the keys forgets which of its frames had them: told before, it is told again. */
const FOCUS = `Symbol.for('VeskBrell stand-in focus')`;
const KEEP_FOCUS = {
  expression: `globalThis[${FOCUS}] = (function inner({ activeElement }) {
    try { return (activeElement?.contentDocument && inner(activeElement.contentDocument)) || activeElement; } catch { return activeElement; }
  })(document), 0`,
};
const FOCUS_AGAIN = {
  expression: `(element => {
    if (!element || element.ownerDocument === document) return;
    element.ownerDocument.defaultView?.focus();
    element.focus({ preventScroll: true });
  })(globalThis[${FOCUS}]), 0`,
};

const PRESS_TOLD_WITHIN_MS = 1000;
/** So long may a page take to answer, and to store what it keeps when it is left. */
const LEAVES_WITHIN_MS = 1000;

/** Runs in the page. Nobody else asks a page that is laid into a window. */
function wantsToStay(): boolean {
  const event = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
  event.initEvent('beforeunload', false, true);
  window.dispatchEvent(event);
  return event.defaultPrevented || String(event.returnValue || '') !== '';
}

/** The end of its window would come before the page could store anything. */
async function leave(session: ProtocolSession) {
  const left = session.once('Page.frameNavigated').catch(() => {});
  session.tell('Page.navigate', { url: 'about:blank' });
  await Promise.race([left, pause(LEAVES_WITHIN_MS, null, { ref: false })]);
}

function drawTheme(session: ProtocolSession) {
  const colors = nativeTheme.shouldUseDarkColors ? 'dark' : 'light';
  const motion = settings.reducedMotion ? 'reduce' : 'no-preference';
  const features = [
    { name: 'prefers-color-scheme', value: colors },
    { name: 'prefers-reduced-motion', value: motion },
  ];
  session.tell('Emulation.setEmulatedMedia', { features });
}
