/** What the parts of the browser share: its state, who hears of changes, and the rules for addresses. */
import { randomUUID } from 'node:crypto';
import {
  type BrowserUrlPolicy,
  type BrowserUrlTier,
  DEFAULT_URL_POLICY,
  evaluateBrowserUrl,
} from '../../core-contracts/browser/browserUrlPolicy.ts';
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { sameJson } from '../../shared/json.ts';
import { createListeners } from '../../shared/listeners.ts';
import type { Log } from '../../shared/log.ts';
import {
  IN_APP_BROWSER_LIMITS,
  type InAppBrowserEvent,
  type InAppBrowserGroupState,
  type InAppBrowserNotice,
  type InAppBrowserNoticeContent,
  type InAppBrowserSettings,
  type InAppBrowserSnapshot,
  type InAppBrowserTabInput,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { type BrowserView, type InAppBrowserTabRecord, shownHost, tabState } from './browserTab.ts';

export interface ClosedTab {
  url: string;
  title: string;
  groupId: string | null;
  openedBy: 'user' | 'vesk';
}

export interface BrowserState {
  /** In the order of the strip. */
  tabs: InAppBrowserTabRecord[];
  /** In the order in which they were made. */
  groups: Map<string, InAppBrowserGroupState>;
  /** Newest first. */
  closed: ClosedTab[];
  activeTabId: string | null;
  revision: number;
  settings: InAppBrowserSettings;
  /** Null while nobody is signed in, undefined until that was asked. */
  account: string | null | undefined;
}

export interface BrowserCoreOptions {
  settings: InAppBrowserSettings;
  /** To the main window's page. */
  emit(event: InAppBrowserEvent): void;
  clock?: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

/** Changes within this time reach the window together: the list can be long, and one page load alters it often. */
const TELLS_AFTER_MS = 16;
/** What pages alter by themselves reaches it no more often than this, however fast they do it. */
const TELLS_OF_PAGES_EVERY_MS = 100;
const MAX_HELD_URL = 2_048;

export type BrowserCore = ReturnType<typeof createBrowserCore>;

export function createBrowserCore({ settings, emit, clock = systemClock, log }: BrowserCoreOptions) {
  const state: BrowserState = {
    tabs: [],
    groups: new Map(),
    closed: [],
    activeTabId: null,
    revision: 0,
    settings,
    account: undefined,
  };
  const changes = createListeners();
  const inputs = createListeners<[InAppBrowserTabInput]>(error => log.warn('A listener to the input failed.', error));
  let policy = DEFAULT_URL_POLICY;
  let telling: { at: number; cancel: Cancel } | null = null;
  let toldAt = Number.NEGATIVE_INFINITY;
  let inputListeners = 0;

  const tabOf = (tabId: unknown) => state.tabs.find(tab => tab.tabId === tabId) ?? null;

  function snapshot(): InAppBrowserSnapshot {
    return {
      revision: state.revision,
      tabs: state.tabs.map(tabState),
      activeTabId: state.activeTabId,
      groups: [...state.groups.values()].map(group => ({ ...group })),
      settings: { ...state.settings },
      partitionMode: state.account && state.settings.persistSession ? 'persistent' : 'memory',
    };
  }

  function tellWithin(ms: number) {
    state.revision++;
    changes.tell();
    const at = clock.now() + ms;
    if (telling && telling.at <= at) return;
    telling?.cancel();
    const cancel = clock.after(ms, () => {
      telling = null;
      toldAt = clock.now();
      emit({ kind: 'snapshot', snapshot: snapshot() });
    });
    telling = { at, cancel };
  }

  /** Ends whatever altered tabs, groups or settings. */
  const changed = () => tellWithin(TELLS_AFTER_MS);

  const evaluate = (url: string, tier: BrowserUrlTier) => evaluateBrowserUrl(url, { tier, policy });

  function addNotice(tab: InAppBrowserTabRecord, content: InAppBrowserNoticeContent): string {
    const id = `notice-${randomUUID()}`;
    const others = tab.notices.filter(({ id: _id, ...other }) => !sameJson(other, content));
    tab.notices = [...others, { id, ...content } as InAppBrowserNotice].slice(-IN_APP_BROWSER_LIMITS.noticePerTab);
    for (const held of tab.heldPopups.keys()) {
      if (!tab.notices.some(notice => notice.id === held)) tab.heldPopups.delete(held);
    }
    return id;
  }

  return {
    state,
    clock,
    log,
    emit,
    snapshot,
    changed,
    /** The same, for what a page did by itself. */
    pageChanged() {
      const sinceTold = Math.max(0, clock.now() - toldAt);
      tellWithin(Math.max(TELLS_AFTER_MS, TELLS_OF_PAGES_EVERY_MS - sinceTold));
    },
    /** At every change, before the window hears of it. */
    onChanged: changes.add,
    tabOf,
    newTabId: () => `tab-${randomUUID()}`,
    /** Whether the tab is still there, with this page. To be asked after every wait. */
    isLive: (tab: InAppBrowserTabRecord, view: BrowserView | null) =>
      view !== null && tab.view === view && state.tabs.includes(tab),
    evaluate,
    addNotice,
    /** What a page wants to open waits for the person. */
    holdPopup(tab: InAppBrowserTabRecord, url: string, from = shownHost(tab)) {
      tab.heldPopups.set(addNotice(tab, { kind: 'popup_blocked', url: url.slice(0, MAX_HELD_URL), from }), url);
    },
    /** Names the local network where a tab first meets it. */
    noteLan(tab: InAppBrowserTabRecord, url: string) {
      const { notice, host } = evaluate(url, 'user_opened');
      if (notice !== 'lan' || !host) return;
      tab.security = 'lan';
      if (tab.lanHostsNoticed.has(host)) return;
      tab.lanHostsNoticed.add(host);
      addNotice(tab, { kind: 'lan_address', host });
    },
    /** The page that is shown stays, so its address comes back. */
    markBlocked(tab: InAppBrowserTabRecord, code: string) {
      if (tab.committed) tab.url = tab.committed.url;
      tab.security = 'blocked';
      tab.blockedCode = code;
      tab.errorCode = null;
    },
    dropEmptyGroups() {
      for (const groupId of state.groups.keys()) {
        if (!state.tabs.some(tab => tab.groupId === groupId)) state.groups.delete(groupId);
      }
    },
    get policy(): BrowserUrlPolicy {
      return policy;
    },
    setPolicy(next: BrowserUrlPolicy) {
      policy = next;
    },
    onTabInput(listener: (input: InAppBrowserTabInput) => void): () => void {
      const remove = inputs.add(listener);
      inputListeners++;
      return () => {
        remove();
        inputListeners--;
      };
    },
    hearsInput: () => inputListeners > 0,
    tellInput: inputs.tell,
  };
}
