import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { app, BrowserWindow, nativeTheme, powerMonitor, protocol, safeStorage, session } from 'electron';
import { pause, systemClock } from '../../shared/clock.ts';
import { localSandboxFrameAncestors } from '../previews/local/localArtifactCsp.ts';
import { LocalArtifactMounts } from '../previews/local/localArtifactMounts.ts';
import { takeArchivesForFiles } from '../shared/files/plainArchives.ts';
import { LOG_DRAIN_MAX_MS, logger } from '../shared/platform/logger.ts';
import { keepCookies, partitionOf } from '../shared/platform/partition.ts';
import { withProxyPasswords } from '../shared/platform/processEnvironment.ts';
import {
  applicationMenu,
  followLanguageOf,
  keepsNoCredentials,
  mainWindow,
  microphone,
  nativeBoxes,
  prefersChinese,
  setMainWindow,
  trustedIpcMain,
} from '../shared/processWide.wiring.ts';
import { focusPage, focusWindow } from '../shared/window/focusWindow.ts';
import { registerRequests } from '../shared/window/requestRegistrar.ts';
import { windowThemePreference } from '../shared/window/windowAppearance.ts';
import { keysOf } from '../shared/window/windowKeys.ts';
import { builtInPages } from '../updates/pageFiles.ts';
import { openUpdates } from '../updates/updates.wiring.ts';
import { sweepStaleMediaTemp } from '../viewers/privateMediaCopy.ts';
import { createDeepLinks, DEEP_LINK_SCHEME, type DeepLinkReceiver, deepLinkAmong } from './deepLinks.ts';
import { createLaunchHandler, instanceUserDataFolder, relaunchArguments } from './instance.ts';
import { createMainPage } from './mainPage.ts';
import { setUpMainPartition } from './mainPartition.ts';
import { createMainWindow } from './mainWindow.ts';
import { createOrderedQuit } from './orderedQuit.ts';
import { registerPrivateSchemes } from './privateSchemes.ts';
import { installQuitSignalCapture } from './quitSignals.ts';
import { createQuitWatchdog } from './quitWatchdog.ts';
import { devRendererOrigin, RENDERER_INDEX_URL, rendererUrlTrust } from './rendererAddress.ts';
import { armSessionExit, SESSION_EXIT_FILE } from './sessionExit.ts';

/** What the shell needs of the hub that it makes. */
export interface Hub extends DeepLinkReceiver {
  readonly store: { get(key: string): unknown; set(key: string, value: unknown): void };
  init(
    window: BrowserWindow,
    options: { isTrustedRendererUrl(url: string): boolean; localSandboxes: LocalArtifactMounts },
  ): void;
  sendToRenderer(channel: string, data?: unknown): void;
  /** Resolves when the window's page has handed over what it holds. */
  letPageFinish(): Promise<void>;
  /** With the signal that ends the process, when it was one. */
  destroy(quit: { signal: string | null }): Promise<void>;
}

export interface ApplicationOptions {
  /**
   * Loads what makes the hub, which is most of the program: not for a start that only hands its arguments on, and while
   * the platform gets ready. The hub is made once, when the application is ready.
   */
  loadHub(): Promise<() => Hub>;
  /** The folder with `main`, `renderer` and `window-bridge`. */
  builtFolder: string;
}

const log = logger.of('shell');

/** Programs in terminals get some two seconds to end. */
const HUB_END_MAX_MS = 2500;
/** A page that answers takes some milliseconds. */
const PAGE_END_MAX_MS = 500;
const COOKIES_MAX_MS = 500;

