/** What goes along with the next message of a chat, a thing for each chat. */
import { createStore } from '../state/createStore.ts';

export function createAlongNext<What>() {
  /** `isLeft`: the message is on its way. */
  const store = createStore<ReadonlyMap<string, { what: What; isLeft: boolean }>>(new Map());
  function put(chat: string, held: { what: What; isLeft: boolean } | null) {
    store.set(before => {
      const chats = new Map(before);
      if (held) chats.set(chat, held);
      else chats.delete(chat);
      return chats;
    });
  }
  /** Does so where the message has left, or where it has not. */
  const where = (isLeft: boolean, act: (chat: string, what: What) => void) => (chat: string) => {
    const held = store.get().get(chat);
    if (held?.isLeft === isLeft) act(chat, held.what);
  };
  return {
    get: store.get,
    subscribe: store.subscribe,
    of(chat: string): What | null {
      const held = store.get().get(chat);
      return held && !held.isLeft ? held.what : null;
    },
    add: (chat: string, what: What): void => put(chat, { what, isLeft: false }),
    drop: (chat: string): void => put(chat, null),
    /** The message leaves, and takes it along. */
    leave(chat: string): What | null {
      const what = this.of(chat);
      if (what !== null) put(chat, { what, isLeft: true });
      return what;
    },
    sent: where(true, chat => put(chat, null)),
    giveBack: where(true, (chat, what) => put(chat, { what, isLeft: false })),
    move(from: string, to: string): void {
      const held = store.get().get(from);
      if (!held) return;
      put(from, null);
      put(to, held);
    },
    clear: (): void => store.set(new Map()),
  };
}
