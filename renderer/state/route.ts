/** Which page is open. It is kept for each account, so that a restart comes back to it. */
import { sameJson } from '../../shared/json.ts';
import { nullable, type Reader, record, variants } from '../../shared/reading/read.ts';
import { is, text } from '../../shared/reading/values.ts';
import { createStore } from './createStore.ts';
import type { KeptValues } from './kept.ts';

export type Route =
  /** No conversation: a new chat, which gets one with its first message. */
  | { page: 'chat'; conversationId: string | null }
  /** `at`: one of the things of the place, such as a project. */
  | { page: 'place'; id: string; at: string | null }
  | { page: 'settings'; tab: string };

const id = text(512);
const conversationId = nullable(id);
const readPlace: Reader<Place> = record({
  route: variants('page', {
    chat: record({ page: is('chat'), conversationId }),
    place: record({ page: is('place'), id, at: nullable(id) }),
    settings: record({ page: is('settings'), tab: id }),
  }) as Reader<Route>,
  conversationId,
});

interface Place {
  route: Route;
  /** The conversation to which the other pages lead back. */
  conversationId: string | null;
}

const START: Place = { route: { page: 'chat', conversationId: null }, conversationId: null };

export function createRoute(kept: Pick<KeptValues, 'read' | 'write'>) {
  const store = createStore<Place>(START);
  let name: string | null = null;

  function go(route: Route, chat = store.get().conversationId) {
    const next = { route, conversationId: route.page === 'chat' ? route.conversationId : chat };
    if (sameJson(next, store.get())) return;
    store.set(next);
    if (name) kept.write(name, next);
  }
  const openChat = (conversationId: string | null) => go({ page: 'chat', conversationId });

  return {
    get: store.get,
    subscribe: store.subscribe,
    openChat,
    openPlace: (id: string, at: string | null = null) => go({ page: 'place', id, at }),
    openSettings: (tab = 'general') => go({ page: 'settings', tab }),
    /** From any other page to the chat that was open before. */
    backToChat: () => openChat(store.get().conversationId),
    /** What was one chat is another from now on, also for who comes back to it. Null is the new one. */
    moveChat(from: string | null, to: string | null) {
      const { route, conversationId } = store.get();
      if (conversationId !== from) return;
      if (route.page === 'chat') openChat(to);
      else go(route, to);
    },
    /** Where this account was, or the start for somebody new. */
    enter(account: string) {
      name = `place.${account}`;
      store.set(kept.read(name, readPlace) ?? START);
    },
  };
}
