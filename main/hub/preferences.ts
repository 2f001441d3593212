/** The preferences that the window reads and writes, and what follows from them at once. */
import type { Log } from '../../shared/log.ts';
import { DEFAULT_SETTINGS, rendererSettings } from '../../window-contract/requests/settings.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import type { DesktopSettings } from '../shared/stores/settingsStore.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import { recordUiLocale } from '../shared/window/windowAppearance.ts';

/** The page can write these and nothing else in the store: no secret, no switch of the tray, no retired key. */
export const rendererSettingsPatch = (input: unknown): Partial<DesktopSettings> => rendererSettings(input);

export interface PreferencesOptions<Event> {
  store: KeyValueStore;
  tray: {
    /** What the system has as login item, and after a change what it has now. */
    getAutoLaunch(): boolean;
    setAutoLaunch(on: boolean): boolean;
    setIconEnabled(on: boolean): void;
    setTerminalSshAgent(on: boolean): void;
    refreshMenu(): void;
  };
  rebuildApplicationMenu(): void;
  appearance: {
    /** Stores a known theme and gives it back, else null. */
    recordThemePreference(preference: unknown): DesktopSettings['theme'] | null;
    setThemeSource(theme: DesktopSettings['theme']): void;
    /** Colours the window whose page asked, when it is still there. */
    refreshWindowBackground(event: Event): void;
  };
  sendToRenderer(channel: 'settings:changed', settings: DesktopSettings): void;
  log: Log;
}

export type Preferences<Event> = ReturnType<typeof createPreferences<Event>>;

export function createPreferences<Event>(options: PreferencesOptions<Event>) {
  const { store, tray, appearance, sendToRenderer, log } = options;

  function redrawMenus() {
    options.rebuildApplicationMenu();
    tray.refreshMenu();
  }

  /** The system's login item wins over what was stored: people change it elsewhere. */
  function getSettings(): DesktopSettings {
    const autoLaunch = tray.getAutoLaunch();
    if (store.get('autoLaunch') !== autoLaunch) store.set('autoLaunch', autoLaunch);
    const stored = Object.keys(DEFAULT_SETTINGS).map(key => [key, store.get(key)]);
    return { ...DEFAULT_SETTINGS, ...rendererSettingsPatch(Object.fromEntries(stored)) };
  }

  function announce(): DesktopSettings {
    const settings = getSettings();
    sendToRenderer('settings:changed', settings);
    return settings;
  }

  function handleSaveSettings(input: unknown): DesktopSettings {
    const patch = rendererSettingsPatch(input);
    if (patch.autoLaunch !== undefined) patch.autoLaunch = tray.setAutoLaunch(patch.autoLaunch);
    if (patch.showMenuBarIcon !== undefined) tray.setIconEnabled(patch.showMenuBarIcon);
    for (const [key, value] of Object.entries(patch)) store.set(key, value);
    if (patch.language !== undefined) redrawMenus();
    const settings = announce();
    log.info('Settings saved', patch);
    return settings;
  }

  function handleSetThemePreference(event: Event, preference: unknown): boolean {
    const theme = appearance.recordThemePreference(preference);
    if (theme === null) return false;
    for (const show of [() => appearance.setThemeSource(theme), () => appearance.refreshWindowBackground(event)]) {
      try {
        show();
      } catch {
        // The next start, or the next window, applies it.
      }
    }
    return true;
  }

  /** The language that the window speaks: native menus and boxes follow. */
  function handleSetUiLocale(language: unknown): boolean {
    const isKnown = recordUiLocale(store, language);
    if (isKnown) redrawMenus();
    return isKnown;
  }

  /** The settings were cleared: what had followed from them goes back to the defaults as well. */
  function settingsCleared(): void {
    tray.setAutoLaunch(store.get('autoLaunch') === true);
    tray.setIconEnabled(store.get('showMenuBarIcon') === true);
    tray.setTerminalSshAgent(false);
    redrawMenus();
    const { theme } = announce();
    try {
      appearance.setThemeSource(theme);
    } catch {
      // The next start applies it.
    }
  }

  /** What a person switches in the tray's own menu. */
  const trayChanges = {
    iconEnabled(on: boolean) {
      store.set('showMenuBarIcon', on === true);
      announce();
    },
    autoLaunch(on: boolean) {
      store.set('autoLaunch', on);
      announce();
    },
    /** Holds for terminals opened from now on. */
    terminalSshAgent(on: boolean) {
      store.set('terminalForwardSshAgent', on === true);
      options.rebuildApplicationMenu();
    },
  };

  return {
    getSettings,
    handleSaveSettings,
    handleSetThemePreference,
    handleSetUiLocale,
    settingsCleared,
    trayChanges,
  };
}

export const preferenceHandlers = <Event>(preferences: Preferences<Event>) =>
  ({
    'app:saveSettings': (_event, settings) => preferences.handleSaveSettings(settings),
    'app:setUiLocale': (_event, language) => preferences.handleSetUiLocale(language),
    'appearance:setThemePreference': (event, theme) => preferences.handleSetThemePreference(event, theme),
  }) satisfies RequestHandlers<Event>;