/** Runs the application from its first moment to its ordered end. */
export function runApplication({ loadHub, builtFolder }: ApplicationOptions): void {
  takeArchivesForFiles(builtFolder);
  setDataFolder(instanceUserDataFolder(process.env, app.getPath('userData'), log));
  registerPrivateSchemes(protocol);
  // Without it every second picture of a page that nobody sees never comes.
  app.commandLine.appendSwitch('enable-features', 'CDPScreenshotNewSurface');

  const ownArguments = process.argv.slice(1);
  const links = createDeepLinks(log);
  let hub: Hub | null = null;
  let sessionExit: ReturnType<typeof armSessionExit> | null = null;
  let savePlace = () => {};
  let isPageUp = () => false;
  let quitSignal = (): string | null => null;
  let hasFailed = false;
  let isSystemEnding = false;

  const quit = createOrderedQuit({
    watchdog: createQuitWatchdog({
      destroyWindows() {
        for (const window of BrowserWindow.getAllWindows()) window.destroy();
      },
      exit() {
        sessionExit?.complete('watchdog');
        app.exit(1);
      },
    }),
    steps: [
      {
        name: 'window',
        run() {
          savePlace();
          // Windows waits for no application that has nothing to be seen.
          if (!isSystemEnding) mainWindow()?.hide();
          nativeBoxes.close();
        },
      },
      { name: 'page', run: () => (isPageUp() ? hub?.letPageFinish() : undefined), maxMs: PAGE_END_MAX_MS },
      { name: 'hub', run: () => hub?.destroy({ signal: quitSignal() }), maxMs: HUB_END_MAX_MS },
      { name: 'cookies', run: keepCookies, maxMs: COOKIES_MAX_MS },
      {
        name: 'session marker',
        run: () => sessionExit?.complete(hasFailed ? 'start_failed' : (quitSignal() ?? 'quit')),
      },
      { name: 'log', run: () => logger.drain(), maxMs: LOG_DRAIN_MAX_MS + 100 },
    ],
    exit: () => app.exit(),
    log,
  });

  const relaunch = (args: string[]) => withProxyPasswords(() => app.relaunch({ args }));
  const restart = () => {
    relaunch(relaunchArguments(ownArguments, null));
    app.quit();
  };
  const launched = createLaunchHandler({
    isQuitting: quit.isQuitting,
    relaunch,
    focusWindow: () => focusWindow(mainWindow()),
    handleDeepLink: links.handleDeepLink,
    ownArguments,
  });
  app.on('second-instance', (_event, args) => launched(deepLinkAmong(args)));
  app.on('open-url', (event, url) => {
    event.preventDefault();
    launched(url);
  });
  app.on('activate', () => focusWindow(mainWindow()));
  app.on('before-quit', event => {
    event.preventDefault();
    void quit.begin();
  });
  // Left to itself the platform sends the first certificate of the computer, and any site learns who the person is.
  app.on('select-client-certificate', (event, _page, _url, _certificates, answer) => {
    event.preventDefault();
    answer();
  });
  // The end of the main window quits; that of another one, such as a box's, does not.
  app.on('window-all-closed', () => {});

  if (!app.requestSingleInstanceLock()) {
    // The running instance has got our arguments.
    app.exit();
    return;
  }
  logger.open(join(app.getPath('userData'), 'logs'));
  process.on('uncaughtException', error => log.error('An error was not caught.', error));
  process.on('unhandledRejection', error => log.error('A rejection was not handled.', error));
  links.handleDeepLink(deepLinkAmong(ownArguments));

  function start(createHub: () => Hub) {
    sessionExit = armSessionExit({ path: join(app.getPath('userData'), SESSION_EXIT_FILE), log });
    const signals = installQuitSignalCapture({ app, log });
    quitSignal = signals.signal;
    registerDeepLinkScheme();
    warmUpSecureStorage();
    void sweepMediaCopies();
    hub = createHub();
    openWindow(hub);
  }

  function openWindow(to: Hub) {
    followLanguageOf(to.store);
    const theme = windowThemePreference(to.store);
    if (theme) nativeTheme.themeSource = theme;

    const devOrigin = devRendererOrigin(process.env, app.isPackaged);
    const isTrustedRendererUrl = rendererUrlTrust(devOrigin);
    const localSandboxes = new LocalArtifactMounts({
      kinds: ['sandbox'],
      frameAncestors: localSandboxFrameAncestors(devOrigin),
    });
    let isReplaced = false;
    const updates = openUpdates({
      builtFolder,
      builtIn: builtInPages(join(builtFolder, 'renderer')),
      page: () => page,
      // Whatever page comes takes the keys, and the rest of a sentence would land in it.
      isBusy: () => nativeBoxes.isOpen() || quit.isQuitting() || keysOf(window).isInView(),
      sendToRenderer: to.sendToRenderer,
      async prepareRestart() {
        isReplaced = true;
        if (page.isUp()) await Promise.race([to.letPageFinish(), pause(systemClock, PAGE_END_MAX_MS)]);
      },
      restart,
    });
    setUpMainPartition(partitionOf(session.defaultSession), {
      localSandboxes: localSandboxes.handle,
      pages: updates.pages.pages,
      isPackaged: app.isPackaged,
      devOrigin,
      mainPage: () => mainWindow()?.webContents ?? null,
      isTrustedRendererUrl,
      mediaGate: () => microphone.gate,
      log,
    });
    const send = (channel: string, data?: unknown, bringForward = focusPage) => {
      bringForward(mainWindow());
      to.sendToRenderer(channel, data);
    };
    applicationMenu.install(prefersChinese, {
      // Who only makes room goes on writing where they are.
      command: command => send('app:menuCommand', { command }, command.startsWith('toggle') ? focusWindow : focusPage),
      openSupport: () => send('app:openSupport'),
    });

    const created = createMainWindow({
      store: to.store,
      bridgeScript: join(builtFolder, 'window-bridge', 'windowBridge.js'),
      isTrustedRendererUrl,
      hidesOnClose: () =>
        !quit.isQuitting() && !isReplaced && !page.hasFailed() && to.store.get('minimizeToTray') === true,
    });
    const { window } = created;
    keysOf(window).whenLeft(isBack =>
      to.sendToRenderer('app:menuCommand', { command: isBack ? 'leaveViewBack' : 'leaveView' }),
    );
    keysOf(window).whenReading(() => to.sendToRenderer('app:menuCommand', { command: 'writeOn' }), prefersChinese);
    savePlace = created.savePlace;
    // A system that shuts down asks nobody to quit, and waits only for who asks for a moment.
    const endWithSystem = (event?: Pick<Electron.Event, 'preventDefault'>) => {
      event?.preventDefault();
      isSystemEnding = true;
      app.quit();
    };
    window.on('query-session-end', endWithSystem);
    powerMonitor.on('shutdown', endWithSystem);
    const page = createMainPage({
      window,
      url: devOrigin ? `${devOrigin}/` : RENDERER_INDEX_URL,
      isTrustedRendererUrl,
      onUp: () => links.deliverTo(to),
      restart,
      quit: () => app.quit(),
      trial: updates.pages.manager,
    });
    isPageUp = page.isUp;
    setMainWindow({ window, sandbox: page.sandbox });
    to.init(window, { isTrustedRendererUrl, localSandboxes });
    registerRequests(trustedIpcMain, updates.handlers);
    window.once('closed', updates.stop);
    // Pages from a development server are not ours to replace.
    if (devOrigin) page.load();
    else
      void updates.pages.manager.init().then(() => {
        page.load();
        updates.start();
      });
    if (!app.isPackaged && process.env['VESKBRELL_OPEN_DEVTOOLS'] === '1') {
      window.webContents.openDevTools({ mode: 'detach' });
    }
  }

  Promise.all([loadHub(), app.whenReady()])
    .then(([createHub]) => start(createHub))
    .catch(async error => {
      log.error('The application could not start.', error);
      hasFailed = true;
      await sayThatStartFailed().catch(() => {});
      app.quit();
    });
}

