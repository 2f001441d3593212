import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { createPrivateFiles } from '../../../shared/files/privateFiles.ts';

/** Records of one kind by their id. Put a changed record back: what is not put is not kept. */
export interface Shelf<T> {
  get(id: string): T | undefined;
  put(id: string, record: T): void;
  delete(id: string): void;
}
export interface ListedShelf<T> extends Shelf<T> {
  all(): T[];
}

/** Bytes that are too many for a record. */
export interface ByteShelf {
  append(id: string, bytes: Uint8Array): void;
  pieces(id: string): Iterable<Uint8Array>;
  delete(id: string): void;
}

export interface Records {
  bytes(name: string): ByteShelf;
  /** Small records, all in one file. */
  listed<T>(name: string): ListedShelf<T>;
  /** Large ones, each in a file of its own that is read when it is asked for. */
  single<T>(name: string): Shelf<T>;
  /** Writes what waits to be written. */
  flush(): void;
}

const WRITE_AFTER_MS = 100;

/** What this Core remembers: in private files of a folder between starts, or in memory where it has none. */
export function openRecords(folder?: string): Records {
  const files = createPrivateFiles({ fs, dirname, processId: process.pid });
  const unwritten = new Map<string, () => unknown>();
  let timer: NodeJS.Timeout | null = null;

  const read = (path: string) => {
    const found = folder ? files.readJson(join(folder, path)) : null;
    if (found?.state === 'unreadable') throw new Error(`${path} of the local Core cannot be read: ${found.code}.`);
    return found?.state === 'found' ? found.value : undefined;
  };
  const write = (path: string, value: () => unknown) => {
    if (!folder) return;
    unwritten.set(path, value);
    // Many changes come within a moment, while an answer streams for one.
    timer ??= setTimeout(flush, WRITE_AFTER_MS).unref();
  };
  function flush() {
    if (timer) clearTimeout(timer);
    timer = null;
    for (const [path, value] of unwritten) {
      const now = value();
      if (now === undefined) files.remove(join(folder!, path));
      else files.writeText(join(folder!, path), JSON.stringify(now));
    }
    unwritten.clear();
  }
  if (folder) files.makeFolder(folder);

  const named = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 40);
  function inFiles(place: string): ByteShelf {
    const path = (id: string) => join(place, named(id));
    files.makeFolder(place);
    return {
      append: (id, bytes) => fs.appendFileSync(path(id), bytes, { mode: 0o600 }),
      *pieces(id) {
        if (!fs.existsSync(path(id))) return;
        const file = fs.openSync(path(id), 'r');
        try {
          for (;;) {
            const piece = Buffer.alloc(1024 * 1024);
            const length = fs.readSync(file, piece);
            if (length === 0) return;
            yield piece.subarray(0, length);
          }
        } finally {
          fs.closeSync(file);
        }
      },
      delete: id => fs.rmSync(path(id), { force: true }),
    };
  }
  function inMemory(): ByteShelf {
    const held = new Map<string, Uint8Array[]>();
    return {
      append: (id, bytes) => void held.set(id, [...(held.get(id) ?? []), bytes]),
      pieces: id => held.get(id) ?? [],
      delete: id => void held.delete(id),
    };
  }

  return {
    bytes: name => (folder ? inFiles(join(folder, name)) : inMemory()),
    listed<T>(name: string): ListedShelf<T> {
      const path = `${name}.json`;
      const records = new Map(Object.entries((read(path) ?? {}) as Record<string, T>));
      const changed = () => write(path, () => Object.fromEntries(records));
      return {
        get: id => records.get(id),
        all: () => [...records.values()],
        put(id, record) {
          records.set(id, record);
          changed();
        },
        delete(id) {
          if (records.delete(id)) changed();
        },
      };
    },
    single<T>(name: string): Shelf<T> {
      const records = new Map<string, T | undefined>();
      // An id may be longer than a file name, or read as a path.
      const path = (id: string) => join(name, `${named(id)}.json`);
      const set = (id: string, record: T | undefined) => {
        records.set(id, record);
        write(path(id), () => records.get(id));
      };
      return {
        get(id) {
          if (!records.has(id)) records.set(id, read(path(id)) as T | undefined);
          return records.get(id);
        },
        put: set,
        delete: id => set(id, undefined),
      };
    },
    flush,
  };
}
