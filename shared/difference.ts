/**
 * What changed between two states of plain, immutable data, so that a large value that grows piece by piece is sent piece
 * by piece. Only identities are compared: what was changed in place is not seen.
 */

export type Difference =
  /** The new value itself. */
  | { is: unknown }
  /** Written behind the text that was there. */
  | { more: string }
  /** Of a list or a record: its changed members, and the length of the list or the keys that are gone. */
  | { length: number; at: [index: number, change: Difference][] }
  | { gone: string[]; in: [key: string, change: Difference][] };

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** Null when nothing changed. */
export function differenceOf(before: unknown, now: unknown): Difference | null {
  if (before === now) return null;
  if (typeof before === 'string' && typeof now === 'string' && before !== '' && now.startsWith(before)) {
    return { more: now.slice(before.length) };
  }
  if (Array.isArray(before) && Array.isArray(now)) {
    const at: [number, Difference][] = [];
    // Mostly all but the last are the same, and there may be thousands.
    for (let index = 0; index < now.length; index++) {
      const isNew = index >= before.length;
      if (!isNew && before[index] === now[index]) continue;
      const change = isNew ? { is: now[index] } : differenceOf(before[index], now[index]);
      if (change) at.push([index, change]);
    }
    return { length: now.length, at };
  }
  if (!isObject(before) || !isObject(now) || Array.isArray(before) || Array.isArray(now)) return { is: now };
  const changes = Object.entries(now).flatMap(([key, value]): [string, Difference][] => {
    const change = Object.hasOwn(before, key) ? differenceOf(before[key], value) : { is: value };
    return change ? [[key, change]] : [];
  });
  return { gone: Object.keys(before).filter(key => !Object.hasOwn(now, key)), in: changes };
}

/** The value as it is now. Members that did not change stay the same objects. */
export function withDifference(before: unknown, change: Difference): unknown {
  if ('is' in change) return change.is;
  if ('more' in change) return `${before}${change.more}`;
  if ('at' in change) {
    const list: unknown[] = Array.isArray(before) ? before.slice(0, change.length) : [];
    for (const [index, one] of change.at) list[index] = withDifference(list[index], one);
    return list;
  }
  const members = new Map(isObject(before) ? Object.entries(before) : []);
  for (const key of change.gone) members.delete(key);
  for (const [key, one] of change.in) members.set(key, withDifference(members.get(key), one));
  return Object.fromEntries(members);
}
