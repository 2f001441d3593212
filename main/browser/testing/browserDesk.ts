/** A browser host over pages that only remember what was asked of them. */
import { EventEmitter } from 'node:events';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import type { InAppBrowserEvent } from '../../../window-contract/browser/inAppBrowserContracts.ts';
import type { ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import type { PageDownload, Partition } from '../../shared/platform/partition.ts';
import type { ViewHost } from '../../shared/views/viewHost.ts';
import type { BrowserView } from '../browserTab.ts';
import { openBrowserHost } from '../openBrowser.ts';
import type { UrlPolicyAnswer } from '../operatorPolicy.ts';

type Loads = { url: string; end(error?: { code: string }): void };

let lastPageId = 0;

export class FakePage extends EventEmitter {
  readonly id = ++lastPageId;
  readonly loads: Loads[] = [];
  readonly calls: string[] = [];
  #isDestroyed = false;
  openWindow: (details: { url: string; disposition: string }) => unknown = () => {};
  answers: Record<number, unknown> = {};
  navigationHistory = { canGoBack: () => true, canGoForward: () => false, goBack: () => this.calls.push('back') };

  loadURL(url: string): Promise<void> {
    return new Promise((resolve, reject) => {
      this.loads.push({ url, end: error => (error ? reject(Object.assign(new Error(error.code), error)) : resolve()) });
    });
  }
  setWindowOpenHandler(handler: FakePage['openWindow']) {
    this.openWindow = handler;
  }
  /** A function answers each script by its text. */
  executeJavaScriptInIsolatedWorld(world: number, [script]: readonly { code: string }[]) {
    const answer = this.answers[world];
    return Promise.resolve(typeof answer === 'function' ? answer(script?.code) : answer);
  }
  zoom = 1;
  getZoomFactor = () => this.zoom;
  getTitle = () => '';
  getURL = () => this.loads.at(-1)?.url ?? '';
  isLoading = () => false;
  reload = () => void this.calls.push('reload');
  forcefullyCrashRenderer = () => void this.calls.push('end');
  stop = () => void this.calls.push('stop');
  focus = () => void this.calls.push('focus');
  isFocused = () => this.calls.at(-1) === 'focus';
  downloadURL = (url: string) => void this.calls.push(`download ${url}`);
  setBackgroundThrottling() {}
  isDestroyed = () => this.#isDestroyed;
  close() {
    this.#isDestroyed = true;
    this.emit('destroyed');
  }
  /** The page came, as the engine tells of it. */
  commit(url: string, status = 200) {
    this.emit('did-navigate', {}, url, status, '');
  }
  /** Whether a navigation of the page was stopped. */
  refuses(event: 'will-navigate' | 'will-redirect' | 'will-frame-navigate', url: string, isMainFrame = true): boolean {
    let isStopped = false;
    this.emit(event, { url, isMainFrame, preventDefault: () => void (isStopped = true) });
    return isStopped;
  }
}

export function openTestBrowser(stored: Record<string, unknown> = {}) {
  const store = new Map(Object.entries(stored));
  const clock = new TestClock();
  const log = recordingLog();
  const events: InAppBrowserEvent[] = [];
  const inWindow: FakePage[] = [];
  const pages: FakePage[] = [];
  const wiped: string[] = [];
  const partitions = new Map<
    string,
    { admits(request: { url: string }): boolean; download(of: PageDownload): boolean }
  >();
  const pageOf = (view: unknown) => (view as { webContents: FakePage }).webContents;
  const leave = (view: unknown) => {
    if (inWindow.includes(pageOf(view))) inWindow.splice(inWindow.indexOf(pageOf(view)), 1);
  };
  const window: ViewHost = {
    addBrowserView: view => void (inWindow.includes(pageOf(view)) || inWindow.push(pageOf(view))),
    hideBrowserView: leave,
    coverBrowserView() {},
    removeBrowserView: leave,
    focusBrowserView: view => view.webContents.focus(),
    readBrowserView() {},
    isDestroyed: () => false,
    getContentBounds: () => ({ x: 0, y: 0, width: 1000, height: 800 }),
  };
  const desk = {
    account: 'mia' as string | null,
    choice: null as string | null,
    policy: null as UrlPolicyAnswer | null,
    /** Nothing that sites stored can be deleted. */
    isStuck: false,
    /** What a page looks like. */
    picture: null as ScreenshotBitmap | null,
  };
  const host = openBrowserHost<Partition & { name: string }>({
    clock,
    log,
    platform: 'linux',
    isPackaged: true,
    prefersChinese: () => false,
    accountKey: () => desk.account,
    store: {
      get: key => structuredClone(store.get(key)),
      set: (key, value) => void store.set(key, structuredClone(value)),
    },
    hostWindow: () => window,
    openPartition({ name, admits }) {
      const partition = { admits: admits as never, download: () => true };
      partitions.set(name, partition);
      return {
        name,
        decideDownloads: (decide: typeof partition.download) => void (partition.download = decide),
        passDownloadOnce: () => () => {},
        defaultUserAgent: () => '',
        wipe: async () => wiped.push(name) > 0 && !desk.isStuck,
      } as never;
    },
    identityOf: () => null,
    createView({ name }) {
      const page = new FakePage();
      pages.push(page);
      return { partition: name, webContents: page, setBounds() {}, setBackgroundColor() {} } as unknown as BrowserView;
    },
    emit: event => void events.push(event),
    fetchUrlPolicy: async () => desk.policy,
    decodePng: () => desk.picture,
    encodePng: () => new Uint8Array([1]),
    popupContextMenu: async () => desk.choice,
    focusWindowPage() {},
  });
  type Handlers = typeof host.handlers;
  /** As the window asks it. */
  const ask = <Name extends keyof Handlers>(
    name: Name,
    ...args: Parameters<Handlers[Name]> extends [unknown, ...infer Rest] ? Rest : never
  ) => (host.handlers[name] as (event: unknown, ...args: unknown[]) => ReturnType<Handlers[Name]>)(null, ...args);
  const openPage = (url: string) => {
    const opened = ask('inAppBrowser:openTab', { url });
    if (!opened.ok || opened.tabId === null) throw new Error(JSON.stringify(opened));
    const page = pages.at(-1)!;
    page.commit(url);
    return { tabId: opened.tabId, page };
  };
  return {
    host,
    ask,
    openPage,
    clock,
    log,
    events,
    pages,
    inWindow,
    store,
    wiped,
    partitions,
    desk,
    tabs: () => ask('inAppBrowser:snapshot').tabs,
    tab: (tabId: string) => ask('inAppBrowser:snapshot').tabs.find(tab => tab.tabId === tabId)!,
  };
}
