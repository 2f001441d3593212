/** Whether this computer is cut off. The system's own word is not enough: it also says so where Core still answers. */
import { createListeners } from '../../shared/listeners.ts';
import { createStore } from './createStore.ts';

export interface ConnectionOptions {
  isOnline(): boolean;
  /** Calls back whenever the system changes its mind. */
  onChange(listener: () => void): () => void;
}

export function createConnection({ isOnline, onChange }: ConnectionOptions) {
  const store = createStore({ offline: false });
  const changes = createListeners<[online: boolean]>();
  const set = (offline: boolean) => store.set(held => (held.offline === offline ? held : { offline }));
  const reached = (didAnswer: boolean) => set(!didAnswer && !isOnline());
  let isListed = true;
  return {
    get: store.get,
    subscribe: store.subscribe,
    start: () =>
      onChange(() => {
        if (isOnline()) set(false);
        isListed = true;
        changes.tell(isOnline());
      }),
    /** What depends on the network tries it again, and then tells `reached`. */
    onChanged: changes.add,
    /** For every request to Core that shows whether it can be reached. */
    reached,
    /**
     * The same for the list of chats, which is asked for until it comes. What gave up meanwhile tries it again then: the
     * system knows nothing of a Core that was away, nor of a network that wanted a sign-in of its own.
     */
    listed(didAnswer: boolean): void {
      reached(didAnswer);
      const isBack = didAnswer && !isListed;
      isListed = didAnswer;
      if (isBack && isOnline()) changes.tell(true);
    },
  };
}

export type ConnectionStore = ReturnType<typeof createConnection>;

export const systemConnection: ConnectionOptions = {
  isOnline: () => navigator.onLine,
  onChange(listener) {
    addEventListener('online', listener);
    addEventListener('offline', listener);
    return () => {
      removeEventListener('online', listener);
      removeEventListener('offline', listener);
    };
  },
};
