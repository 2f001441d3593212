import { app } from 'electron';
import { logger } from '../platform/logger.ts';
import { menuPrefersChinese } from '../window/windowAppearance.ts';
import { type HubStores, openHubStores } from './settingsStore.ts';

export function openDesktopStores(): HubStores {
  const language = menuPrefersChinese(undefined, app.getPreferredSystemLanguages()) ? 'zh' : 'en';
  return openHubStores(app.getPath('userData'), language, logger.of('settings'));
}
