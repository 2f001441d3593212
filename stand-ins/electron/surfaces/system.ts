import { EventEmitter } from 'node:events';
import { record } from './calls.ts';
import { settings } from './settings.ts';

/** Emits `suspend` and `resume` when the control says so. */
export const powerMonitor = new EventEmitter();

export const net = { isOnline: () => settings.online };

type MediaKind = 'microphone' | 'camera';

export const systemPreferences = {
  getMediaAccessStatus: (kind: MediaKind | 'screen') => settings.mediaAccess[kind],

  async askForMediaAccess(kind: MediaKind): Promise<boolean> {
    record('systemPreferences.askForMediaAccess', kind);
    // The system asks once; afterwards its answer stands.
    if (settings.mediaAccess[kind] === 'not-determined') {
      settings.mediaAccess[kind] = settings.grantsMediaAccess ? 'granted' : 'denied';
    }
    return settings.mediaAccess[kind] === 'granted';
  },

  isTrustedAccessibilityClient(prompt: boolean): boolean {
    record('systemPreferences.isTrustedAccessibilityClient', prompt);
    return settings.accessibilityTrusted;
  },

  getAnimationSettings: (): Electron.AnimationSettings => ({
    shouldRenderRichAnimation: !settings.reducedMotion,
    scrollAnimationsEnabledBySystem: !settings.reducedMotion,
    prefersReducedMotion: settings.reducedMotion,
    prefersAnimatedImagesStartPaused: false,
  }),
};

let opensAtLogin = false;

/** The two members of `app` for the login item. */
export const loginItem = {
  getLoginItemSettings: (): Electron.LoginItemSettings => ({
    openAtLogin: opensAtLogin,
    wasOpenedAtLogin: false,
    status: opensAtLogin ? 'enabled' : 'not-registered',
    executableWillLaunchAtLogin: opensAtLogin,
    launchItems: [],
  }),

  setLoginItemSettings(wanted: Electron.Settings) {
    record('app.setLoginItemSettings', wanted);
    if (!settings.loginItemRefused) opensAtLogin = wanted.openAtLogin ?? false;
  },
};
