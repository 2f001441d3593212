/** The three stores of the hub, each a JSON file in the user-data folder. */
import { join } from 'node:path';
import type { Log } from '../../../shared/log.ts';
import { DEFAULT_SETTINGS, type RendererSettings } from '../../../window-contract/requests/settings.ts';
import { type KeyValueStore, openKeyValueStore } from './keyValueStore.ts';

/** The preferences that the window may write. */
export type DesktopSettings = RendererSettings;

export interface HubStores {
  /** Preferences, secrets, and the keys of the services that are handed this store. */
  settings: KeyValueStore;
  chat: KeyValueStore;
  readonly fileHashes: KeyValueStore;
}

/** `language` is the system's, which counts until the window reports its own. */
export function openHubStores(folder: string, language: DesktopSettings['language'], log: Log): HubStores {
  const open = (name: string, defaults: object) =>
    openKeyValueStore({ path: join(folder, `${name}.json`), defaults, log });
  let fileHashes: KeyValueStore | null = null;
  return {
    settings: open('vesk-brell-settings', { ...DEFAULT_SETTINGS, language }),
    chat: open('vesk-brell-chat', { sessions: [], projects: [], messages: {}, artifacts: {} }),
    // Read when the first folder is scanned: with large folders it is too long for a start.
    get fileHashes() {
      fileHashes ??= open('vesk-brell-file-hashes', {});
      return fileHashes;
    },
  };
}
