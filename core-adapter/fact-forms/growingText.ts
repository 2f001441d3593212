/**
 * The text with `added` from this place on; a place beyond its end is its end. The engine keeps a text that only grows
 * in its parts until somebody reads it, so a growing reply is not copied at each of its pieces.
 */
export const textFrom = (held: string, offset: number, added: string): string =>
  (offset < held.length ? held.slice(0, offset) : held) + added;
