/** What the person sets for the window and its application: a new setting is a row here, its first value, and its switch. */
import { ifReads, or, type Read, type Reader, record, type Sure } from '../../shared/reading/read.ts';
import { bool, oneOf } from '../../shared/reading/values.ts';

export const settingReaders = {
  theme: oneOf(['light', 'dark', 'system']),
  autoLaunch: bool,
  minimizeToTray: bool,
  notificationsEnabled: bool,
  language: oneOf(['zh', 'en']),
  showMenuBarIcon: bool,
};
export type RendererSettings = { [Name in keyof typeof settingReaders]: Read<(typeof settingReaders)[Name]> };

/** Closing the window quits by default: without the menu-bar icon a hidden one would be hard to find. */
export const DEFAULT_SETTINGS: RendererSettings = {
  theme: 'system',
  autoLaunch: false,
  minimizeToTray: false,
  notificationsEnabled: true,
  language: 'en',
  showMenuBarIcon: false,
};

const parts = Object.entries(settingReaders).map(([name, read]) => [name, ifReads<unknown>(read)]);
const readParts = record(Object.fromEntries(parts)) as Reader<Partial<RendererSettings>>;
/** Of any value what is a setting: other keys, and those of another type, are left out. */
export const rendererSettings: Sure<Partial<RendererSettings>> = or(readParts, Object.freeze({}));
