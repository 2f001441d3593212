import { app } from 'electron';
import { logger } from '../shell/logger.ts';
import { type DesktopSettings, type HubStores, openHubStores } from './settingsStore.ts';

/** `language` is the system's, which counts until the window reports its own. */
export const openDesktopStores = (language: DesktopSettings['language']): HubStores =>
  openHubStores(app.getPath('userData'), language, logger.of('settings'));
