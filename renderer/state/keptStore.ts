/** Small things that the window remembers about how it is used. */
import type { Reader } from '../../shared/reading/read.ts';
import { createStore } from './createStore.ts';
import { keptValues } from './kept.ts';

/** A store whose state is kept over a restart. */
export function createKeptStore<S extends object>(name: string, read: Reader<S>, initial: S) {
  const store = createStore<S>(keptValues.read(name, read) ?? initial);
  store.subscribe(() => keptValues.write(name, store.get()));
  return store;
}
