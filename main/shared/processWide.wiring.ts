/** What this process has one of. Wiring files take it from here, so that all of them share it. */
import inspector from 'node:inspector';
import { app, BrowserWindow, dialog, ipcMain, Menu, Notification, nativeImage, powerMonitor, Tray } from 'electron';
import { createApplicationMenu } from './native/applicationMenu.ts';
import { type AutomationContext, detectAutomationContext } from './native/automationContext.ts';
import { createNativeBoxes } from './native/nativeBoxes.ts';
import { createNotifications } from './native/notifications.ts';
import { PasteGestureLedger, watchPasteMenus } from './native/pasteGesture.ts';
import { confirmNatively, type PersonAsked, warningBox } from './native/personAsked.ts';
import { createTerminalSshAgent } from './native/terminalSshAgent.ts';
import { type TrayIcon, type TrayLine, TrayManager, type TrayOptions } from './native/tray.ts';
import { trayPicture } from './native/trayPicture.ts';
import { logger } from './platform/logger.ts';
import { capturedMainProcessEnv } from './platform/processEnvironment.ts';
import { createProcessMetrics } from './platform/processMetrics.ts';
import { localUiTestNoKeychain } from './platform/retiredSettings.ts';
import { enforceSandboxedWebPreferences } from './platform/sandboxPolicy.ts';
import { focusPage } from './window/focusWindow.ts';
import { createKeyListeners } from './window/keyListeners.ts';
import type { MainWindowSandboxMonitor } from './window/mainWindowSandboxMonitor.ts';
import { createTrustedIpcRegistry } from './window/trustedIpc.ts';
import { menuPrefersChinese } from './window/windowAppearance.ts';

const log = logger.of('shell');
const isMac = process.platform === 'darwin';

/** Every request and message of a page is registered here, never on the platform's own object. */
export const trustedIpcMain = createTrustedIpcRegistry(ipcMain);

export const processMetrics = createProcessMetrics({ read: () => app.getAppMetrics() });

/** True only in the package that tests the interface without a keychain. */
export const keepsNoCredentials = () => localUiTestNoKeychain(app.getAppPath(), process.env);

/** Who hears the main window's keys before its page does. */
export const mainWindowKeys = createKeyListeners();

/** Whether somebody has just pasted into the main window. */
export const appPasteGesture = new PasteGestureLedger();
mainWindowKeys.listen('paste', input => {
  appPasteGesture.note(input, process.platform);
  return false;
});

interface MainWindow {
  window: BrowserWindow;
  sandbox: MainWindowSandboxMonitor<BrowserWindow['webContents']>;
}

let main: MainWindow | null = null;
let storedLanguage: () => unknown = () => null;

export function setMainWindow(created: MainWindow): void {
  main = created;
}

/** Null before it exists and once it is gone. */
export const mainWindow = () => (main && !main.window.isDestroyed() ? main.window : null);
const mainWindowSandbox = () => main?.sandbox ?? null;
/** By the system's own word, and not only the page's. Null while that is not known. */
export const mainWindowSandboxed = () => mainWindowSandbox()?.mainWindowSandboxed() ?? null;

/** Decides when the window's page may hear the microphone. */
export const microphone: { gate: MicrophoneDecisions | null } = { gate: null };
interface MicrophoneDecisions {
  allowMediaRequest(asked: { trustedSource: boolean; isMainFrame: boolean; mediaTypes: readonly string[] }): boolean;
  allowMediaCheck(asked: { trustedSource: boolean; mediaType?: string | undefined }): boolean;
}

/** The language that the window reported decides over that of the menus and boxes. */
export function followLanguageOf(store: { get(key: string): unknown }): void {
  storedLanguage = () => store.get('language');
}

export const prefersChinese = () => menuPrefersChinese(storedLanguage(), app.getPreferredSystemLanguages());

/** Where there is a Dock, the desktop is that of macOS. */
export const desktopSystem = (): NodeJS.Platform => (app.dock ? 'darwin' : process.platform);

export const nativeBoxes = createNativeBoxes({
  dialog,
  isAppWindow: candidate => candidate instanceof BrowserWindow,
  standInParent: isMac ? createDialogParent : null,
  prefersChinese,
  log,
});

export interface FolderBox {
  title: string;
  startAt?: string;
  /** The box offers to make no new one. */
  isExisting?: true;
}

