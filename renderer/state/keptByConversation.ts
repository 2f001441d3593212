/** Something small that the window remembers of each conversation, for whoever is signed in, and over a restart. */
import type { Cancel, Clock } from '../../shared/clock.ts';
import { type Reader, readable, to, where } from '../../shared/reading/read.ts';
import { createStore } from './createStore.ts';
import type { KeptValues } from './kept.ts';

/** Stands for the new chat, which has no conversation yet. */
export const NEW_CHAT = '';

const MOST = 200;
const WRITE_AFTER_MS = 300;

export interface KeptByConversationOptions<T> {
  name: string;
  read: Reader<T>;
  kept: Pick<KeptValues, 'read' | 'write'>;
  clock: Clock;
}

export type KeptByConversation<T> = ReturnType<typeof createKeptByConversation<T>>;

export function createKeptByConversation<T>({ name, read, kept, clock }: KeptByConversationOptions<T>) {
  const entry: Reader<[string, T]> = (sent: unknown) => {
    const [id, value] = Array.isArray(sent) ? sent : [];
    const known = read(value);
    return typeof id === 'string' && known !== undefined ? [id, known] : undefined;
  };
  const entries = to(
    where(readable(entry), list => list.length > 0),
    list => new Map(list),
  );
  const store = createStore<ReadonlyMap<string, T>>(new Map());
  let place: string | null = null;
  let cancelWriting: Cancel | null = null;

  function flush() {
    if (!cancelWriting) return;
    cancelWriting();
    cancelWriting = null;
    if (place === null) return;
    const newest = [...store.get()].slice(-MOST);
    kept.write(place, newest.length > 0 ? newest : undefined);
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    of: (conversationId: string): T | undefined => store.get().get(conversationId),

    /** Undefined forgets it. */
    set(conversationId: string, value: T | undefined) {
      if (store.get().get(conversationId) === value) return;
      store.set(held => {
        const next = new Map(held);
        next.delete(conversationId);
        if (value !== undefined) next.set(conversationId, value);
        return next;
      });
      cancelWriting ??= clock.after(WRITE_AFTER_MS, flush);
    },

    /** What this account left. */
    enter(account: string) {
      place = `${name}.${account}`;
      store.set(kept.read(place, entries) ?? new Map());
    },

    /** Writes at once what would be written soon. */
    flush,
  };
}
