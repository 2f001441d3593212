/** Whose tabs and sites these are: everything of one account goes when another signs in, or nobody does. */
import type { BrowserCore } from './browserCore.ts';
import type { OperatorPolicy } from './operatorPolicy.ts';
import type { Pages } from './pages.ts';
import { readSavedTabs, savedTabs, tabsKeyOf } from './savedTabs.ts';

export interface BrowserAccountOptions {
  core: BrowserCore;
  pages: Pages;
  /** It may throw. */
  accountKey(): string | null;
  store: { get(key: string): unknown; set(key: string, value: unknown): void };
  operatorPolicy: OperatorPolicy;
  /** Forgets what the sites of this account stored in memory. */
  wipeMemory(account: string | null): void;
}

/** Pages alter the list often, and some without end; the file is written once for all of it. */
const SAVES_AFTER_MS = 1_000;
const SAVES_EVERY_MS = 15_000;

export type BrowserAccount = ReturnType<typeof createBrowserAccount>;

export function createBrowserAccount(options: BrowserAccountOptions) {
  const { core, pages, store, operatorPolicy } = options;
  const { state, clock } = core;
  /** The stored user is still the one who left. */
  let hasEnded = false;
  let stopWaiting: (() => void) | null = null;
  let savedAt = Number.NEGATIVE_INFINITY;

  function currentKey(): string | null {
    if (hasEnded) return null;
    try {
      return options.accountKey();
    } catch {
      return null;
    }
  }

  function dropWaiting() {
    stopWaiting?.();
    stopWaiting = null;
  }
  function persistNow() {
    dropWaiting();
    savedAt = clock.now();
    // Theirs, also where somebody else is signed in by now.
    if (!state.account) return;
    store.set(tabsKeyOf(state.account), state.settings.persistSession ? savedTabs(state) : null);
  }

  /** Before an account leaves. */
  function persistWaiting() {
    if (stopWaiting) persistNow();
  }

  function restore() {
    if (!state.account || !state.settings.persistSession) return;
    const saved = readSavedTabs(store.get(tabsKeyOf(state.account)), core.newTabId);
    if (!saved) return;
    Object.assign(state, { ...saved, tabs: [...saved.tabs], groups: new Map(saved.groups) });
  }

  function forgetTabs() {
    for (const tab of state.tabs) pages.destroyView(tab);
    Object.assign(state, { tabs: [], closed: [], activeTabId: null });
    state.groups.clear();
    pages.syncAttachment();
  }

  function enter(account: string | null) {
    state.account = account;
    restore();
    operatorPolicy.forget();
    void operatorPolicy.refresh();
  }

  /** Begins everything that reads or alters tabs. `hasLeft`: also who has no name here, as nobody has, is gone. */
  function ensureAccount({ hasLeft = false } = {}) {
    const key = currentKey();
    const before = state.account;
    if (key === before && !hasLeft) return;
    if (before === undefined) return enter(key);
    persistWaiting();
    forgetTabs();
    void pages.closed().then(() => options.wipeMemory(before));
    enter(key);
    core.changed();
  }

  core.onChanged(() => {
    void operatorPolicy.refreshIfMissing();
    const sinceSaved = Math.max(0, clock.now() - savedAt);
    stopWaiting ??= clock.after(Math.max(SAVES_AFTER_MS, SAVES_EVERY_MS - sinceSaved), persistNow);
  });

  return {
    ensureAccount,
    persistNow,
    forgetTabs,
    /** What has changed so far is not to be written any more. */
    dropWaiting,
    /** The session is over, though its user may still be stored. Nobody is signed in until the next identity came. */
    sessionEnded() {
      persistWaiting();
      hasEnded = true;
      ensureAccount({ hasLeft: true });
    },
    /** Called while the change is still being stored. */
    identityChanged() {
      queueMicrotask(() => {
        hasEnded = false;
        if (state.account !== undefined) ensureAccount();
      });
    },
  };
}
