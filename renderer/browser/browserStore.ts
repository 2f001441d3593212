/** The tabs of the in-app browser, as the main process tells of them, and what is done with them. */
import { createListeners } from '../../shared/listeners.ts';
import { onOneLine } from '../../shared/shownText.ts';
import type {
  InAppBrowserControlAction,
  InAppBrowserEvent,
  InAppBrowserOpenResult,
  InAppBrowserSnapshot,
  InAppBrowserTabState,
} from '../../window-contract/browser/inAppBrowserContracts.ts';
import { DEFAULT_IN_APP_BROWSER_SETTINGS } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { dropView, openView } from '../page/openView.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

/** There is one browser, whichever chat it stands beside. */
export const BROWSER = 'browser';

/** The view for what runs on this computer. Where no feature offers it, the browser says that it can't show that. */
export const PREVIEW = 'preview';

const NOTHING: InAppBrowserSnapshot = {
  revision: -1,
  tabs: [],
  activeTabId: null,
  groups: [],
  settings: { ...DEFAULT_IN_APP_BROWSER_SETTINGS },
  partitionMode: 'memory',
};

export const browser = createStore<InAppBrowserSnapshot>(NOTHING);
const NONE_REFUSED = { tabId: '', shown: '', typed: '', code: '' };
/** What the person typed last and did not get, until the tab shows another page than then. */
export const refusedAddress = createStore(NONE_REFUSED);
export const forgetRefused = () => refusedAddress.set(NONE_REFUSED);

const addressAsked = createListeners();
/** The shortcut for the address field was pressed, within a page or beside it. */
export const onAddressAsked = addressAsked.add;
export const askForAddress = addressAsked.tell;

const others = createListeners<[Exclude<InAppBrowserEvent, { kind: 'snapshot' | 'focus_address' }>]>();
export const onBrowserEvent = others.add;

const met = new Set<string>();
/** Only who has just opened a tab is about to write its address: true once for each, and for none that was there before. */
export function isJustOpened(tabId: string): boolean {
  const isNew = !met.has(tabId);
  met.add(tabId);
  return isNew;
}

function take(snapshot: InAppBrowserSnapshot) {
  const before = browser.get();
  if (snapshot.revision < before.revision) return;
  if (before === NOTHING) for (const { tabId } of snapshot.tabs) met.add(tabId);
  browser.set(snapshot);
  const { tabId, shown } = refusedAddress.get();
  if (tabId !== '' && snapshot.tabs.find(tab => tab.tabId === tabId)?.url !== shown) forgetRefused();
  // With its last tab the browser goes.
  if (before.tabs.length > 0 && snapshot.tabs.length === 0) dropView(BROWSER, BROWSER);
}

api.inAppBrowser.onEvent(event => {
  if (event.kind === 'snapshot') take(event.snapshot);
  else if (event.kind === 'focus_address') addressAsked.tell();
  else others.tell(event);
});

/** For a page that opens after the tabs were told of. */
export async function readBrowser(): Promise<void> {
  const snapshot = await ask(api.inAppBrowser.snapshot());
  if (!isRefusal(snapshot)) take(snapshot);
}

export const activeTab = ({ tabs, activeTabId }: InAppBrowserSnapshot): InAppBrowserTabState | null =>
  tabs.find(({ tabId }) => tabId === activeTabId) ?? null;

/** Pages name themselves: what nobody can see is no name. */
export const pageName = ({ title, host }: Pick<InAppBrowserTabState, 'title' | 'host'>): string | null =>
  onOneLine(title).trim() || host;

/** The page in which this run waits for the person's yes. Where there may be several, nobody can tell which one is meant. */
export function askingTab({ tabs }: InAppBrowserSnapshot, runId: string | null): InAppBrowserTabState | null {
  const asking = tabs.filter(({ controlled }) => controlled?.state === 'confirm' && controlled.runId === runId);
  return runId !== null && asking.length === 1 ? asking[0]! : null;
}

/** Beside what is open now. Without an address it shows what is there, or a blank tab; '' is one more blank tab. */
export async function openBrowser(url?: string): Promise<InAppBrowserOpenResult | null> {
  await readBrowser();
  const isNeeded = url !== undefined || browser.get().tabs.length === 0;
  const opened = isNeeded ? await ask(api.inAppBrowser.openTab(url === undefined ? {} : { url })) : null;
  if (opened && isRefusal(opened)) return null;
  if (!opened || (opened.ok && opened.tabId !== null)) openView(BROWSER, BROWSER);
  return opened;
}

export const control = (action: InAppBrowserControlAction, { tabId }: Pick<InAppBrowserTabState, 'tabId'>) =>
  void ask(api.inAppBrowser.control({ action, tabId }));
