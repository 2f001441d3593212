/** The window's one set of stores, and what moves between them. */
import { every, passedSince, systemClock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import { optional, record } from '../../shared/reading/read.ts';
import { is } from '../../shared/reading/values.ts';
import { api, type Refusal } from './bridge.ts';
import { takeOver } from './carried.ts';
import { createConnection, systemConnection } from './connection.ts';
import { createConversations } from './conversations.ts';
import { keptValues } from './kept.ts';
import { createKeptByConversation } from './keptByConversation.ts';
import { beginAnew, endedBefore, forgetEnded } from './newPage.ts';
import { createRoute } from './route.ts';
import { createSession } from './session.ts';
import { createSettings } from './settings.ts';

export const settings = createSettings({
  api,
  kept: keptValues,
  systemLanguage: globalThis.navigator?.language ?? 'en',
});
export const connection = createConnection(systemConnection);
export const session = createSession({ api, ended: endedBefore(), beginAnew });
export const route = createRoute(keptValues);
/** The chat that somebody looks at, unless they do something else. */
export const inSight = (): string | null => {
  const { route: now } = route.get();
  return now.page === 'chat' && document.visibilityState === 'visible' ? now.conversationId : null;
};
const flag = optional(is(true));
const readOwnView = record({ pinned: flag, isNew: flag });
const ownView = createKeptByConversation({ name: 'view', read: readOwnView, kept: keptValues, clock: systemClock });
export const conversations = createConversations({
  api,
  ownView,
  reached: connection.listed,
  isInSight: id => id === inSight(),
});

const REFRESH_MS = 60_000;
const AT_MOST_EVERY_MS = 5_000;

const looks = createListeners<[isBack: boolean]>();
/**
 * What is in sight may be changed on another device, and nobody tells this window. So it is read again when the person comes
 * back to the window, `isBack`, and once in a while as long as that stands in front. Pages use `useFresh`.
 */
export const onLookAgain = looks.add;

/**
 * Something could not be read. Where Core is away, the list of chats learns it at once: it is asked for until it comes, and
 * then whatever failed is read again.
 */
export function notRead({ status = 500 }: Refusal): void {
  const isHere = session.get().phase === 'signedIn' && conversations.get().failure === null;
  if (isHere && status >= 500) void conversations.load();
}

export function startStores(): () => void {
  const isSignedIn = () => session.get().phase === 'signedIn';
  let lookedAt = 0;
  const lookAgain = (isBack: boolean) => {
    if (!isSignedIn() || document.visibilityState !== 'visible') return;
    void session.refresh();
    void conversations.refresh();
    if (passedSince(systemClock, lookedAt) < AT_MOST_EVERY_MS) return;
    lookedAt = systemClock.now();
    looks.tell(isBack);
  };
  session.onSignedIn(account => {
    ownView.enter(account);
    route.enter(account);
    forgetEnded();
    void takeOver(account);
    void conversations.load();
  });
  const stops = [
    connection.onChanged(() => {
      if (!isSignedIn()) return;
      void conversations.load();
      // What is in sight shows how things stand, or says that it is old.
      looks.tell(false);
    }),
    settings.start(),
    connection.start(),
    conversations.start(),
    session.start(),
    every(systemClock, REFRESH_MS, () => lookAgain(false)),
  ];
  const comeBack = () => lookAgain(true);
  addEventListener('focus', comeBack);
  addEventListener('pagehide', ownView.flush);
  return () => {
    removeEventListener('focus', comeBack);
    removeEventListener('pagehide', ownView.flush);
    for (const stop of stops.splice(0)) stop();
  };
}
