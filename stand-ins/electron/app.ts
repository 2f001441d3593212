import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BrowserWindow, connectReadiness as connectWindows } from './browserWindow.ts';
import { runningChromium } from './chromium/running.ts';
import { earlyLock } from './earlyStart.ts';
import type { PasswordAsked } from './page/pageEvents.ts';
import { pages } from './page/pages.ts';
import { features } from './page/sight.ts';
import { processMetrics } from './processMetrics.ts';
import { Emitter, type PlatformEvent, platformEvent } from './session/emitter.ts';
import { connectReadiness as connectProtocol } from './session/protocol.ts';
import { applicationDataFolder, start } from './session/settings.ts';
import { type SecondStart, takeSingleInstanceLock } from './singleInstance.ts';
import { startBrowser } from './startBrowser.ts';
import { record } from './surfaces/calls.ts';
import { connectSurfaces } from './surfaces/host.ts';
import { settings } from './surfaces/settings.ts';
import { loginItem } from './surfaces/system.ts';
import type { WebContents } from './webContents.ts';
import { windows } from './windows.ts';

type PathName = Parameters<Electron.App['getPath']>[0];

export interface AppEvents {
  'will-finish-launching': [];
  ready: [event: PlatformEvent, launchInfo: Record<string, unknown>];
  'window-all-closed': [];
  'before-quit': [event: PlatformEvent];
  'will-quit': [event: PlatformEvent];
  quit: [event: PlatformEvent, exitCode: number];
  activate: [event: PlatformEvent, hasVisibleWindows: boolean];
  'open-url': [event: PlatformEvent, url: string];
  'select-client-certificate': [
    event: PlatformEvent,
    contents: WebContents | null,
    url: string,
    certificates: Electron.Certificate[],
    answer: (certificate?: Electron.Certificate) => void,
  ];
  login: [event: PlatformEvent, contents: WebContents, ...PasswordAsked];
  'web-contents-created': [event: PlatformEvent, contents: WebContents];
  'second-instance': [event: PlatformEvent, argv: string[], workingDirectory: string, additionalData: unknown];
}

