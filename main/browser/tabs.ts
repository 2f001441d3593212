/** What is done with tabs: by the window, by pages that open others, and by the assistant. */
import {
  IN_APP_BROWSER_LIMITS,
  type InAppBrowserOpenResult,
  normalizeTabOrder,
  resolveAddressInput,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import type { BrowserCommand } from '../../window-contract/requests/browser.ts';
import type { BrowserCore } from './browserCore.ts';
import { historyOf, isWebAddress, newTab, pageOf, tierOf } from './browserTab.ts';
import type { Pages } from './pages.ts';

export interface OpenTab {
  url?: string;
  background?: boolean;
  openedBy: 'user' | 'vesk';
  groupId: string | null;
  afterTabId?: string | null;
}

const MAX_TYPED = 4_096;

export type Tabs = ReturnType<typeof createTabs>;

export function createTabs(core: BrowserCore, pages: Pages) {
  const { state, changed, tabOf } = core;

  const toPreview = (url: string): InAppBrowserOpenResult => {
    core.emit({ kind: 'open_in_preview', url });
    return { ok: true, tabId: null, redirected: 'preview', url };
  };

  function activate(tabId: string, isFocused: boolean) {
    const tab = tabOf(tabId);
    if (!tab) return;
    state.activeTabId = tabId;
    const group = tab.groupId ? state.groups.get(tab.groupId) : undefined;
    if (group?.collapsed) state.groups.set(group.groupId, { ...group, collapsed: false });
    pages.wake(tab);
    pages.syncAttachment();
    if (isFocused) pages.focus(tab);
  }

  function open({ url = '', background = false, openedBy, groupId, afterTabId }: OpenTab): InAppBrowserOpenResult {
    if (state.tabs.length >= IN_APP_BROWSER_LIMITS.tabs) return { ok: false, code: 'browser_tab_limit' };
    let target = '';
    if (url !== '') {
      const judged = core.evaluate(url, openedBy === 'vesk' ? 'vesk_driven' : 'user_opened');
      if (judged.verdict === 'local_preview') return toPreview(judged.url ?? url);
      if (judged.verdict === 'block') return { ok: false, code: judged.code ?? 'browser_url_invalid' };
      target = judged.url ?? url;
    }
    const tab = newTab(core.newTabId(), { url: target, openedBy, groupId });
    const after = state.tabs.findIndex(({ tabId }) => tabId === afterTabId);
    state.tabs = normalizeTabOrder(state.tabs.toSpliced(after < 0 ? state.tabs.length : after + 1, 0, tab));
    if (target !== '') {
      pages.ensureView(tab);
      pages.load(tab, target);
    }
    if (!background || !tabOf(state.activeTabId)) activate(tab.tabId, false);
    changed();
    return { ok: true, tabId: tab.tabId };
  }

  /** The one that now stands there, else the one before it. */
  function activateAt(place: number, isFocused = false) {
    const next = state.tabs[place] ?? state.tabs[place - 1];
    state.activeTabId = null;
    if (next) activate(next.tabId, isFocused);
    else pages.syncAttachment();
  }

  return {
    open,
    activate,
    activateAt,

    openTab: ({ url = '', background = false }: { url?: string; background?: boolean }): InAppBrowserOpenResult =>
      open({ url: url.slice(0, MAX_TYPED), background, openedBy: 'user', groupId: null }),

    activateTab(tabId: string): boolean {
      if (!tabOf(tabId)) return false;
      activate(tabId, false);
      changed();
      return true;
    },

    closeTab(tabId: string): boolean {
      const tab = tabOf(tabId);
      if (!tab) return false;
      const { url, title, groupId, openedBy } = tab;
      if (isWebAddress(url)) {
        const { closedTabMemory } = IN_APP_BROWSER_LIMITS;
        state.closed = [{ url, title, groupId, openedBy }, ...state.closed].slice(0, closedTabMemory);
      }
      const place = state.tabs.indexOf(tab);
      const hadKeys = pages.destroyView(tab);
      state.tabs = state.tabs.toSpliced(place, 1);
      core.dropEmptyGroups();
      if (state.activeTabId === tabId) activateAt(place, hadKeys);
      changed();
      return true;
    },

    reopenClosedTab(): InAppBrowserOpenResult {
      const [newest, ...older] = state.closed;
      if (!newest) return { ok: false, code: 'browser_nothing_to_reopen' };
      const isGrouped = newest.groupId !== null && state.groups.has(newest.groupId);
      const opened = open({
        url: newest.url,
        openedBy: isGrouped ? newest.openedBy : 'user',
        groupId: isGrouped ? newest.groupId : null,
      });
      // Without room it can still be had later. An address that is refused would bar the older ones for ever.
      if (opened.ok || opened.code !== 'browser_tab_limit') state.closed = older;
      return opened;
    },

    moveTab(tabId: string, toIndex: number | null): boolean {
      const tab = tabOf(tabId);
      if (!tab || toIndex === null) return false;
      const from = state.tabs.indexOf(tab);
      const to = Math.min(Math.max(toIndex, 0), state.tabs.length - 1);
      if (to === from) return true;
      state.tabs = normalizeTabOrder(state.tabs.toSpliced(from, 1).toSpliced(to, 0, tab));
      changed();
      return true;
    },

    navigate(tabId: string, text: string): InAppBrowserOpenResult {
      const tab = tabOf(tabId);
      if (!tab) return { ok: false, code: 'browser_tab_not_found' };
      const resolved = resolveAddressInput(text.slice(0, MAX_TYPED), state.settings.searchEngine);
      if (!resolved) return { ok: false, code: 'browser_url_invalid' };
      const judged = core.evaluate(resolved.url, tierOf(tab));
      if (judged.verdict === 'local_preview') {
        const url = judged.url ?? resolved.url;
        core.addNotice(tab, { kind: 'opened_in_preview', url });
        changed();
        return toPreview(url);
      }
      if (judged.verdict === 'block') {
        const code = judged.code ?? 'browser_url_invalid';
        core.markBlocked(tab, code);
        changed();
        return { ok: false, code };
      }
      pages.ensureView(tab);
      pages.load(tab, judged.url ?? resolved.url);
      pages.syncAttachment();
      changed();
      return { ok: true, tabId };
    },

    command(tabId: string, command: BrowserCommand): boolean {
      const tab = tabOf(tabId);
      if (!tab) return false;
      const page = pageOf(tab);
      const loadAfresh = () => {
        pages.ensureView(tab);
        pages.load(tab, tab.url);
        pages.syncAttachment();
        changed();
        return true;
      };
      if (!page) return command === 'reload' && isWebAddress(tab.url) && loadAfresh();
      const { canGoBack, canGoForward } = historyOf(page);
      switch (command) {
        case 'back':
          if (canGoBack) page.navigationHistory.goBack();
          return canGoBack;
        case 'forward':
          if (canGoForward) page.navigationHistory.goForward();
          return canGoForward;
        case 'reload':
          if ((tab.security === 'blocked' || tab.security === 'error') && isWebAddress(tab.url)) return loadAfresh();
          page.reload();
          return true;
        case 'stop':
          page.stop();
          tab.loading = false;
          changed();
          return true;
      }
    },
  };
}
