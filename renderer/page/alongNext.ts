/** What goes along with a message, a thing for each bag. */
import { createStore } from '../state/createStore.ts';

export function createAlongNext<What>() {
  const store = createStore<ReadonlyMap<string, What>>(new Map());
  return {
    get: store.get,
    subscribe: store.subscribe,
    /** Of all bags of a message, the one that was chosen last. */
    in: (bags: readonly string[]): What | null => bags.map(bag => store.get().get(bag)).findLast(Boolean) ?? null,
    add: (bag: string, what: What): void => store.set(held => new Map(held).set(bag, what)),
    drop: (...bags: readonly string[]): void =>
      store.set(held =>
        bags.some(bag => held.has(bag)) ? new Map([...held].filter(([bag]) => !bags.includes(bag))) : held,
      ),
    clear: (): void => store.set(new Map()),
  };
}
