import { app, BrowserWindow, clipboard, Menu, nativeTheme, screen, shell } from 'electron';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../core-contracts/runner/runs/eventChannels.ts';
import { APP_VERSION_ARGUMENT_PREFIX } from '../../window-contract/events.ts';
import { pageContextMenu } from '../shared/native/pageContextMenu.ts';
import { createFloodGuard } from '../shared/platform/floodGuard.ts';
import { logger } from '../shared/platform/logger.ts';
import { enforceSandboxedWebPreferences } from '../shared/platform/sandboxPolicy.ts';
import { appPasteGesture, mainWindowKeys, prefersChinese } from '../shared/processWide.wiring.ts';
import { readWindowBackgroundColor } from '../shared/window/windowAppearance.ts';
import { hideWindow } from './hideWindow.ts';
import { navigationVerdict } from './navigationGuard.ts';
import { keepWindowBounds, MAIN_WINDOW_BOUNDS_KEY, MAIN_WINDOW_MIN_SIZE, openingBounds } from './windowBounds.ts';

const log = logger.of('window');

/** The system's buttons lie over the page's first row, in its middle. The page is told how much room they take. */
const NO_TITLE_BAR = {
  titleBarStyle: 'hidden',
  titleBarOverlay: { height: 48 },
  trafficLightPosition: { x: 16, y: 17 },
} as const;

export interface MainWindowOptions {
  store: { get(key: string): unknown; set(key: string, value: unknown): void };
  /** The script that runs before the page's own. */
  bridgeScript: string;
  isTrustedRendererUrl(url: string): boolean;
  /** Whether closing the window leaves the application running. */
  hidesOnClose(): boolean;
}

export interface CreatedMainWindow {
  window: BrowserWindow;
  /** For a quit that does not close the window first. */
  savePlace(): void;
}

/** The one main window, still empty. It is never made again: whoever closes it quits. */
export function createMainWindow(options: MainWindowOptions): CreatedMainWindow {
  const { store, bridgeScript, isTrustedRendererUrl, hidesOnClose } = options;
  const main = screen.getPrimaryDisplay();
  const others = screen.getAllDisplays().filter(({ id }) => id !== main.id);
  const workAreas = [main, ...others].map(({ workArea }) => workArea);
  const { maximized, ...bounds } = openingBounds(store.get(MAIN_WINDOW_BOUNDS_KEY), workAreas);
  const window = new BrowserWindow({
    ...bounds,
    minWidth: MAIN_WINDOW_MIN_SIZE.width,
    minHeight: MAIN_WINDOW_MIN_SIZE.height,
    title: 'VeskBrell',
    ...(process.platform === 'darwin' ? NO_TITLE_BAR : {}),
    backgroundColor: readWindowBackgroundColor(store, nativeTheme.shouldUseDarkColors),
    webPreferences: enforceSandboxedWebPreferences(
      {
        preload: bridgeScript,
        additionalArguments: [APP_VERSION_ARGUMENT_PREFIX + app.getVersion()],
        devTools: !app.isPackaged,
      },
      'main window',
    ),
  });
  if (maximized) window.maximize();

  const place = keepWindowBounds({ window, store });
  window.on('move', place.changed);
  window.on('resize', place.changed);
  window.on('close', event => {
    place.closing();
    if (!hidesOnClose()) return;
    event.preventDefault();
    hideWindow(window);
  });
  window.on('closed', () => app.quit());

  keepInside(window.webContents, isTrustedRendererUrl);
  // Parts of answers run in frames here. No policy of theirs would keep them from calling other computers.
  window.webContents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
  window.webContents.on('before-input-event', mainWindowKeys.handle);
  offerContextMenu(window);
  return { window, savePlace: place.closing };
}

/** No person opens more; a page that has gone wild would. */
const mayOpen = createFloodGuard({
  perMinute: 20,
  note: refused => log.warn(`${refused} link(s) of the page were not opened: too many at once.`),
});

function openInBrowser(url: string) {
  if (!mayOpen()) return;
  shell.openExternal(url).catch(error => log.warn('A link could not be opened in the browser.', error));
}

/** The window shows the application's own pages only. */
function keepInside(contents: BrowserWindow['webContents'], isTrustedRendererUrl: (url: string) => boolean) {
  function lead(url: string, isKeyHeld = false) {
    const verdict = navigationVerdict(url, isTrustedRendererUrl);
    if (verdict === 'open outside' || (verdict === 'as preferred' && isKeyHeld)) openInBrowser(url);
    else if (verdict === 'as preferred' && mayOpen()) contents.send(LOCAL_RUNNER_EVENT_CHANNELS.openLink, { url });
    return verdict;
  }
  const guard = (event: { url: string; preventDefault(): void }) => {
    if (lead(event.url) !== 'stay inside') event.preventDefault();
  };
  contents.on('will-navigate', guard);
  contents.on('will-redirect', guard);
  contents.on('will-attach-webview', event => event.preventDefault());
  contents.setWindowOpenHandler(({ url, disposition }) => {
    // What a browser would open in the background, the person wants in theirs.
    lead(url, disposition === 'background-tab');
    return { action: 'deny' };
  });
}

function offerContextMenu(window: BrowserWindow) {
  const { webContents: page } = window;
  page.on('context-menu', (_event, at) => {
    const template = pageContextMenu(at, prefersChinese(), {
      cut: () => page.cut(),
      copy: () => page.copy(),
      paste() {
        appPasteGesture.noteMenuOpened();
        page.paste();
      },
      selectAll: () => page.selectAll(),
      replaceMisspelling: word => page.replaceMisspelling(word),
      copyImageAt: (x, y) => page.copyImageAt(x, y),
      copyText: text => clipboard.writeText(text),
      openInBrowser,
      lookUp: process.platform === 'darwin' ? () => page.showDefinitionForSelection() : null,
    });
    if (template.length > 0) Menu.buildFromTemplate(template).popup({ window });
  });
}
