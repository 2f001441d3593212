/** Chats whose next message VeskBrell is to keep in view as a task. */
import { createStore } from '../state/createStore.ts';

interface NextTasks {
  /** Who keeps them; null where nobody does. */
  agentId: string | null;
  /** `left`: the message is on its way. */
  chats: ReadonlyMap<string, 'next' | 'left'>;
}

const store = createStore<NextTasks>({ agentId: null, chats: new Map() });
function put(chat: string, state: 'next' | 'left' | null) {
  store.set(held => {
    const chats = new Map(held.chats);
    if (state) chats.set(chat, state);
    else chats.delete(chat);
    return { ...held, chats };
  });
}
const is = (chat: string, state: 'next' | 'left') => store.get().chats.get(chat) === state;

export const nextTasks = {
  get: store.get,
  subscribe: store.subscribe,
  /** Somebody else is signed in, or their agent does something else now. */
  keptBy: (agentId: string | null): void =>
    store.set(held => (held.agentId === agentId ? held : { agentId, chats: new Map() })),
  add: (chat: string): void => put(chat, 'next'),
  drop: (chat: string): void => put(chat, null),
  /** The message leaves. Gives the agent that keeps it, where one is to. */
  leave(chat: string): string | null {
    if (!is(chat, 'next')) return null;
    put(chat, 'left');
    return store.get().agentId;
  },
  sent: (chat: string): void => void (is(chat, 'left') && put(chat, null)),
  giveBack: (chat: string): void => void (is(chat, 'left') && put(chat, 'next')),
  move(from: string, to: string): void {
    const state = store.get().chats.get(from);
    if (!state) return;
    put(from, null);
    put(to, state);
  },
};