function setDataFolder(folder: string) {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch (error) {
    // The application runs without storing anything rather than not at all.
    log.error('The folder for the application data cannot be made.', error);
  }
  app.setPath('userData', folder);
}

function registerDeepLinkScheme() {
  // An unpackaged application is started by the platform's program, which has to be told its folder.
  if (app.isPackaged) app.setAsDefaultProtocolClient(DEEP_LINK_SCHEME);
  else app.setAsDefaultProtocolClient(DEEP_LINK_SCHEME, process.execPath, [resolve(app.getAppPath())]);
}

/** What a crash has left of sound and films. */
async function sweepMediaCopies() {
  const count = await sweepStaleMediaTemp();
  if (count > 0) log.info(`Removed ${count} stale temporary media ${count === 1 ? 'directory' : 'directories'}.`);
}

/** The system may ask the person for access: now, and not while a page loads. */
function warmUpSecureStorage() {
  if (keepsNoCredentials()) return;
  try {
    safeStorage.isEncryptionAvailable();
  } catch (error) {
    log.warn('The secure storage could not be opened.', error);
  }
}

async function sayThatStartFailed() {
  const zh = prefersChinese();
  await nativeBoxes.showMessageBox(null, {
    type: 'error',
    message: zh ? 'VeskBrell 无法启动' : 'VeskBrell could not start',
    detail: zh ? '请重新打开。详细信息在日志中。' : 'Please open it again. The log has the details.',
    buttons: zh ? ['退出'] : ['Quit'],
    noLink: true,
  });
}
