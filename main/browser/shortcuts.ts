import {
  type BrowserKeys,
  browserShortcutOf,
  type InAppBrowserShortcut,
} from '../../window-contract/browser/browserShortcuts.ts';
import type { BrowserCore } from './browserCore.ts';
import type { InAppBrowserTabRecord } from './browserTab.ts';
import type { Tabs } from './tabs.ts';

export interface ShortcutsOptions {
  core: BrowserCore;
  tabs: Tabs;
  platform: string;
  /** From a page to the window's own, where the address field is. */
  focusWindowPage(): void;
}

export function createShortcuts({ core, tabs, platform, focusWindowPage }: ShortcutsOptions) {
  const { state } = core;
  let isPaneFocused = false;

  function focusAddress() {
    focusWindowPage();
    core.emit({ kind: 'focus_address' });
  }

  /** True when it was done: nobody else gets the key then. */
  function runShortcut(shortcut: InAppBrowserShortcut, tabId: string | null): boolean {
    const current = tabId ?? state.activeTabId;
    const activateAt = (at: number) => {
      const tab = state.tabs[at];
      return !tab || tabs.activateTab(tab.tabId);
    };
    switch (shortcut.action) {
      case 'new_tab':
        // Without room for it, what is typed would take the place of the page that is there.
        if (tabs.openTab({}).ok) focusAddress();
        return true;
      case 'close_tab':
        return current !== null && tabs.closeTab(current);
      case 'focus_address':
        focusAddress();
        return true;
      case 'back':
      case 'forward':
      case 'reload':
        if (current !== null) tabs.command(current, shortcut.action);
        return current !== null;
      case 'stop':
        return current !== null && tabs.command(current, 'stop');
      case 'reopen_closed':
        tabs.reopenClosedTab();
        return true;
      case 'next_tab':
      case 'previous_tab': {
        const { length } = state.tabs;
        if (length === 0) return false;
        const from = Math.max(
          0,
          state.tabs.findIndex(tab => tab.tabId === current),
        );
        return activateAt((from + (shortcut.action === 'next_tab' ? 1 : length - 1)) % length);
      }
      case 'select_index':
        return activateAt(shortcut.index);
      case 'select_last':
        return activateAt(state.tabs.length - 1);
    }
  }

  return {
    runShortcut,
    /** Within a page. Escape is the page's own unless it loads. */
    onPageKey(tab: InAppBrowserTabRecord, keys: BrowserKeys): boolean {
      const shortcut = browserShortcutOf(keys, platform);
      if (!shortcut || (shortcut.action === 'stop' && !tab.loading)) return false;
      return runShortcut(shortcut, tab.tabId);
    },
    /** The window's own page has the focus within the pane of the browser. */
    setKeyboardScope(flag: boolean): true {
      isPaneFocused = flag;
      return true;
    },
    /** Of the window's own page, before it gets them. */
    onWindowKey(keys: BrowserKeys): boolean {
      if (!isPaneFocused) return false;
      const shortcut = browserShortcutOf(keys, platform);
      if (!shortcut || shortcut.action === 'stop' || shortcut.action === 'focus_address') return false;
      return runShortcut(shortcut, null);
    },
  };
}
