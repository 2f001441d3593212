/** The one browser elsewhere that the window watches now, and who has the hand there. */
import type { Hand } from '../../page/slots.ts';
import { isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { barWords } from './barWords.ts';
import type { RemoteSession } from './remoteSession.ts';

interface Watched {
  now: RemoteSession | null;
  /** Why the assistant didn't get its page back. */
  notHandedBack: Refusal | null;
}
export const watchedBrowser = createStore<Watched>({ now: null, notHandedBack: null });

export const activeTab = ({ tabs, activeTabId }: RemoteSession) =>
  tabs.find(({ tabId }) => tabId === activeTabId) ?? null;

const controlOf = ({ now }: Watched) => (now && now.end === null && activeTab(now)?.controlledBy) || null;

async function handBack() {
  const { now } = watchedBrowser.get();
  if (!now || now.activeTabId === null) return;
  const { handBack: ask, readSession } = await import('./asking.ts');
  const { sessionId, activeTabId } = now;
  const answer = await settled(ask(sessionId, activeTabId), async () => {
    const session = await readSession(sessionId);
    if (isRefusal(session)) return null;
    return !session.tabs.find(({ tabId }) => tabId === activeTabId)?.controlledBy?.takenOver;
  });
  watchedBrowser.set(held =>
    held.now?.sessionId === now.sessionId ? { ...held, notHandedBack: isRefusal(answer) ? answer : null } : held,
  );
}

const WAITS = ['confirmation', 'sign_in', 'verification', 'sensitive_field'] as const;

/** Who touches the page takes over, so there is nothing to press for it. */
export function remoteHand(): Hand | null {
  const { now } = watchedBrowser.get();
  const control = controlOf(watchedBrowser.get());
  if (!control) return null;
  const { takenOver, waiting, label } = control;
  // Another computer gives its page back only to who sits there.
  const back = now?.plane === 'desktop' ? {} : { handBack: () => void handBack() };
  if (takenOver) return { who: 'person', doing: 'handBack' in back ? '' : barWords.handBackThere, ...back };
  if (waiting === null) return { who: 'assistant', says: barWords.usesPage, doing: label ?? '' };
  const known = WAITS.find(one => one === waiting);
  return { who: 'waits', doing: known ? barWords[known] : (label ?? ''), ...(waiting !== 'confirmation' && back) };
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
