export interface BoundedMapOptions {
  /** A key that is set again counts as new (the default), or keeps its place and is forgotten in its turn. */
  repeated?: 'moves-to-end' | 'keeps-place';
}

/** A map that remembers the newest `max` entries. */
export class BoundedMap<Key, Value> extends Map<Key, Value> {
  readonly #max: number;
  readonly #moves: boolean;

  constructor(max: number, { repeated = 'moves-to-end' }: BoundedMapOptions = {}) {
    super();
    this.#max = max;
    this.#moves = repeated === 'moves-to-end';
  }

  override set(key: Key, value: Value): this {
    if (this.#moves) this.delete(key);
    super.set(key, value);
    if (this.size > this.#max) {
      for (const oldest of this.keys()) {
        this.delete(oldest);
        break;
      }
    }
    return this;
  }
}
