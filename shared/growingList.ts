/**
 * A list that grows at its end without being copied. All lists that came of one another share their items, and each
 * shows as many as it had: what was held before never changes.
 */
export class GrowingList<T> implements Iterable<T> {
  readonly length: number;
  /** Those of longer lists too. Only this file touches them. */
  readonly items: T[];

  constructor(items: T[] = [], length: number = items.length) {
    this.items = items;
    this.length = length;
  }

  with(item: T): GrowingList<T> {
    // Another list may have grown from this one already.
    const items = this.items.length === this.length ? this.items : this.toArray();
    items.push(item);
    return new GrowingList(items);
  }

  at(place: number): T | undefined {
    const from = place < 0 ? this.length + place : place;
    return from >= 0 && from < this.length ? this.items[from] : undefined;
  }

  slice(from = 0, to = this.length): T[] {
    return this.items.slice(Math.min(from, this.length), Math.min(to, this.length));
  }

  /** The items that an earlier list lacks. */
  since(earlier: GrowingList<T>): T[] {
    if (earlier.items === this.items) return this.slice(earlier.length);
    const known = new Set(earlier);
    return this.toArray().filter(item => !known.has(item));
  }

  toArray(): T[] {
    return this.slice();
  }

  *[Symbol.iterator](): Generator<T, undefined> {
    for (let at = 0; at < this.length; at++) yield this.items[at]!;
  }

  /** From the end to the beginning. */
  *backwards(): Generator<T, undefined> {
    for (let at = this.length - 1; at >= 0; at--) yield this.items[at]!;
  }
}

/**
 * Sums up a list, and a longer one by its new items alone. `step` may change the sum: nobody may keep it for longer than
 * the list is the newest one.
 */
export function listSum<T, Sum>(begin: () => Sum, step: (sum: Sum, item: T) => Sum): (list: GrowingList<T>) => Sum {
  const known = new WeakMap<readonly T[], { length: number; sum: Sum }>();
  return list => {
    const newest = known.get(list.items);
    const goesOn = newest !== undefined && newest.length <= list.length;
    let sum = goesOn ? newest.sum : begin();
    for (let at = goesOn ? newest.length : 0; at < list.length; at++) sum = step(sum, list.items[at]!);
    if (goesOn || !newest) known.set(list.items, { length: list.length, sum });
    return sum;
  };
}
