import { resolve as resolvePath } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type EventOf, ProtocolError, type Session as ProtocolSession } from './chromium/connection.ts';
import { browser, connection } from './chromium/running.ts';
import { ipcMain } from './ipcMain.ts';
import { contextMenuParams } from './page/contextMenu.ts';
import type { WebFrameMain } from './page/frames.ts';
import { FrameTree } from './page/frameTree.ts';
import { PageCommands } from './page/pageCommands.ts';
import type { ConsoleLevel } from './page/pageEvents.ts';
import { type DocumentAnswer, PageLoad } from './page/pageLoad.ts';
import { frameOwners, pages } from './page/pages.ts';
import type { FromWatcher } from './page/pageWatcher.ts';
import type { PreloadLine } from './page/preloadLine.ts';
import type { FromPage } from './page/preloadWorld.ts';
import { readPreload } from './page/source.ts';
import { platformEvent } from './session/emitter.ts';
import { requestPermission } from './session/permissions.ts';
import { type Session, session as sessions } from './session/session.ts';
import { hasPerson } from './session/settings.ts';
import { takeFirstWindow } from './startBrowser.ts';
import { nativeTheme } from './surfaces/nativeTheme.ts';
import { watchPersonKeys } from './surfaces/personKeys.ts';
import { settings } from './surfaces/settings.ts';

type WindowOpenHandler = (details: Electron.HandlerDetails) => { action: 'deny' };

/** The browser ties no page to a process, so each page has a number beyond all real ones. */
const FIRST_PAGE_PROCESS = 2 ** 30;
let lastId = 0;

export class WebContents extends PageCommands {
  readonly id = ++lastId;
  readonly session: Session;
  /** For the stand-in itself: settles when the page is there and hears everything. */
  readonly opened: Promise<ProtocolSession>;
  readonly #preferences: Electron.WebPreferences;
  readonly #frames: FrameTree;
  readonly #load = new PageLoad(this);
  #isCrashed = false;
  #isDestroyed = false;
  #title = '';
  #windowOpenHandler: WindowOpenHandler | null = null;

  constructor(preferences: Electron.WebPreferences, size: { width: number; height: number }) {
    super();
    const { session, partition = '' } = preferences;
    this.#preferences = preferences;
    this.session = (session as unknown as Session | undefined) ?? sessions.fromPartition(partition);
    this.#frames = new FrameTree(this, readPreload(preferences), {
      watched: (message, frameId, answer) => this.#watched(message, frameId, answer),
      heard: (frame, from, message) => this.#hear(frame, from, message),
      navigated: (frame, facts) => {
        if (frame !== this.mainFrame) return;
        this.#isCrashed = false;
        this.#load.committed(facts.unreachableUrl !== undefined);
      },
      navigatedInside: frame => this.emit('did-navigate-in-page', platformEvent(), frame.url, frame === this.mainFrame),
    });
    pages.add(this);
    this.opened = this.#open(size);
    this.opened.catch(() => this.#end());
  }

  get mainFrame(): WebFrameMain {
    return this.#frames.main;
  }

  async #open({ width, height }: { width: number; height: number }): Promise<ProtocolSession> {
    const browserContextId = await this.session.contextId;
    const first = browserContextId ? null : takeFirstWindow();
    const { targetId } = first
      ? { targetId: await first }
      : await browser().send('Target.createTarget', {
          url: 'about:blank',
          newWindow: true,
          width,
          height,
          ...(browserContextId && { browserContextId }),
        });
    this.#frames.begin(targetId);
    const { sessionId } = await browser().send('Target.attachToTarget', { targetId, flatten: true });
    const session = connection().session(sessionId);
    session.onEnd(() => this.#end());
    session.on('Page.windowOpen', event => this.#windowOpened(event));
    session.on('Page.javascriptDialogOpening', ({ type }) => this.#dialogOpened(session, type));
    session.on('Runtime.consoleAPICalled', event => this.#console(event));
    this.#load.attach(session);
    drawTheme(session);
    await Promise.all([
      this.#frames.attach(session),
      watchPersonKeys(session, input => hasPerson() && this.emit('before-input-event', platformEvent(), input)),
      userAgent().then(text => session.send('Emulation.setUserAgentOverride', { userAgent: text })),
      this.#preferences.javascript === false && session.send('Emulation.setScriptExecutionDisabled', { value: true }),
    ]);
    return session;
  }

  #hear(frame: WebFrameMain, from: PreloadLine, message: FromPage) {
    if (message.type !== 'preload-error') return void ipcMain.receive(this, frame, from, message);
    const { name, stack } = message;
    const error = Object.assign(new Error(message.message), { name, stack });
    const { preload = '' } = this.#preferences;
    console.error(`Unable to load preload script: ${preload}`, error);
    this.emit('preload-error', platformEvent(), preload, error);
  }

  #watched(message: FromWatcher, frameId: string, answer: (id: number) => void) {
    const frame = frameOwners.get(frameId)?.frame;
    if (!frame) return;
    if (message.type === 'context-menu') {
      this.emit('context-menu', platformEvent(), contextMenuParams(message.params, frame, this.getURL()));
    } else if (message.type === 'permission') {
      const { id, permission } = message;
      requestPermission(this, frame, permission).then(
        () => answer(id),
        () => {},
      );
    } else if (message.type === 'title') {
      this.#title = message.title;
      this.emit('page-title-updated', platformEvent(), message.title, true);
    } else this.emit(message.type);
  }

  #windowOpened({ url, windowName, windowFeatures }: EventOf<'Page.windowOpen'>) {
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

  loadURL(url: string): Promise<void> {
    const loaded = this.#load.to(url);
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
    this.#load.again(false);
  }

  reloadIgnoringCache() {
    this.#load.again(true);
  }

  send(channel: string, ...args: unknown[]) {
    this.mainFrame.send(channel, ...args);
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const session = await this.opened;
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: code,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#windowOpenHandler = handler;
  }

  getURL = () => this.mainFrame.url;
  getTitle = () => this.#title;
  isLoading = () => this.#load.isLoading;
  isCrashed = () => this.#isCrashed;
  isDestroyed = () => this.#isDestroyed;
  getOSProcessId = () => (this.#isCrashed || this.#isDestroyed ? 0 : FIRST_PAGE_PROCESS + this.id);

  forcefullyCrashRenderer() {
    this.tell(session => session.tell('Page.crash'));
  }

  close({ waitForBeforeUnload = false } = {}) {
    this.tell(session => {
      if (waitForBeforeUnload && !this.#isCrashed) session.tell('Page.close');
      else browser().tell('Target.closeTarget', { targetId: this.mainFrame.id });
    });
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

  #end() {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    pages.remove(this);
    this.#frames.end();
    this.#load.end();
    this.emit('destroyed');
  }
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

let ownUserAgent: Promise<string> | undefined;

/** Nothing in it tells that no window is drawn. */
const userAgent = () =>
  (ownUserAgent ??= browser()
    .send('Browser.getVersion')
    .then(version => version.userAgent.replace('Headless', '')));
