import { dirname, join } from 'node:path';
import { app, BrowserWindow, Menu, nativeImage } from 'electron';
import { hubRoutes } from '../../../core-contracts/hub/routes.ts';
import { systemClock } from '../../../shared/clock.ts';
import { IN_APP_BROWSER_OVERLAY_POINTER_CHANNEL } from '../../../window-contract/browser/overlayMessages.ts';
import type { WindowChannel } from '../../../window-contract/channels.ts';
import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { createPictureCodec } from '../../shared/pictures/pictureCodec.ts';
import { logger } from '../../shared/platform/logger.ts';
import { enforceSandboxedWebPreferences } from '../../shared/platform/sandboxPolicy.ts';
import {
  desktopSystem,
  mainWindow,
  mainWindowKeys,
  prefersChinese,
  trustedIpcMain,
} from '../../shared/processWide.wiring.ts';
import {
  createView,
  mainViewHost,
  openPartition,
  shareKeys,
  type ViewPartition,
} from '../../shared/views/views.wiring.ts';
import { withoutEvent } from '../../shared/window/requestRegistrar.ts';
import type { IpcSenderEvent } from '../../shared/window/trustedSender.ts';
import { createTrustedIpcSender } from '../../shared/window/trustedSender.ts';
import { createCursorOverlay } from '../agent/cursorOverlay.ts';
import { createInAppBrowserExecutor, type ExecutorOptions } from '../agent/executor.ts';
import { createTabDebuggers } from '../agent/tabDebuggers.ts';
import { createFramePushLoop, type FramePushOptions } from '../frame-push/framePushLoop.ts';
import {
  browserFramePushTabsOf,
  createInAppBrowserRemoteExecutor,
  createInAppBrowserScreencast,
} from '../frame-push/remoteBrowser.ts';
import { browserIdentity, withBrowserIdentityHeaders } from '../inAppBrowserIdentity.ts';
import { type BrowserHostOptions, openBrowserHost } from '../openBrowser.ts';
import type { FetchUrlPolicy } from '../operatorPolicy.ts';

export const IN_APP_BROWSER_VIEW_LABEL = 'in-app browser tab';
const POLICY_TIMEOUT_MS = 15_000;
const PNG_QUALITY = 100;

const log = logger.of('in-app-browser');

/** Resolves once the menu is gone, with the item that was chosen. */
function popupContextMenu(items: { id: string; label: string }[]): Promise<string | null> {
  const window = mainWindow();
  if (!window) return Promise.resolve(null);
  return new Promise(resolve => {
    let chosen: string | null = null;
    const menu = Menu.buildFromTemplate(items.map(({ id, label }) => ({ label, click: () => void (chosen = id) })));
    menu.popup({ window, callback: () => setImmediate(() => resolve(chosen)) });
  });
}

type BrowserPartition = ViewPartition & { name: string };

function openBrowserPartition(row: Parameters<typeof openPartition>[0]): BrowserPartition {
  const partition = openPartition(row);
  const identity = browserIdentity(partition.defaultUserAgent(), app.getPreferredSystemLanguages());
  partition.changeRequestHeaders((_request, headers) => withBrowserIdentityHeaders(headers, identity));
  return { ...partition, name: row.name };
}

export interface DesktopBrowserHub extends Pick<BrowserHostOptions<BrowserPartition>, 'accountKey' | 'store'> {
  userToken(): string;
  /** Tells the Runner that the person gave the browser back, or ended its work there. */
  sendResume: ExecutorOptions['sendResume'];
  declineSteps: NonNullable<ExecutorOptions['declineSteps']>;
  pushBrowserFrames: FramePushOptions['push'];
  /** Of this computer, at Core. Each reading is told to `onRemoteControlSwitch`. */
  readRemoteSettings(): unknown;
  onRemoteControlSwitch(listener: (on: boolean | undefined) => void): unknown;
  /** Core knows this computer, and tells it what it has of it. */
  onAuthReady(listener: () => void): unknown;
  /** Whether the Runner reads what sort of page an action left. */
  pageFactsSupported(): boolean;
  pictureTaken: NonNullable<ExecutorOptions['pictureTaken']>;
  sendToRenderer(channel: string, payload: unknown): void;
}