class App extends Emitter<AppEvents> {
  readonly isPackaged = false;
  readonly commandLine = {
    hasSwitch,
    /** Of the browser's own: what matters here is what is drawn with them. */
    appendSwitch: (name: string, value = '') => {
      if (name === 'enable-features' && !this.#isReady) for (const feature of value.split(',')) features.add(feature);
    },
  };
  readonly dock =
    start.playsMac || process.platform === 'darwin'
      ? { setBadge: (text: string) => void record('app.dock.setBadge', text) }
      : undefined;
  readonly #paths = new Map<PathName, string>();
  readonly #ready = Promise.withResolvers<void>();
  #isReady = false;
  #isQuitting = false;
  #isExiting = false;
  #giveBackLock: (() => void) | null = null;

  constructor() {
    super();
    connectWindows(() => this.#isReady);
    connectProtocol(() => this.#isReady);
    pages.created = contents => {
      // Before anybody who listens to the page.
      contents.on('login', (event, ...more) => void this.emit('login', event, contents, ...more));
      this.emit('web-contents-created', platformEvent(), contents);
    };
    connectSurfaces({
      isReady: () => this.#isReady,
      userDataFolder: () => this.getPath('userData'),
      quit: () => this.quit(),
      focusedWindow: () => windows.focused(),
      focusedPage: () => pages.all().find(page => page.isFocused()) ?? null,
      surfaceOf: window => (window as BrowserWindow).surface,
    });
    windows.observe({ allClosed: () => this.#allClosed(), closePrevented: () => (this.#isQuitting = false) });
  }

  /** For the stand-in itself: the application's code has run. */
  begin() {
    if (this.#isExiting) return;
    this.emit('will-finish-launching');
    this.#openBrowser();
    this.#isReady = true;
    this.emit('ready', platformEvent(), {});
    this.#ready.resolve();
  }

  #openBrowser() {
    // Without the browser nothing of the application can be seen any more.
    startBrowser(this.getPath('userData'), () => this.quit());
  }

  whenReady = () => this.#ready.promise;
  isReady = () => this.#isReady;

  getName = () => facts().productName ?? facts().name ?? 'Electron';
  getVersion = () => facts().version ?? '0.0.0';
  getAppPath = () => start.appPath;
  getLocale = () => settings.locale;
  getSystemLocale = () => settings.systemLocale;
  getPreferredSystemLanguages = () => [...settings.preferredLanguages];
  getAppMetrics = () => processMetrics();

  getPath(name: PathName): string {
    const known = this.#paths.get(name);
    if (known) return known;
    const home = homedir();
    switch (name) {
      case 'home':
        return home;
      case 'temp':
        return tmpdir();
      case 'exe':
        return process.execPath;
      case 'appData':
        return applicationDataFolder();
      case 'userData':
      case 'sessionData':
        return join(this.getPath('appData'), this.getName());
      case 'logs':
        return join(this.getPath('userData'), 'logs');
      case 'desktop':
      case 'documents':
      case 'downloads':
      case 'music':
      case 'pictures':
      case 'videos':
        return join(home, name.charAt(0).toUpperCase() + name.slice(1));
      default:
        throw new Error(`Failed to get '${name}' path`);
    }
  }

  setPath(name: PathName, path: string) {
    this.#paths.set(name, path);
  }

  requestSingleInstanceLock(additionalData: unknown = null): boolean {
    if (this.#giveBackLock) return true;
    const ours = { argv: process.argv, workingDirectory: process.cwd(), additionalData };
    const folder = this.getPath('userData');
    const hear = (theirs: SecondStart) => this.#startedAgain(theirs);
    this.#giveBackLock = earlyLock(folder, hear) ?? takeSingleInstanceLock(folder, ours, hear);
    // The browser takes longest to start, and from now on its folder is settled.
    if (this.#giveBackLock) this.#openBrowser();
    return this.#giveBackLock !== null;
  }

  hasSingleInstanceLock = () => this.#giveBackLock !== null;

  releaseSingleInstanceLock() {
    this.#giveBackLock?.();
    this.#giveBackLock = null;
  }

  #startedAgain({ argv, workingDirectory, additionalData }: SecondStart) {
    void this.whenReady().then(() =>
      this.emit('second-instance', platformEvent(), argv, workingDirectory, additionalData),
    );
  }

  setAsDefaultProtocolClient(scheme: string, path?: string, args?: string[]): boolean {
    record('app.setAsDefaultProtocolClient', scheme, path, args);
    return true;
  }

  getLoginItemSettings = loginItem.getLoginItemSettings;
  setLoginItemSettings = loginItem.setLoginItemSettings;

  relaunch(options?: Electron.RelaunchOptions) {
    record('app.relaunch', options);
  }

  quit() {
    if (this.#isQuitting || this.#isExiting) return;
    const event = platformEvent();
    this.emit('before-quit', event);
    if (event.defaultPrevented) return;
    this.#isQuitting = true;
    const open = windows.all();
    if (open.length === 0) return this.#allClosed();
    for (const window of open) window.close();
  }

  #allClosed() {
    if (this.#isExiting) return;
    if (!this.#isQuitting) {
      if (!this.emit('window-all-closed')) this.quit();
      return;
    }
    const event = platformEvent();
    this.emit('will-quit', event);
    if (event.defaultPrevented) this.#isQuitting = false;
    else this.exit(0);
  }

  /** Ends the process without asking anybody; the browser first writes its profile. */
  exit(exitCode = 0) {
    if (this.#isExiting) return;
    this.#isExiting = true;
    this.emit('quit', platformEvent(), exitCode);
    const ended = runningChromium()?.close() ?? Promise.resolve();
    void ended.finally(() => process.exit(exitCode));
  }
}

interface PackageFacts {
  name?: string;
  productName?: string;
  version?: string;
}
let known: PackageFacts | null = null;

function facts(): PackageFacts {
  try {
    known ??= JSON.parse(readFileSync(join(start.appPath, 'package.json'), 'utf8')) as PackageFacts;
  } catch {
    known = {};
  }
  return known;
}

/** Of the application's own switches. Those of the browser are the stand-in's business. */
function hasSwitch(name: string): boolean {
  return process.argv.some(argument => argument === `--${name}` || argument.startsWith(`--${name}=`));
}

export const app = new App();
