/** The one browser elsewhere that the window watches now, and who has the hand there. */
import type { Hand } from '../../page/slots.ts';
import { createStore } from '../../state/createStore.ts';
import { barWords } from './barWords.ts';
import type { RemoteSession } from './remoteSession.ts';

export const watchedBrowser = createStore<{ now: RemoteSession | null }>({ now: null });

export const activeTab = ({ tabs, activeTabId }: RemoteSession) =>
  tabs.find(({ tabId }) => tabId === activeTabId) ?? null;

const controlOf = ({ now }: { now: RemoteSession | null }) =>
  (now && now.end === null && activeTab(now)?.controlledBy) || null;

/** Who touches the page takes over, so there is nothing to press for it. */
export function remoteHand(): Hand | null {
  const control = controlOf(watchedBrowser.get());
  if (!control) return null;
  const { takenOver, waiting, label } = control;
  if (takenOver) return { who: 'person', doing: '' };
  return waiting ? { who: 'waits', doing: barWords[waiting] } : { who: 'assistant', doing: label ?? '' };
}

/** Not with each picture. */
export function watchRemoteHand(changed: () => void) {
  let told = controlOf(watchedBrowser.get());
  return watchedBrowser.subscribe(() => {
    const control = controlOf(watchedBrowser.get());
    if (JSON.stringify(control) !== JSON.stringify(told)) changed();
    told = control;
  });
}
