/** What a page looked like when it was left: restored at the next start, and never anything secret. */
import { parsedJson } from '../../shared/json.ts';
import type { Reader } from '../../shared/reading/read.ts';

const PREFIX = 'veskbrell.';

type Shelf = Pick<Storage, 'getItem' | 'setItem' | 'removeItem' | 'key' | 'length'>;

export interface KeptValues {
  /** Undefined when nothing readable is kept under the name. */
  read<T>(name: string, reader: Reader<T>): T | undefined;
  /** Undefined removes it. */
  write(name: string, value: unknown): void;
  clear(): void;
}

/** `shelf` may refuse at any time: the disk can be full. */
export function createKeptValues(shelf: () => Shelf): KeptValues {
  const trying = <T>(work: (shelf: Shelf) => T): T | undefined => {
    try {
      return work(shelf());
    } catch {
      return undefined;
    }
  };
  return {
    read(name, reader) {
      const text = trying(shelf => shelf.getItem(PREFIX + name));
      return text ? reader(parsedJson(text)) : undefined;
    },
    write: (name, value) =>
      trying(shelf =>
        value === undefined ? shelf.removeItem(PREFIX + name) : shelf.setItem(PREFIX + name, JSON.stringify(value)),
      ),
    clear: () =>
      trying(shelf => {
        const names = Array.from({ length: shelf.length }, (_, at) => shelf.key(at));
        for (const name of names) if (name?.startsWith(PREFIX)) shelf.removeItem(name);
      }),
  };
}

export const keptValues = createKeptValues(() => localStorage);
