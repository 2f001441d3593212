/** What pages want beyond themselves: further windows and files. Both wait for the person. */
import { passedSince } from '../../shared/clock.ts';
import { onOneLine } from '../../shared/shownText.ts';
import type { InAppBrowserNotice } from '../../window-contract/browser/inAppBrowserContracts.ts';
import type { NoticeAction } from '../../window-contract/requests/browser.ts';
import type { PageDownload, Partition } from '../shared/platform/partition.ts';
import type { BrowserCore } from './browserCore.ts';
import { hostOf, type InAppBrowserTabRecord, pageOf, shownHost } from './browserTab.ts';
import type { OpenTab, Tabs } from './tabs.ts';

/** As long as the engine takes an input for the reason of what a page does. */
export const POPUP_GESTURE_WINDOW_MS = 5_000;
const MAX_POPUP_URL = 2_048;
const MAX_DOWNLOAD_URL = 4_096;
const MAX_FILE_NAME = 200;

export interface PopupsOptions {
  core: BrowserCore;
  tabs: Tabs;
  /** Lets the page's next download from there through. Answers what takes that back. */
  passDownloadOnce: Partition['passDownloadOnce'];
}

export function createPopups({ core, tabs, passDownloadOnce }: PopupsOptions) {
  const { state, changed, tabOf, clock } = core;

  function openFrom(opener: InAppBrowserTabRecord, url: string, as: Omit<OpenTab, 'url' | 'afterTabId'>) {
    const opened = tabs.open({ url, ...as, afterTabId: opener.tabId });
    if (opened.ok) return;
    core.addNotice(opener, { kind: 'navigation_blocked', url: url.slice(0, MAX_POPUP_URL), code: opened.code });
    changed();
  }

  return {
    onWindowOpen(tab: InAppBrowserTabRecord, { url, disposition }: { url: string; disposition: string }) {
      if (passedSince(clock, tab.lastUserInputAt) <= POPUP_GESTURE_WINDOW_MS) {
        // One for each input.
        tab.lastUserInputAt = 0;
        const { groupId, openedBy } = tab;
        openFrom(tab, url, {
          groupId,
          openedBy: groupId === null ? 'user' : openedBy,
          background: disposition === 'background-tab',
        });
        return;
      }
      core.holdPopup(tab, url);
      core.pageChanged();
    },

    /** True lets it go on. */
    onWillDownload({ address, name, bytes, pageId }: PageDownload): boolean {
      const tab = pageId === null ? null : state.tabs.find(one => pageOf(one)?.id === pageId);
      if (!tab) return false;
      core.addNotice(tab, {
        kind: 'download_blocked',
        url: address.slice(0, MAX_DOWNLOAD_URL),
        filename: onOneLine(name).slice(0, MAX_FILE_NAME),
        totalBytes: bytes > 0 && Number.isFinite(bytes) ? bytes : null,
        from: hostOf(address) ?? shownHost(tab),
      });
      core.pageChanged();
      return false;
    },

    resolveNotice(tabId: string, noticeId: string, action: NoticeAction): boolean {
      const tab = tabOf(tabId);
      const notice = tab?.notices.find(({ id }) => id === noticeId);
      if (!tab || !notice) return false;
      tab.notices = tab.notices.filter(one => one !== notice);
      const held = tab.heldPopups.get(noticeId);
      tab.heldPopups.delete(noticeId);
      if (action === 'allow' && notice.kind === 'popup_blocked') {
        openFrom(tab, held ?? notice.url, { openedBy: 'user', groupId: null });
      }
      if (action === 'download' && notice.kind === 'download_blocked') download(tab, notice);
      changed();
      return true;
    },
  };

  function download(
    tab: InAppBrowserTabRecord,
    { id: _id, ...held }: Extract<InAppBrowserNotice, { kind: 'download_blocked' }>,
  ) {
    const page = pageOf(tab);
    if (!page) return;
    const { url } = held;
    tab.allowedDownloads.get(url)?.();
    const takeBack = passDownloadOnce(page.id, url, () => {
      if (!state.tabs.includes(tab)) return;
      core.addNotice(tab, { ...held, hasFailed: true });
      changed();
    });
    tab.allowedDownloads.set(url, takeBack);
    try {
      page.downloadURL(url);
    } catch {
      takeBack();
      tab.allowedDownloads.delete(url);
    }
  }
}
