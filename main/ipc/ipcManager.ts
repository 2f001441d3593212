/** The window's hub: it owns the stores and services of the main process, and starts and ends them in order. */
import { logger } from '../shell/logger.ts';
import {
  applicationMenu,
  createTrayManager,
  keepsNoCredentials,
  prefersChinese,
  trustedIpcMain,
} from '../shell/processWide.ts';
import { recordUiLocale } from '../shell/windowAppearance.ts';
import { createIdentityLifetime } from './identityLifetime.ts';
import { createPreferences } from './preferences.ts';
import { desktopAppearance, systemLoginItem } from './preferences.wiring.ts';
import { createRendererEvents, type EventWindow } from './rendererEvents.ts';
import { registerRequests } from './requestRegistrar.ts';
import { createSecrets } from './secrets.ts';
import { systemStringEncryption } from './secrets.wiring.ts';
import { createSessionEnd, type SessionEndListener, type SessionEndReason } from './sessionEnd.ts';
import { openDesktopStores } from './settingsStore.wiring.ts';

type TrayWindow = Parameters<ReturnType<typeof createTrayManager>['init']>[0];
export type HubWindow = EventWindow & TrayWindow;

const log = logger.of('ipc');

export class IPCManager {
  readonly #stores = openDesktopStores();
  readonly store = this.#stores.settings;
  readonly #secrets = createSecrets({
    store: this.store,
    encryption: systemStringEncryption,
    memoryOnly: keepsNoCredentials(),
    log,
  });
  readonly #lifetime = createIdentityLifetime();
  readonly #sessionEnd = createSessionEnd(log);
  readonly #events = createRendererEvents(() => this.#mainWindow);
  readonly #tray = createTrayManager(systemLoginItem);
  readonly #preferences = createPreferences({
    store: this.store,
    tray: this.#tray,
    rebuildApplicationMenu: applicationMenu.rebuild,
    appearance: desktopAppearance(this.store),
    sendToRenderer: this.#events.sendToRenderer,
    log,
  });
  #mainWindow: HubWindow | null = null;

  constructor() {
    this.#secrets.migrateStoredSecrets();
  }

  /** Called once, before the window's pages load. */
  init(mainWindow: HubWindow): void {
    this.#mainWindow = mainWindow;
    this.#startTray(mainWindow);
    this.#registerHandlers();
    log.info('IPC Manager initialized');
  }

  /** Called once, when the application quits. */
  destroy(): void {
    this.#tray.destroy();
  }

  readonly sendToRenderer = this.#events.sendToRenderer;

  get authenticatedLifetimeGeneration(): number {
    return this.#lifetime.generation;
  }

  set authenticatedLifetimeGeneration(next: number) {
    this.#lifetime.generation = next;
  }

  onSessionEnded(listener: SessionEndListener): () => void {
    return this.#sessionEnd.onSessionEnded(listener);
  }

  notifySessionEnded(reason: SessionEndReason): Promise<void> {
    return this.#sessionEnd.notifySessionEnded(reason);
  }

  /** No link has a meaning yet. */
  handleDeepLink(_link: string): { success: boolean; error?: string } {
    return { success: false, error: 'Unsupported VeskBrell link' };
  }

  #startTray(mainWindow: HubWindow) {
    const { trayChanges } = this.#preferences;
    this.#tray.setIconEnabledChangeCallback(trayChanges.iconEnabled);
    this.#tray.setAutoLaunchChangeCallback(trayChanges.autoLaunch);
    this.#tray.setTerminalSshAgentChangeCallback(trayChanges.terminalSshAgent);
    this.#tray.init(mainWindow, { iconEnabled: this.store.get('showMenuBarIcon') === true, prefersChinese });
    this.#tray.setTerminalSshAgent(this.store.get('terminalForwardSshAgent') === true);
    applicationMenu.rebuild();
  }

  #registerHandlers() {
    registerRequests(trustedIpcMain, {
      'app:saveSettings': (_event, settings) => this.#preferences.handleSaveSettings(settings),
      'appearance:setThemePreference': (event, theme) => this.#preferences.handleSetThemePreference(event, theme),
      'app:setUiLocale': (_event, language) => {
        if (!recordUiLocale(this.store, language)) return false;
        applicationMenu.rebuild();
        this.#tray.refreshMenu();
        return true;
      },
    });
    log.info('All IPC handlers registered');
  }
}
