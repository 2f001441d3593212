/** What the host keeps of the Local Runner on this computer: its settings, and what it shows of each bound folder. */
import { renameSync } from 'node:fs';
import { isLocalRootId } from '../../../core-contracts/runner/forms.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { privateFiles } from '../../shared/files/privateFiles.ts';
import { hostError } from '../connection/hostError.ts';

export type LocalRunnerHostStore = ReturnType<typeof createJsonFileHostStore>;
/** A bound folder as it was stored; the Runner's id of it is all that is certain. */
export type StoredBinding = JsonRecord & { rootId: string };

/** One JSON file. It is read at each use, and what others keep in it stays. */
export function createJsonFileHostStore(path: string, log: Pick<Log, 'warn'>) {
  function read(): JsonRecord {
    const file = privateFiles.readJson(path);
    return file.state === 'found' && isRecord(file.value) ? file.value : {};
  }

  /** Folders that only this file names must not be lost with the next write: a damaged file is put aside. */
  function set(member: string, value: unknown) {
    const file = privateFiles.readJson(path);
    let content: JsonRecord = {};
    if (file.state === 'found' && isRecord(file.value)) content = file.value;
    else if (file.state === 'found' || (file.state === 'unreadable' && file.code === 'invalid_json')) {
      const aside = `${path}.damaged-${Date.now()}`;
      renameSync(path, aside);
      log.warn('Local Runner host store was damaged; it was put aside and a new one begun.');
    } else if (file.state === 'unreadable') {
      throw hostError('host_store_unreadable', { message: `The host store cannot be read (${file.code}).` });
    }
    privateFiles.writeJson(path, { ...content, [member]: value });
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
