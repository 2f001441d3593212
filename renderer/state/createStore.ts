import { useSyncExternalStore } from 'react';

export interface Store<S> {
  get(): S;
  /** The same object again tells nobody. */
  set(next: S | ((state: S) => S)): void;
  subscribe(listener: () => void): () => void;
}

export function createStore<S extends object>(initial: S): Store<S> {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    set(next) {
      const before = state;
      state = typeof next === 'function' ? next(state) : next;
      if (state !== before) for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      const own = () => listener();
      listeners.add(own);
      return () => void listeners.delete(own);
    },
  };
}

/** `select` gives a part of the state as it is there: an object made anew at each call would render for ever. */
export function useStore<S, T>(store: Pick<Store<S>, 'get' | 'subscribe'>, select: (state: S) => T): T {
  const read = () => select(store.get());
  return useSyncExternalStore(store.subscribe, read, read);
}