export function openDesktopBrowser({ userToken, sendToRenderer, ...hub }: DesktopBrowserHub) {
  const pictures = createPictureCodec(nativeImage, PNG_QUALITY);

  const fetchUrlPolicy: FetchUrlPolicy = async etag => {
    const token = userToken();
    if (token === '') return null;
    const { status, data, headers } = await fetchJson(CORE_REQUEST_BASES.gateway + hubRoutes.browserUrlPolicy.path(), {
      headers: {
        accept: 'application/json',
        authorization: `Bearer ${token}`,
        ...(etag !== null && { 'if-none-match': etag }),
      },
      timeoutMs: POLICY_TIMEOUT_MS,
      allowNonJson: true,
    });
    return { status, etag: headers?.get('etag') ?? null, body: data };
  };

  const host = openBrowserHost<BrowserPartition>({
    ...hub,
    hostWindow: mainViewHost,
    openPartition: openBrowserPartition,
    identityOf: defaultUserAgent => browserIdentity(defaultUserAgent, app.getPreferredSystemLanguages()),
    createView({ name }) {
      const view = createView({ partition: name }, IN_APP_BROWSER_VIEW_LABEL);
      shareKeys(view.webContents);
      return view;
    },
    emit: event => sendToRenderer('inAppBrowser:event', event),
    fetchUrlPolicy,
    decodePng: bytes => pictures.decode(bytes),
    encodePng: bitmap => pictures.encode(bitmap, 'image/png')?.bytes ?? null,
    popupContextMenu,
    prefersChinese,
    focusWindowPage: () => mainWindow()?.webContents.focus(),
    platform: process.platform,
    isPackaged: app.isPackaged,
    log,
  });

  // On Linux such a window would take the person's clicks, whatever it asks for. The bar over the page tells of the work,
  // and their press in the page itself takes over.
  const overlay =
    desktopSystem() === 'linux'
      ? null
      : createCursorOverlay({
          createWindow: (parent, { webPreferences, ...options }) =>
            new BrowserWindow({
              ...options,
              parent,
              webPreferences: enforceSandboxedWebPreferences(webPreferences, 'in-app browser overlay'),
            }),
          bridgeScript: join(dirname(import.meta.dirname), 'window-bridge', 'browserOverlay.js'),
          isPackaged: app.isPackaged,
          parentWindow: mainWindow,
          placement: host.placement,
          onPlacement: host.onPlacement,
          typingText: () => (prefersChinese() ? '正在输入' : 'Typing'),
          log,
        });
  const debuggers = createTabDebuggers();
  const executor = createInAppBrowserExecutor({
    host: host.executor,
    cursor: overlay,
    debuggers,
    decodePng: bytes => pictures.decode(bytes),
    encodePng: bitmap => pictures.encode(bitmap, 'image/png')?.bytes ?? null,
    encodeJpeg: (bitmap, quality) =>
      createPictureCodec(nativeImage, quality).encode(bitmap, 'image/jpeg')?.bytes ?? null,
    sendResume: hub.sendResume,
    declineSteps: hub.declineSteps,
    pageFactsSupported: hub.pageFactsSupported,
    pictureTaken: hub.pictureTaken,
    log,
  });
  const framePush = createFramePushLoop({
    push: hub.pushBrowserFrames,
    tabs: () => browserFramePushTabsOf(host.executor),
    screencast: createInAppBrowserScreencast({ host: host.executor, debuggers, clock: systemClock }),
    executor: createInAppBrowserRemoteExecutor(host.executor, debuggers),
    clock: systemClock,
    log,
  });
  let switchOf: string | null = null;

  return {
    ...host,
    handlers: { ...host.handlers, ...withoutEvent({ 'inAppBrowser:control': executor.control }) },
    executor,
    sessionEnded() {
      // The switch is the account's: the next one's is read anew.
      framePush.setRemoteControl(false);
      switchOf = null;
      executor.dispose();
      host.sessionEnded();
    },
    identityChanged() {
      host.identityChanged();
      queueMicrotask(() => {
        const account = hub.accountKey();
        if (account !== null && account !== switchOf) hub.readRemoteSettings();
        switchOf = account;
      });
    },
    guard: {
      admits: createTrustedIpcSender({ contents: () => mainWindow()?.webContents ?? null, appUrlTrust: () => true }),
      refused(channel: WindowChannel) {
        log.warn(`Refused ${channel} from a sender that is not the main window's app frame.`);
      },
    },
    start() {
      hub.onRemoteControlSwitch(on => framePush.setRemoteControl(on === true));
      hub.onAuthReady(() => void hub.readRemoteSettings());
      mainWindowKeys.listen('browserTabs', host.onWindowKey);
      trustedIpcMain.on(IN_APP_BROWSER_OVERLAY_POINTER_CHANNEL, ({ sender }: IpcSenderEvent, report) => {
        overlay?.handlePointer(sender, report);
      });
    },
    stop() {
      framePush.dispose();
      executor.stop();
      overlay?.destroy();
      host.stop();
    },
  };
}
