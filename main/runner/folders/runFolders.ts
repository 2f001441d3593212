/** In which folder each run works, as its rows and answers tell. */
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { FolderRecords } from './folderRecords.ts';

export type RunFolders = ReturnType<typeof createRunFolders>;
const MAX_RUNS = 512;

export function createRunFolders(records: Pick<FolderRecords, 'hostRecord' | 'isOwn' | 'isStrictlyOwn'>) {
  const roots = new BoundedMap<string, string>(MAX_RUNS);
  const rootOf = (runId: string | null) => (runId === null ? null : (roots.get(runId) ?? null));
  return {
    learn(runId: string | null | undefined, rootId: string | null | undefined): void {
      if (runId && rootId) roots.set(runId, rootId);
    },
    rootOf,
    /** Whether another account is known to have bound the folder. */
    isOfOthers(rootId: string | null): boolean {
      const record = rootId === null ? null : records.hostRecord(rootId);
      return record !== null && !records.isOwn(record);
    },
    /** The Core project of a run's folder, when the signed-in account bound it. */
    projectOfRun(rootId: string | null, runId: string | null): string | null {
      const known = rootId ?? rootOf(runId);
      const record = known === null ? null : records.hostRecord(known);
      return record && records.isStrictlyOwn(record) ? record.projectId : null;
    },
  };
}
