import { createKeptValues } from '../state/kept.ts';

/** A `localStorage` of one test's own. */
export function createFakeKeptValues(entries: Record<string, unknown> = {}) {
  const held = new Map(Object.entries(entries).map(([name, value]) => [`veskbrell.${name}`, JSON.stringify(value)]));
  return createKeptValues(() => ({
    get length() {
      return held.size;
    },
    key: at => [...held.keys()][at] ?? null,
    getItem: name => held.get(name) ?? null,
    setItem: (name, value) => void held.set(name, value),
    removeItem: name => void held.delete(name),
  }));
}
