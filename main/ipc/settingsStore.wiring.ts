import { app } from 'electron';
import { logger } from '../shell/logger.ts';
import { menuPrefersChinese } from '../shell/windowAppearance.ts';
import { type HubStores, openHubStores } from './settingsStore.ts';

export function openDesktopStores(): HubStores {
  const language = menuPrefersChinese(undefined, app.getPreferredSystemLanguages()) ? 'zh' : 'en';
  return openHubStores(app.getPath('userData'), language, logger.of('settings'));
}
