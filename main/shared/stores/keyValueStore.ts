/** Records that outlive the process: one JSON file for each store, whole at every moment. */
import { closeSync, copyFileSync, fstatSync, fsyncSync, ftruncateSync, openSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { parsedJson } from '../../../shared/json.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { StorageTrouble } from '../../../window-contract/requests/window.ts';
import { privateFiles, sweepDrafts } from '../files/privateFiles.ts';

export interface KeyValueStore {
  /** A copy of what is stored, else the store's default, else the fallback. Nobody has looked at it: it may be anything. */
  get(key: string, fallback?: unknown): unknown;
  /** Writes at once, and nothing at all for an equal value. Dots in a key mean nothing. */
  set(key: string, value: unknown): void;
  /** Whether the key was ever set; defaults don't count. */
  has(key: string): boolean;
  delete(key: string): void;
  /** Back to the defaults, but for the keys to keep. Throws when the file still holds more than that. */
  clear(keep?: readonly string[]): void;
  /** Keys whose last change stands in memory only, because the file cannot be written. It is tried again soon. */
  unsaved(): string[];
  /** The file is there but could not be read: it is left as it is, and all changes stay in memory. */
  readonly unread: boolean;
  /** What the person should know: something lasts until the end of the process only, or a part of the file was lost. */
  trouble(): StorageTrouble | null;
}

export interface KeyValueStoreOptions {
  path: string;
  defaults?: object;
  log: Log;
  files?: Pick<typeof privateFiles, 'readText' | 'writeText' | 'remove'>;
}

const TRY_AGAIN_MS = 3_000;

export function openKeyValueStore(options: KeyValueStoreOptions): KeyValueStore {
  const { path, log, files = privateFiles } = options;
  const name = basename(path);
  const damagedPath = `${path}.damaged`;
  const defaults = new Map(Object.entries(options.defaults ?? {}).map(([key, value]) => [key, JSON.stringify(value)]));

  // Values are held as JSON text: nobody can change one without a `set`, and equal ones are easy to tell.
  let held = new Map<string, string>();
  let saved = new Map<string, string>();
  let failing = false;
  let damaged = false;
  let unread = false;
  let again: NodeJS.Timeout | null = null;
  unread = !load();

  /** False when the file must be left alone. */
  function load(): boolean {
    sweepDrafts(dirname(path));
    const file = files.readText(path);
    if (file.state === 'missing') return true;
    if (file.state === 'unreadable') {
      log.error(`${name} cannot be read (${file.code}); changes stay in memory until the next start.`);
      return false;
    }
    const value = parsedJson(file.text);
    if (isRecord(value)) {
      held = new Map(Object.entries(value).map(([key, member]) => [key, JSON.stringify(member)]));
      saved = new Map(held);
      return true;
    }
    try {
      files.remove(damagedPath);
      copyFileSync(path, damagedPath);
    } catch (error) {
      log.error(
        `${name} is damaged and no copy of it can be kept; changes stay in memory until the next start.`,
        error,
      );
      return false;
    }
    damaged = true;
    held = new Map(wholeLines(file.text));
    log.error(`${name} was damaged and is kept as ${basename(damagedPath)}; ${held.size} entries could be saved.`);
    save();
    return true;
  }

  /** On a full disk the old file still has room for less: who signs out then must not be back after a restart. */
  function writeInPlace(text: string): boolean {
    const bytes = Buffer.from(text);
    try {
      const file = openSync(path, 'r+');
      try {
        if (fstatSync(file).size < bytes.length) return false;
        writeFileSync(file, bytes);
        ftruncateSync(file, bytes.length);
        fsyncSync(file);
        return true;
      } finally {
        closeSync(file);
      }
    } catch {
      return false;
    }
  }

  function write(text: string) {
    try {
      files.writeText(path, text);
    } catch (error) {
      const isFull = error instanceof Error && 'code' in error && (error.code === 'ENOSPC' || error.code === 'EDQUOT');
      if (!isFull || !writeInPlace(text)) throw error;
    }
  }

  function save() {
    if (unread) return;
    try {
      write(fileText(held));
      saved = new Map(held);
      if (failing) log.info(`${name} can be written again.`);
      failing = false;
    } catch (error) {
      if (!failing) log.error(`${name} cannot be written; changes stay in memory.`, error);
      failing = true;
      // Another program may have the file open. What was changed last must not wait for another change, or for the quit.
      if (again) return;
      again = setTimeout(() => {
        again = null;
        if (unsaved().length > 0) save();
      }, TRY_AGAIN_MS).unref();
    }
  }

  const unsaved = () => [...new Set([...held.keys(), ...saved.keys()])].filter(key => held.get(key) !== saved.get(key));

  return {
    get(key, fallback) {
      const text = held.get(key) ?? defaults.get(key);
      return text === undefined ? fallback : JSON.parse(text);
    },
    set(key, value) {
      const text: string | undefined = JSON.stringify(value);
      if (text === undefined) throw new TypeError(`The value of ${key} cannot be stored.`);
      if (held.get(key) === text && saved.get(key) === text) return;
      held.set(key, text);
      save();
    },
    has: key => held.has(key),
    delete(key) {
      if (held.delete(key) || saved.has(key)) save();
    },
    clear(keep = []) {
      held = new Map([...held].filter(([key]) => keep.includes(key)));
      save();
      if (unread || unsaved().length > 0) throw new Error(`${name} cannot be cleared.`);
      files.remove(damagedPath);
      damaged = false;
    },
    unsaved,
    unread,
    trouble: () => (unread || unsaved().length > 0 ? 'unsaved' : damaged ? 'damaged' : null),
  };
}

/** One line for each entry, so that a damaged file still gives the others. */
function fileText(entries: ReadonlyMap<string, string>): string {
  const lines = [...entries].map(([key, text]) => `  ${JSON.stringify(key)}: ${text}`);
  return lines.length > 0 ? `{\n${lines.join(',\n')}\n}\n` : '{}\n';
}

/** Only a comma, or the end of the record, tells that a line is whole: `12` may have been `123`. */
const ENTRY = /^ {2}("(?:[^"\\]|\\.)*"): (.+?)(?:,|\n\})$/gm;

function* wholeLines(text: string): Generator<[string, string]> {
  for (const [, key = '', member = ''] of text.matchAll(ENTRY)) {
    const name = parsedJson(key);
    const value = parsedJson(member);
    if (typeof name === 'string' && value !== undefined) yield [name, JSON.stringify(value)];
  }
}
