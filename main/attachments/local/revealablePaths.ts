/** The files that this process itself wrote or was given for a message: only these are shown in their folder. */
import { isAbsolute } from 'node:path';
import { readable, where } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';

export const ATTACHMENT_REVEALABLE_STORE_KEY = 'attachments.revealable';
export const ATTACHMENT_REVEALABLE_MAX = 500;

const isPath = (path: unknown): path is string => typeof path === 'string' && isAbsolute(path) && !path.includes('\0');
const readPaths = readable(where(text(4_096), isPath));

type Store = Pick<KeyValueStore, 'get' | 'set'>;

export class RevealablePathRegistry {
  readonly #store: () => Store | null;
  readonly #max: number;
  #entries: string[] | null = null;

  constructor(store: () => Store | null = () => null, max = ATTACHMENT_REVEALABLE_MAX) {
    this.#store = store;
    this.#max = max;
  }

  #load(): string[] {
    if (this.#entries) return this.#entries;
    let stored: unknown;
    try {
      stored = this.#store()?.get(ATTACHMENT_REVEALABLE_STORE_KEY);
    } catch {
      // Then only what comes from now on can be shown.
    }
    this.#entries = (readPaths(stored) ?? []).slice(0, this.#max);
    return this.#entries;
  }

  /** The newest stands first. */
  note(filePath: unknown): void {
    if (!isPath(filePath)) return;
    const real = realPathOf(filePath) ?? filePath;
    this.#entries = [real, ...this.#load().filter(path => path !== real)].slice(0, this.#max);
    try {
      this.#store()?.set(ATTACHMENT_REVEALABLE_STORE_KEY, this.#entries);
    } catch {
      // It holds until the end of the process.
    }
  }
  has = (realPath: string): boolean => this.#load().includes(realPath);
  list = (): string[] => [...this.#load()];
}
