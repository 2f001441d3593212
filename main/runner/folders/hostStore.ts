/** What the host keeps of the Local Runner on this computer: its settings, and what it shows of each bound folder. */
import { copyFileSync } from 'node:fs';
import { isLocalRootId } from '../../../core-contracts/runner/forms.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { privateFiles } from '../../shared/files/privateFiles.ts';
import { hostError } from '../connection/hostError.ts';

export type LocalRunnerHostStore = ReturnType<typeof createJsonFileHostStore>;
/** A bound folder as it was stored; the Runner's id of it is all that is certain. */
export type StoredBinding = JsonRecord & { rootId: string };

type Read = ReturnType<typeof privateFiles.readJson>;
const contentOf = (file: Read) => (file.state === 'found' && isRecord(file.value) ? file.value : null);
const isDamaged = (file: Read) =>
  file.state === 'found' ? !isRecord(file.value) : file.state === 'unreadable' && file.code === 'invalid_json';

/**
 * One JSON file. It is read at each use, and what others keep in it stays. Only here stands where the bound folders are,
 * so the file as it was before the last change lies beside it, and counts when the file itself is damaged.
 */
export function createJsonFileHostStore(path: string, log: Pick<Log, 'warn'>) {
  const copyPath = `${path}.copy`;

  const wholeOf = (file: Read): JsonRecord =>
    contentOf(file) ?? (isDamaged(file) ? contentOf(privateFiles.readJson(copyPath)) : null) ?? {};
  const isClosed = (file: Read) => file.state === 'unreadable' && !isDamaged(file);
  let lastRead: JsonRecord | null = null;
  let isUnknown = false;

  /** Another program may have the file for a moment: then it says what it said last. */
  function read(): JsonRecord {
    const file = privateFiles.readJson(path);
    isUnknown = isClosed(file) && lastRead === null;
    if (!isClosed(file)) lastRead = wholeOf(file);
    return lastRead ?? {};
  }

  function set(member: string, value: unknown) {
    const file = privateFiles.readJson(path);
    // Who read nothing a moment ago would write over all that is there, also where it reads by now.
    if (isUnknown || isClosed(file)) {
      const code = file.state === 'unreadable' ? file.code : 'unread';
      throw hostError('host_store_unreadable', { message: `The host store cannot be read (${code}).` });
    }
    const content = { ...wholeOf(file), [member]: value };
    if (isDamaged(file)) {
      // Not moved: without the file its copy counts for nothing, and on a full disk no new one follows.
      copyFileSync(path, `${path}.damaged-${Date.now()}`);
      log.warn('Local Runner host store was damaged; it was put aside, and its copy used.');
    } else if (file.state === 'found') copyFileSync(path, copyPath);
    privateFiles.writeJson(path, content);
  }

  return {
    /** A member that somebody else keeps in here. */
    get: (member: string): unknown => own(read(), member),
    set,
    getSettings(): JsonRecord {
      const settings = own(read(), 'settings');
      return isRecord(settings) ? settings : {};
    },
    setSettings: (settings: JsonRecord) => set('settings', settings),
    getBindings(): StoredBinding[] {
      const bindings = own(read(), 'bindings');
      const isBinding = (item: unknown): item is StoredBinding => isRecord(item) && isLocalRootId(own(item, 'rootId'));
      return Array.isArray(bindings) ? bindings.filter(isBinding) : [];
    },
    setBindings: (bindings: readonly StoredBinding[]) => set('bindings', bindings),
  };
}
