import {
  IN_APP_BROWSER_LIMITS,
  type InAppBrowserTabState,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { browser } from './browserStore.ts';
import { browserWords } from './browserWords.ts';
import { giveToChat } from './givenPages.ts';

const { inAppBrowser } = api;

/** The menu is the system's: the page below would cover ours. */
export function useBrowserMenu(tab: InAppBrowserTabState | null) {
  const t = useWords(browserWords);
  return async () => {
    const isWeb = tab !== null && /^https?:/i.test(tab.url) && !tab.discarded;
    const groupId = tab?.groupId ?? null;
    const hasRoom = browser.get().tabs.length < IN_APP_BROWSER_LIMITS.tabs;
    const items = [
      { id: 'give', label: t.give, enabled: isWeb },
      ...(groupId ? [{ id: 'giveGroup', label: t.giveGroup }] : []),
      { id: 'new', label: t.newTab, enabled: hasRoom, separatorBefore: true },
      { id: 'reopen', label: t.reopen, enabled: hasRoom },
      ...(groupId
        ? [
            { id: 'out', label: t.groupOut, separatorBefore: true },
            { id: 'closeGroup', label: t.groupClose },
          ]
        : []),
      { id: 'settings', label: t.settings, separatorBefore: true },
    ];
    const chosen = await ask(api.contextMenu.popup(items));
    if (isRefusal(chosen)) return;
    if (chosen === 'give' && tab) await giveToChat({ tabId: tab.tabId });
    if (chosen === 'giveGroup' && groupId) await giveToChat({ groupId });
    if (chosen === 'new') await ask(inAppBrowser.openTab());
    if (chosen === 'reopen') await ask(inAppBrowser.reopenClosedTab());
    if (chosen === 'out' && tab) await ask(inAppBrowser.removeFromGroup(tab.tabId));
    if (chosen === 'closeGroup' && groupId) await ask(inAppBrowser.group(groupId, { kind: 'close' }));
    if (chosen === 'settings') route.openSettings('browser');
  };
}
