import { lazy } from 'react';
import { IN_APP_BROWSER_LIMITS } from '../../window-contract/browser/inAppBrowserContracts.ts';
import { BrowserIcon } from '../design/icons.tsx';
import { asks } from '../page/asks.ts';
import { hasRunner } from '../page/hasRunner.ts';
import { openHome, panes } from '../page/openView.ts';
import type { Hand, Offers } from '../page/slots.ts';
import { session } from '../state/stores.ts';
import { activeTab, BROWSER, browser, control, openBrowser, pageName } from './browserStore.ts';
import { browserWords } from './browserWords.ts';
import { barWords } from './elsewhere/barWords.ts';
import { BROWSER_ELSEWHERE, OWN_BROWSER } from './elsewhere/kinds.ts';
import { remoteHand, watchRemoteHand } from './elsewhere/watched.ts';
import './followChats.ts';
import { GivenChips, GivenNote } from './GivenChips.tsx';
import { givenPages, givenWithMessages, giveToChat, givings, isAnyGiven } from './givenPages.ts';

/** In a word, what a run waits for. */
const askedBy = (runId: string | null) =>
  asks.get().list.find(one => runId !== null && one.runId === runId && one.what)?.what;

/** Who has the hand in the tab that is in sight. */
function hand(): Hand | null {
  const tab = activeTab(browser.get());
  if (!tab?.controlled) return null;
  const { state, label, hint, runId } = tab.controlled;
  const doing = hint ? browserWords.hint : (label ?? '');
  const act = (action: Parameters<typeof control>[0]) => () => control(action, tab);
  switch (state) {
    case 'taken_over':
      return { who: 'person', doing: '', handBack: act('handback'), end: act('end') };
    case 'handoff':
      return { who: 'waits', doing, isSignIn: true, handBack: act('handback'), end: act('end') };
    case 'confirm':
      return { who: 'waits', doing: askedBy(runId) ?? doing, stop: act('stop'), takeOver: act('takeover') };
    default:
      return { who: 'assistant', says: barWords.usesPage, doing, stop: act('stop'), takeOver: act('takeover') };
  }
}

function title() {
  const tab = activeTab(browser.get());
  return (tab && pageName(tab)) || browserWords.browser;
}

/** Tells only of what stands outside the browser's own place: its tab, and who has the hand. */
function watch(changed: () => void) {
  let told = '';
  const look = () => {
    const tab = activeTab(browser.get());
    const asked = tab?.controlled && askedBy(tab.controlled.runId);
    const now = JSON.stringify([tab?.title, tab?.host, tab?.tabId, tab?.url === '', tab?.controlled, asked]);
    if (now !== told) changed();
    told = now;
  };
  const stops = [browser.subscribe(look), asks.subscribe(look)];
  return () => stops.forEach(stop => void stop());
}

/** Then one more page is meant, else those that there are. */
const isHere = () => panes.of(openHome()).tabs.some(({ kind }) => kind === BROWSER);

// Hardly anybody needs it at once.
session.onSignedIn(() => void import('./elsewhere/tabGrants.ts'));

export const offers: Offers = {
  views: [
    {
      kind: BROWSER,
      icon: BrowserIcon,
      wish: 680,
      title,
      hand,
      watch,
      Body: lazy(async () => ({ default: (await import('./BrowserBody.tsx')).BrowserBody })),
      Tools: lazy(async () => ({ default: (await import('./BrowserTools.tsx')).BrowserTools })),
      Tabs: lazy(async () => ({ default: (await import('./TabStrip.tsx')).TabStrip })),
      add: {
        at: 0,
        words: browserWords.browser,
        ...(hasRunner && { about: browserWords.lookTogether }),
        isFull: () => isHere() && browser.get().tabs.length >= IN_APP_BROWSER_LIMITS.tabs && browserWords.noRoom,
        async ref() {
          await openBrowser(isHere() ? '' : undefined);
          return null;
        },
      },
    },
    {
      kind: BROWSER_ELSEWHERE,
      icon: BrowserIcon,
      wish: 680,
      title: () => browserWords.elsewhere,
      hand: remoteHand,
      watch: watchRemoteHand,
      close: of => void import('./elsewhere/watching.ts').then(({ endOwnBrowser }) => endOwnBrowser(of)),
      Body: lazy(async () => ({ default: (await import('./elsewhere/RemoteBody.tsx')).RemoteBody })),
    },
    {
      kind: OWN_BROWSER,
      icon: BrowserIcon,
      wish: 560,
      title: () => browserWords.ownBrowser,
      Body: lazy(async () => ({ default: (await import('./elsewhere/OwnBrowserPicture.tsx')).OwnBrowserPicture })),
    },
  ],
  starts: [
    {
      id: 'website',
      icon: BrowserIcon,
      words: browserWords.aWebsite,
      about: () => browserWords.youWatch,
      isThere: () => hasRunner,
      run: () => void openBrowser(),
    },
  ],
  attachments: [
    {
      id: 'browser-pages',
      icon: BrowserIcon,
      words: browserWords.pageHere,
      choose(chat) {
        void giveToChat({ tabId: activeTab(browser.get())?.tabId ?? '' }, chat);
      },
      Chips: GivenChips,
      Note: GivenNote,
      ...givenWithMessages,
      isThere: () => isAnyGiven() || /^https?:/i.test(activeTab(browser.get())?.url ?? ''),
      watch(changed) {
        const stops = [watch(changed), givenPages.subscribe(changed), givings.subscribe(changed)];
        return () => stops.forEach(stop => void stop());
      },
    },
  ],
  settings: [
    {
      id: 'browser',
      group: 'computer',
      icon: BrowserIcon,
      words: browserWords.browser,
      Page: lazy(async () => ({ default: (await import('./BrowserPage.tsx')).BrowserPage })),
    },
  ],
};
