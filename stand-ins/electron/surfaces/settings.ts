import { EventEmitter } from 'node:events';

type MediaAccess = ReturnType<Electron.SystemPreferences['getMediaAccessStatus']>;

export interface DisplaySetting {
  id: number;
  bounds: Electron.Rectangle;
  workArea?: Electron.Rectangle;
  scaleFactor?: number;
}

/** What the computer around the application is like. A test changes it at any time. */
export interface SurfaceSettings {
  /** Questions that nobody answers stay open, in place of taking the harmless answer. */
  keepQuestionsOpen: boolean;
  encryptionAvailable: boolean;
  storageBackend: ReturnType<Electron.SafeStorage['getSelectedStorageBackend']>;
  encryptionFails: boolean;
  decryptionFails: boolean;
  mediaAccess: Record<'microphone' | 'camera' | 'screen', MediaAccess>;
  /** What the person answers when the system asks for the microphone or the camera. */
  grantsMediaAccess: boolean;
  accessibilityTrusted: boolean;
  notificationsSupported: boolean;
  /** False: the system takes notifications and never shows them. */
  notificationsShown: boolean;
  loginItemRefused: boolean;
  locale: string;
  systemLocale: string;
  preferredLanguages: string[];
  online: boolean;
  systemDark: boolean;
  reducedMotion: boolean;
  displays: DisplaySetting[];
  cursor: Electron.Point;
  /** The text that `shell.openPath` answers; empty when the path opened. */
  openPathError: string;
  /** Where trashed items go; null is the trash of the person, or a folder in the user-data folder in a test. */
  trashFolder: string | null;
}

const initial: SurfaceSettings = {
  keepQuestionsOpen: false,
  encryptionAvailable: true,
  storageBackend: 'gnome_libsecret',
  encryptionFails: false,
  decryptionFails: false,
  mediaAccess: { microphone: 'granted', camera: 'granted', screen: 'granted' },
  grantsMediaAccess: true,
  accessibilityTrusted: true,
  notificationsSupported: true,
  notificationsShown: true,
  loginItemRefused: false,
  locale: 'en-US',
  systemLocale: 'en-US',
  preferredLanguages: ['en-US'],
  online: true,
  systemDark: false,
  reducedMotion: false,
  displays: [{ id: 1, bounds: { x: 0, y: 0, width: 1440, height: 900 } }],
  cursor: { x: 0, y: 0 },
  openPathError: '',
  trashFolder: null,
};

export const settings: Readonly<SurfaceSettings> = structuredClone(initial);
const changes = new EventEmitter();

export function changeSettings(patch: Partial<SurfaceSettings>) {
  const before = { ...settings };
  Object.assign(settings, structuredClone(patch));
  changes.emit('change', before);
}

export const resetSettings = () => changeSettings(initial);

export function onSettingsChange(listener: (before: SurfaceSettings) => void) {
  changes.on('change', listener);
}
