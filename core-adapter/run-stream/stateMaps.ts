/** Maps of the run state, which are never changed: a step that changes nothing keeps the very same map. */

/** The map with this value under the key; the map itself when that is its value already. */
export function withEntry<Key, Value>(
  map: ReadonlyMap<Key, Value> | undefined,
  key: Key,
  value: Value,
): ReadonlyMap<Key, Value> {
  const isHeld = map?.has(key) ?? false;
  if (map && isHeld && map.get(key) === value) return map;
  // Mostly one run is under way, and its live frames come by the thousand: there is nothing else to copy then.
  const others = isHeld && map?.size === 1 ? undefined : map;
  return new Map(others).set(key, value);
}

/** The map with its values as `keep` gives them, and without those for which it gives `undefined`. */
export function withKept<Key, Value>(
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
