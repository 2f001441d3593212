/** Begins and ends to watch a browser elsewhere. */
import { orNull, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { closeSession, readSession, sessionOfChat } from './asking.ts';
import { afterNews, type RemoteSession, remoteSessionOf } from './remoteSession.ts';
import { watchedBrowser } from './watched.ts';

/** A view shows a session that the person opened, or whichever the run of a chat works in. */
const ofSession = orNull(record({ sessionId: text(200) }));
const ofChat = orNull(record({ chat: text(512) }));

async function find(ref: unknown) {
  const sessionId = ofSession(ref)?.sessionId;
  if (sessionId !== undefined) return readSession(sessionId);
  const answer = await sessionOfChat(ofChat(ref)?.chat ?? '');
  return isRefusal(answer) ? answer : answer.found;
}

let turn = 0;
let before: RemoteSession | null = null;

/** Tells whether there is nothing to watch any more. */
export async function watchBrowser(ref: unknown): Promise<Refusal | { isGone: boolean }> {
  const mine = ++turn;
  const session = await find(ref);
  if (session === null) return { isGone: true };
  if (isRefusal(session)) return session.status === 404 ? { isGone: true } : session;
  if (mine === turn) {
    watchedBrowser.set({ now: remoteSessionOf(session, before), notHandedBack: null });
    await ask(api.browserElsewhere.watch(session.sessionId));
  }
  return { isGone: false };
}
export function leaveBrowser() {
  turn++;
  const { now } = watchedBrowser.get();
  if (now === null) return;
  before = { ...now, frames: new Map() };
  watchedBrowser.set({ now: null, notHandedBack: null });
  void ask(api.browserElsewhere.watch(null));
}
// The next page of the window would hear of it, and show nothing.
addEventListener('pagehide', leaveBrowser);

api.browserElsewhere.onEvent(news =>
  watchedBrowser.set(held => {
    const next = held.now && afterNews(held.now, news);
    return next === held.now ? held : { ...held, now: next };
  }),
);

/** A browser that the person opened ends with its tab; that of a run goes on without a viewer. */
export function endOwnBrowser(ref: unknown) {
  const sessionId = ofSession(ref)?.sessionId;
  if (sessionId !== undefined) void ask(closeSession(sessionId));
}
