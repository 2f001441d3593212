/**
 * Which tasks of Core this device has begun and ended. Core hands a task out again when it never heard of its end: such
 * a task answers what it did, and does nothing a second time.
 */
import fs from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { folderIdentity } from '../shared/files/folderIdentity.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';

import type { ChosenFile } from './saveDestinations.ts';

const TASK_RECORDS_KEY = 'artifactTaskRecords';
/** Core gives a task up long before. */
const KEPT_MS = 7 * 86_400_000;
const MAX_KEPT = 500;

export interface TaskRecordsOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  clock?: Clock;
}

export function createTaskRecords({ store, clock = systemClock }: TaskRecordsOptions) {
  const all = (): JsonRecord => {
    const stored = store.get(TASK_RECORDS_KEY);
    return isRecord(stored) ? stored : {};
  };
  function put(taskId: string, record: object) {
    const young = Object.entries(all()).filter(([id, held]) => {
      const at = isRecord(held) ? own(held, 'at') : 0;
      return id !== taskId && typeof at === 'number' && clock.now() - at < KEPT_MS;
    });
    store.set(TASK_RECORDS_KEY, { ...Object.fromEntries(young.slice(1 - MAX_KEPT)), [taskId]: record });
  }

  return {
    /** What it answered Core when it was done; null when it was only begun, undefined when it is new. */
    ended(taskId: string): JsonRecord | null | undefined {
      const held = own(all(), taskId);
      if (!isRecord(held)) return undefined;
      const evidence = own(held, 'evidence');
      return isRecord(evidence) ? evidence : null;
    },
    /** `place`: where it is to lie, once that is known. */
    begin: (taskId: string, place?: ChosenFile): void =>
      put(taskId, { at: clock.now(), ...(place && { path: place.path, folder: place.folder }) }),
    /** Where a task that was only begun was to put its file. */
    begunAt(taskId: string): ChosenFile | null {
      const held = own(all(), taskId);
      if (!isRecord(held)) return null;
      const path = own(held, 'path');
      const folder = folderIdentity(own(held, 'folder')) ?? null;
      return typeof path === 'string' && isAbsolute(path) ? { path, folder, replaces: null } : null;
    },
    end: (taskId: string, evidence: JsonRecord): void => put(taskId, { at: clock.now(), evidence }),
    /** It failed, and Core knows: nothing of it has to be known again. */
    forget(taskId: string): void {
      const { [taskId]: _, ...others } = all();
      store.set(TASK_RECORDS_KEY, others);
    },
  };
}
export type TaskRecords = ReturnType<typeof createTaskRecords>;

const PARTIAL = /^\.veskbrell-[A-Za-z0-9_-]+\.partial$/;
const LEFT_AFTER_MS = 86_400_000;

/** Removes what a process that was killed left half written in these folders. */
export async function sweepPartials(folders: readonly string[], now: number): Promise<void> {
  for (const folder of folders) {
    for (const name of await fs.readdir(folder).catch(() => [])) {
      if (!PARTIAL.test(name)) continue;
      const path = `${folder}/${name}`;
      const stats = await fs.lstat(path).catch(() => null);
      if (stats?.isFile() && now - stats.mtimeMs > LEFT_AFTER_MS) await fs.rm(path, { force: true }).catch(() => {});
    }
  }
}
