/** Maps of the run state, which are never changed: a step that changes nothing keeps the very same map. */

/** A copy of up to so many entries costs next to nothing. */
const SHORT = 8;

/** A map with one entry changed. To change the same one again copies nothing. */
class ChangedMap<Key, Value> implements ReadonlyMap<Key, Value> {
  readonly size: number;
  readonly #key: Key;
  readonly #value: Value;
  /** Where the key may still have an older value. */
  readonly #others: ReadonlyMap<Key, Value>;
  #whole: ReadonlyMap<Key, Value> | null = null;

  constructor(map: ReadonlyMap<Key, Value>, key: Key, value: Value) {
    const others = map instanceof ChangedMap ? (map.#key === key ? map.#others : map.#all()) : map;
    this.size = others.size + (others.has(key) ? 0 : 1);
    this.#key = key;
    this.#value = value;
    this.#others = others;
  }

  #all(): ReadonlyMap<Key, Value> {
    this.#whole ??= new Map(this.#others).set(this.#key, this.#value);
    return this.#whole;
  }

  has(key: Key): boolean {
    return key === this.#key || this.#others.has(key);
  }

  get(key: Key): Value | undefined {
    return key === this.#key ? this.#value : this.#others.get(key);
  }

  entries(): MapIterator<[Key, Value]> {
    return this.#all().entries();
  }

  [Symbol.iterator](): MapIterator<[Key, Value]> {
    return this.entries();
  }

  keys(): MapIterator<Key> {
    return this.#all().keys();
  }

  values(): MapIterator<Value> {
    return this.#all().values();
  }

  forEach(work: (value: Value, key: Key, map: ReadonlyMap<Key, Value>) => void): void {
    this.#all().forEach(work);
  }
}

/** The map with this value under the key; the map itself when that is its value already. */
export function withEntry<Key, Value>(
  map: ReadonlyMap<Key, Value> | undefined,
  key: Key,
  value: Value,
): ReadonlyMap<Key, Value> {
  const isHeld = map?.has(key) ?? false;
  if (map && isHeld && map.get(key) === value) return map;
  // Live texts are written one after another, each in thousands of pieces, and mostly one run is under way.
  if (map && (map.size > SHORT || (isHeld && map.size === 1))) return new ChangedMap(map, key, value);
  return new Map(map).set(key, value);
}

/** The map with its values as `keep` gives them, and without those for which it gives `undefined`. */
export function withKeptValues<Key, Value>(
  map: ReadonlyMap<Key, Value>,
  keep: (value: Value, key: Key) => Value | undefined,
): ReadonlyMap<Key, Value> {
  let copy: Map<Key, Value> | null = null;
  for (const [key, value] of map) {
    const kept = keep(value, key);
    if (kept === value) continue;
    copy ??= new Map(map);
    if (kept === undefined) copy.delete(key);
    else copy.set(key, kept);
  }
  return copy ?? map;
}

/** No run has so many things under way at once. */
const MOST_UNDER_WAY = 128;

/** The same for previews. Each one may copy the map, so of too many only the newest stay. */
export function withNewestEntry<Key, Value>(
  map: ReadonlyMap<Key, Value> | undefined,
  key: Key,
  value: Value,
): ReadonlyMap<Key, Value> {
  const next = withEntry(map, key, value);
  if (next.size <= MOST_UNDER_WAY) return next;
  return new Map([...next].slice(-MOST_UNDER_WAY));
}