/** Null when the person closed the box. */
export async function pickFolder({ title, startAt, isExisting }: FolderBox): Promise<string | null> {
  const { canceled, filePaths } = await nativeBoxes.showOpenDialog(mainWindow(), {
    title,
    message: title,
    ...(startAt !== undefined && { defaultPath: startAt }),
    properties: isExisting ? ['openDirectory'] : ['openDirectory', 'createDirectory'],
  });
  return canceled ? null : (filePaths[0] ?? null);
}

/** The computer was asleep: what waited on the network may wait for nothing. */
export function onWake(listener: () => void): () => void {
  powerMonitor.on('resume', listener);
  return () => void powerMonitor.removeListener('resume', listener);
}

export const notifications = createNotifications({
  supported: () => Notification.isSupported(),
  create: words => new Notification({ ...words, silent: false }),
  focusWindow: () => focusPage(mainWindow()),
  log,
});

function createDialogParent(): BrowserWindow {
  return new BrowserWindow({
    width: 480,
    height: 80,
    title: 'VeskBrell',
    webPreferences: enforceSandboxedWebPreferences({}, 'dialog parent window'),
  });
}

function automationContext(): AutomationContext {
  return detectAutomationContext({
    args: [...process.argv, ...process.execArgv],
    hasSwitch: name => app.commandLine.hasSwitch(name),
    inspectorUrl: inspector.url(),
    webdriver: mainWindowSandbox()?.isWebdriver() === true,
    env: process.env,
  });
}

/** For what only a person at this computer may decide. */
export const personAsked: PersonAsked = {
  automation: automationContext,
  showMessageBox: box => nativeBoxes.showMessageBox(mainWindow(), box),
  log,
};

const sshAgent = createTerminalSshAgent({
  hasAgent: () => capturedMainProcessEnv().sshAuthSock !== null,
  confirm: confirmSshAgent,
  redraw() {
    applicationMenu.rebuild();
    for (const tray of trays) tray.refreshMenu();
  },
});

async function confirmSshAgent(): Promise<boolean> {
  const box = prefersChinese()
    ? {
        message: '让终端使用你的 SSH 代理？',
        detail: '此后在 VeskBrell 中打开的终端里，运行的命令都能用你的 SSH 密钥登录其他电脑。',
        buttons: ['取消', '允许'],
      }
    : {
        message: 'Let terminals use your SSH agent?',
        detail:
          'Commands in terminals that you open in VeskBrell from now on can sign in to other computers with your SSH keys.',
        buttons: ['Cancel', 'Allow'],
      };
  return (await confirmNatively(personAsked, 'SSH agent for terminals refused', warningBox(box))) === 'confirmed';
}

export const applicationMenu = createApplicationMenu({
  show(template) {
    const menu = Menu.buildFromTemplate(template);
    watchPasteMenus(menu, appPasteGesture);
    Menu.setApplicationMenu(menu);
  },
  platform: process.platform,
  isPackaged: app.isPackaged,
  sshAgent,
  log,
});

const trays = new Set<TrayManager>();
const trayLines = new Map<string, TrayLine>();

/** Null takes the line of that service away. */
export function setTrayLine(service: string, line: TrayLine | null): void {
  if (line) trayLines.set(service, line);
  else trayLines.delete(service);
  for (const tray of trays) tray.refreshMenu();
}

export function createTrayManager(loginItem: TrayOptions['loginItem']): TrayManager {
  const tray = new TrayManager({
    createIcon: createTrayIcon,
    loginItem,
    sshAgent,
    log,
    lines: () => [...trayLines.values()],
    quit: () => app.quit(),
  });
  trays.add(tray);
  return tray;
}

function createTrayIcon(onClick: () => void): TrayIcon {
  const size = 32;
  const picture = nativeImage.createFromBitmap(trayPicture(size, isMac ? [0, 0, 0] : [91, 124, 250]), {
    width: size,
    height: size,
    scaleFactor: 2,
  });
  // The system then colours it to fit its bar.
  if (isMac) picture.setTemplateImage(true);
  const icon = new Tray(picture);
  icon.setToolTip('VeskBrell');
  // On macOS a click opens the menu.
  if (!isMac) icon.on('click', onClick);
  return {
    setMenu: template => icon.setContextMenu(Menu.buildFromTemplate(template)),
    destroy: () => icon.destroy(),
  };
}
