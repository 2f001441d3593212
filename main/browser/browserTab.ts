import type { WebContentsView } from 'electron';
import {
  type BrowserUrlPolicy,
  type BrowserUrlTier,
  evaluateBrowserUrl,
} from '../../core-contracts/browser/browserUrlPolicy.ts';
import { CoalescedFlight } from '../../shared/coalescedFlight.ts';
import { Latest } from '../../shared/latest.ts';
import {
  type InAppBrowserFavicon,
  type InAppBrowserTabState,
  securityOfUrl,
} from '../../window-contract/browser/inAppBrowserContracts.ts';

export type BrowserView = WebContentsView;
export type BrowserPage = BrowserView['webContents'];

/** The `errorCode` of a page that hangs. */
export const UNRESPONSIVE = 'unresponsive';

/** What this process knows of a tab. */
export interface InAppBrowserTabRecord
  extends Omit<InAppBrowserTabState, 'host' | 'canGoBack' | 'canGoForward' | 'discarded' | 'favicon'> {
  /** Null while it is discarded. */
  view: BrowserView | null;
  lanHostsNoticed: Set<string>;
  /** 0 for none, and once a pop-up has used it up. */
  lastUserInputAt: number;
  /** Takes back what lets the next download from an address through. */
  allowedDownloads: Map<string, () => void>;
  /** The whole addresses of held pop-ups, by their notice. */
  heldPopups: Map<string, string>;
  favicon: { host: string; value: InAppBrowserFavicon } | null;
  /** The page that the tab shows, whatever it is on its way to. */
  committed: Pick<InAppBrowserTabState, 'url' | 'security'> | null;
  /** The notices that were there before it. */
  olderNotices: ReadonlySet<string>;
  /** The page has brought up the preview, and nobody has touched it since. */
  hasUsedPreview: boolean;
  /** Reads its icon, however often the page changes it. */
  iconReads: CoalescedFlight;
  /** Of the loads that this process began. */
  loads: Latest;
  isHostLoading: boolean;
}

export function newTab(
  tabId: string,
  { url = '', openedBy, groupId }: Pick<InAppBrowserTabState, 'openedBy' | 'groupId'> & { url?: string },
): InAppBrowserTabRecord {
  return {
    tabId,
    url,
    title: '',
    loading: false,
    progress: 0,
    security: securityOfUrl(url, false),
    blockedCode: null,
    errorCode: null,
    httpStatus: null,
    groupId,
    openedBy,
    controlled: null,
    notices: [],
    view: null,
    lanHostsNoticed: new Set(),
    lastUserInputAt: 0,
    allowedDownloads: new Map(),
    heldPopups: new Map(),
    favicon: null,
    committed: null,
    olderNotices: new Set(),
    hasUsedPreview: false,
    iconReads: new CoalescedFlight(),
    loads: new Latest(),
    isHostLoading: false,
  };
}

export const isWebAddress = (url: string) => /^https?:/i.test(url);
export const hostOf = (url: string): string | null => (URL.canParse(url) ? new URL(url).hostname || null : null);
/** Whose page is shown, whatever the tab is on its way to. */
export const shownHost = ({ committed, url }: Pick<InAppBrowserTabRecord, 'committed' | 'url'>) =>
  hostOf(committed?.url ?? url) ?? '';

/** Null while the tab has no page, or one that is gone. */
export function pageOf({ view }: Pick<InAppBrowserTabRecord, 'view'>): BrowserPage | null {
  const page = view?.webContents;
  return page && !page.isDestroyed() ? page : null;
}

/** What the assistant opened or works in is held to what it may open. */
export const tierOf = ({ openedBy, controlled }: Pick<InAppBrowserTabRecord, 'openedBy' | 'controlled'>) =>
  (openedBy === 'vesk' || controlled ? 'vesk_driven' : 'user_opened') satisfies BrowserUrlTier;

export const isLanUrl = (url: string, policy: BrowserUrlPolicy) =>
  evaluateBrowserUrl(url, { tier: 'user_opened', policy }).notice === 'lan';

export function historyOf(page: BrowserPage | null): { canGoBack: boolean; canGoForward: boolean } {
  try {
    if (page && !page.isDestroyed()) {
      const { navigationHistory } = page;
      return { canGoBack: navigationHistory.canGoBack(), canGoForward: navigationHistory.canGoForward() };
    }
  } catch {
    // It went in this moment.
  }
  return { canGoBack: false, canGoForward: false };
}

export function tabState(tab: InAppBrowserTabRecord): InAppBrowserTabState {
  const { tabId, url, title, loading, progress, security, blockedCode, errorCode, httpStatus, groupId, openedBy } = tab;
  const host = hostOf(url);
  return {
    tabId,
    url,
    title,
    host,
    loading,
    progress,
    security,
    blockedCode,
    errorCode,
    httpStatus,
    groupId,
    openedBy,
    ...historyOf(pageOf(tab)),
    controlled: tab.controlled && { ...tab.controlled },
    discarded: tab.view === null,
    notices: tab.notices.map(notice => ({ ...notice })),
    favicon: tab.favicon && tab.favicon.host === host ? tab.favicon.value : null,
  };
}
