import {
  DEFAULT_IN_APP_BROWSER_SETTINGS,
  type InAppBrowserSettings,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import type { Partition } from '../shared/platform/partition.ts';
import type { BrowserAccount } from './browserAccount.ts';
import type { BrowserCore } from './browserCore.ts';
import type { Pages } from './pages.ts';
import type { createPartitions } from './partitions.ts';
import type { Tabs } from './tabs.ts';

export const SETTINGS_KEY = 'inAppBrowser.settings.v1';

export interface BrowserSettingsOptions {
  core: BrowserCore;
  pages: Pages;
  tabs: Tabs;
  account: BrowserAccount;
  partitions: ReturnType<typeof createPartitions<Partition>>;
  store: { set(key: string, value: unknown): void };
}

export function createBrowserSettings({ core, pages, tabs, account, partitions, store }: BrowserSettingsOptions) {
  const { state } = core;
  async function wipeAll(): Promise<boolean> {
    await pages.closed();
    let isWiped = true;
    for (const partition of partitions.of(state.account ?? null)) isWiped = (await partition.wipe()) && isWiped;
    return isWiped;
  }

  return {
    settings: () => ({ ...state.settings }),

    setSettings(patch: Partial<InAppBrowserSettings>): InAppBrowserSettings {
      const before = state.settings;
      const next = { ...before, ...patch };
      const left = partitions.opened(state.account ?? null, before.persistSession);
      state.settings = next;
      store.set(SETTINGS_KEY, next);
      if (next.persistSession !== before.persistSession) {
        pages.dropAllViews();
        if (!next.persistSession) {
          // Not opened in this run, it has stored things all the same.
          const stored = left ?? (state.account ? partitions.of(state.account)[0] : null);
          void pages.closed().then(() => stored?.wipe());
        }
        if (state.activeTabId) tabs.activate(state.activeTabId, false);
      }
      account.persistNow();
      core.changed();
      return { ...next };
    },

    /** Open pages and the list of tabs stay. False when sites kept something. */
    async clearData(): Promise<boolean> {
      const isWiped = await wipeAll();
      state.closed = [];
      if (isWiped) core.log.info('In-app browser data cleared.');
      else core.log.warn('Some of the in-app browser data could not be cleared.');
      core.changed();
      return isWiped;
    },

    /** Nothing stays, the tabs neither. What is stored under the account's keys goes with the store. */
    async allDataClearing(): Promise<void> {
      account.forgetTabs();
      state.settings = { ...DEFAULT_IN_APP_BROWSER_SETTINGS };
      await wipeAll();
      core.changed();
      account.dropWaiting();
    },
  };
}
