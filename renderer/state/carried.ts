/**
 * What lies in the memory of a page alone, such as recordings and files, on its way to the next page of the same account. It
 * is kept between the two, and no longer.
 */
import { text } from '../../shared/reading/values.ts';
import { keptValues } from './kept.ts';

const NAME = 'carried';

type Parts = Map<string, readonly unknown[]>;
const givers = new Map<string, () => readonly unknown[] | Promise<readonly unknown[]>>();
const arrived = Promise.withResolvers<Parts>();

/** `give` gives plain data, recordings and files. In the next page `take` gets them, once it is known whose they are. */
export function carry<One>(
  name: string,
  give: () => readonly One[] | Promise<readonly One[]>,
  take: (all: readonly One[]) => void,
): void {
  givers.set(name, give);
  void arrived.promise.then(parts => {
    const all = parts.get(name);
    // Its files lie on the disk for as long as anybody holds them.
    parts.delete(name);
    if (all) take(all as readonly One[]);
  });
}

function placed(opening: IDBOpenDBRequest, mode: IDBTransactionMode) {
  const { promise, resolve, reject } = Promise.withResolvers<IDBObjectStore>();
  opening.onupgradeneeded = () => opening.result.createObjectStore(NAME);
  opening.onerror = () => reject(opening.error);
  opening.onsuccess = () => resolve(opening.result.transaction(NAME, mode).objectStore(NAME));
  return promise;
}

/** Resolves once it is there for the next page. */
export async function handOver(account: string): Promise<void> {
  const parts = new Map<string, readonly unknown[]>();
  for (const [name, give] of givers) {
    const all = await give();
    if (all.length > 0) parts.set(name, all);
  }
  if (parts.size === 0) return;
  // First, so that nothing of it stays behind where this takes too long.
  keptValues.write(NAME, account);
  const store = await placed(indexedDB.open(NAME), 'readwrite');
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  store.transaction.oncomplete = () => resolve();
  store.transaction.onabort = () => reject(store.transaction.error);
  store.put(parts, NAME);
  await promise;
}

/** Whoever is signed in now gets what is theirs; what belongs to somebody else is gone. */
export async function takeOver(account: string): Promise<void> {
  const owner = keptValues.read(NAME, text());
  if (owner === undefined) return;
  try {
    if (owner !== account) return;
    const store = await placed(indexedDB.open(NAME), 'readonly');
    const reading: IDBRequest<Parts | undefined> = store.get(NAME);
    reading.onsuccess = () => arrived.resolve(reading.result ?? new Map());
    reading.onerror = () => arrived.resolve(new Map());
    await arrived.promise;
    store.transaction.db.close();
  } finally {
    indexedDB.deleteDatabase(NAME);
    keptValues.write(NAME, undefined);
  }
}
