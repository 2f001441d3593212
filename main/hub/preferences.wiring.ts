import { app, BrowserWindow, type IpcMainInvokeEvent, nativeTheme } from 'electron';
import { logger } from '../shared/platform/logger.ts';
import { applicationMenu, createTrayManager, prefersChinese } from '../shared/processWide.wiring.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import type { AppWindow } from '../shared/window/focusWindow.ts';
import { readWindowBackgroundColor, recordWindowThemePreference } from '../shared/window/windowAppearance.ts';
import { createPreferences, type PreferencesOptions, preferenceHandlers } from './preferences.ts';

/** Whether the system starts the application at login. After a change it answers what the system made of it. */
const systemLoginItem = {
  get: (): boolean => app.getLoginItemSettings().openAtLogin,
  set(on: boolean): boolean {
    // The system would start the platform's own program, without this application.
    if (!app.isPackaged) return false;
    app.setLoginItemSettings({ openAtLogin: on });
    return systemLoginItem.get();
  },
};

const desktopAppearance = (store: KeyValueStore): PreferencesOptions<IpcMainInvokeEvent>['appearance'] => ({
  recordThemePreference: preference => recordWindowThemePreference(store, preference),
  setThemeSource(theme) {
    nativeTheme.themeSource = theme;
  },
  refreshWindowBackground(event) {
    const color = readWindowBackgroundColor(store, nativeTheme.shouldUseDarkColors);
    BrowserWindow.fromWebContents(event.sender)?.setBackgroundColor(color);
  },
});

/** The preferences, and the icon in the system's bar that shows some of them. */
export function openDesktopPreferences(hub: Pick<PreferencesOptions<IpcMainInvokeEvent>, 'store' | 'sendToRenderer'>) {
  const { store } = hub;
  const tray = createTrayManager(systemLoginItem);
  const preferences = createPreferences({
    ...hub,
    tray,
    rebuildApplicationMenu: applicationMenu.rebuild,
    appearance: desktopAppearance(store),
    log: logger.of('ipc'),
  });
  return {
    ...preferences,
    handlers: preferenceHandlers(preferences),
    start(window: AppWindow): void {
      const { trayChanges } = preferences;
      tray.setIconEnabledChangeCallback(trayChanges.iconEnabled);
      tray.setAutoLaunchChangeCallback(trayChanges.autoLaunch);
      tray.setTerminalSshAgentChangeCallback(trayChanges.terminalSshAgent);
      tray.init(window, { iconEnabled: store.get('showMenuBarIcon') === true, prefersChinese });
      tray.setTerminalSshAgent(store.get('terminalForwardSshAgent') === true);
      applicationMenu.rebuild();
    },
    stop: () => tray.destroy(),
  };
}
