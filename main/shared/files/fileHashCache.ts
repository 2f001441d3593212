/** Remembers what files of scanned folders hash to, so that a large unchanged folder is not read again after a restart. */
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';

export const FILE_HASH_CACHE_LIMITS: Readonly<{ scopes: number; entriesPerScope: number }> = Object.freeze({
  scopes: 32,
  entriesPerScope: 60_000,
});

const HASH = /^[a-f0-9]{64}$/;
/** Never a path: the hash of a root, or the digest of one. */
const SCOPE = /^[A-Za-z0-9_.:-]{1,160}$/;
const VERSION = 1;

export interface FileHashStore {
  get(key: string): unknown;
  set(key: string, value: unknown): void;
}

type Entries = Map<string, string>;

/** Names one version of a file. */
export const fileHashCacheKey = (relativePath: string, size: number, mtimeMs: number): string =>
  `${relativePath}\0${size}\0${Math.max(0, Math.floor(mtimeMs))}`;

/** The version of a file that a key names. */
export function fileOfHashKey(key: string): { path: string; size: number; mtimeMs: number } {
  const [path = '', size, mtimeMs] = key.split('\0');
  return { path, size: Number(size), mtimeMs: Number(mtimeMs) };
}

const isPair = (pair: unknown): pair is [string, string] =>
  Array.isArray(pair) && typeof pair[0] === 'string' && typeof pair[1] === 'string' && HASH.test(pair[1]);

export class PersistentFileHashCache {
  readonly #store: FileHashStore;
  readonly #storeKey: string;
  readonly #limits: typeof FILE_HASH_CACHE_LIMITS;
  readonly #live = new Map<string, Entries>();

  constructor(store: FileHashStore, storeKey: string, limits = FILE_HASH_CACHE_LIMITS) {
    this.#store = store;
    this.#storeKey = storeKey;
    this.#limits = limits;
  }

  /** What is known of a scope, by `fileHashCacheKey`. A scan may add to it, and ends with `replace`. */
  scope(scope: string): Entries {
    if (!SCOPE.test(scope)) return new Map();
    const held = this.#live.get(scope);
    if (held) return held;
    const stored = own(this.#read(), scope);
    const entries = isRecord(stored) ? stored['entries'] : null;
    const loaded: Entries = new Map(Array.isArray(entries) ? entries.filter(isPair) : []);
    this.#live.set(scope, loaded);
    return loaded;
  }

  /** The scope holds exactly what the last whole scan used: changed and deleted files never pile up. */
  replace(scope: string, entries: Iterable<readonly [string, string]>): void {
    if (!SCOPE.test(scope)) return;
    this.#live.set(scope, this.#newest(new Map([...entries].filter(isPair))));
    this.flush(scope);
  }

  /** Stores a scope that was loaded. */
  flush(scope: string): void {
    const live = this.#live.get(scope);
    if (!live) return;
    const scopes = { ...this.#read(), [scope]: { usedAt: Date.now(), entries: [...this.#newest(live)] } };
    const usedAt = (name: string) => {
      const stored = scopes[name];
      const at = isRecord(stored) ? stored['usedAt'] : 0;
      return typeof at === 'number' ? at : 0;
    };
    const others = Object.keys(scopes).filter(name => name !== scope);
    others.sort((a, b) => usedAt(b) - usedAt(a));
    for (const oldest of others.slice(this.#limits.scopes - 1)) delete scopes[oldest];
    this.#write(scopes);
  }

  drop(scope: string): void {
    this.#live.delete(scope);
    const { [scope]: dropped, ...others } = this.#read();
    if (dropped !== undefined) this.#write(others);
  }

  #newest(entries: Entries): Entries {
    const more = entries.size - this.#limits.entriesPerScope;
    return more > 0 ? new Map([...entries].slice(more)) : entries;
  }

  #read(): JsonRecord {
    const value = this.#store.get(this.#storeKey);
    const scopes = isRecord(value) && value['version'] === VERSION ? value['scopes'] : null;
    return isRecord(scopes) ? scopes : {};
  }

  #write(scopes: JsonRecord) {
    this.#store.set(this.#storeKey, { version: VERSION, scopes });
  }
}
