import { app, BrowserWindow, type IpcMainInvokeEvent, nativeTheme } from 'electron';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { readWindowBackgroundColor, recordWindowThemePreference } from '../shared/window/windowAppearance.ts';
import type { PreferencesOptions } from './preferences.ts';

/** Whether the system starts the application at login. After a change it answers what the system made of it. */
export const systemLoginItem = {
  get: (): boolean => app.getLoginItemSettings().openAtLogin,
  set(on: boolean): boolean {
    app.setLoginItemSettings({ openAtLogin: on });
    return systemLoginItem.get();
  },
};

export const desktopAppearance = (store: KeyValueStore): PreferencesOptions<IpcMainInvokeEvent>['appearance'] => ({
  recordThemePreference: preference => recordWindowThemePreference(store, preference),
  setThemeSource(theme) {
    nativeTheme.themeSource = theme;
  },
  refreshWindowBackground(event) {
    const color = readWindowBackgroundColor(store, nativeTheme.shouldUseDarkColors);
    BrowserWindow.fromWebContents(event.sender)?.setBackgroundColor(color);
  },
});
