/** Whether a run works in a bound folder of this computer, rather than in the cloud. */
import { existsSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import { buildLocalRunTargetRequest } from '../../../core-adapter/projects/localWorkspaceBinding.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import type { FolderRecords } from './folderRecords.ts';
import { isWithin } from './protectedFolders.ts';

export interface RunTargetsOptions {
  records: Pick<
    FolderRecords,
    'all' | 'isOwn' | 'isRootThere' | 'absoluteRootOf' | 'bindingForProject' | 'rootPathForProject'
  >;
  /** The person's own setting for this computer. */
  agentDispatch(): boolean;
}
export type RunTarget = ReturnType<typeof buildLocalRunTargetRequest>;

const realOf = (path: string) => realPathOf(path) ?? resolve(path);

/** Any doubt answers null, and the run stays in the cloud. */
export function createRunTargets({ records, agentDispatch }: RunTargetsOptions) {
  /** It would be worked in. Where nothing is, the Runner refuses, and the person hears what is missing. */
  function hasOtherInPlace(projectId: string | null): boolean {
    return !records.isRootThere(projectId) && existsSync(records.rootPathForProject(projectId) ?? '');
  }

  function runTargetForProject(projectId: string | null): RunTarget | null {
    const folder = agentDispatch() ? records.bindingForProject(projectId) : null;
    if (
      !folder?.attached ||
      hasOtherInPlace(projectId) ||
      folder.storageLocation !== 'device' ||
      !folder.workspaceBindingId
    )
      return null;
    return folder.coreRegistration.state === 'registered'
      ? buildLocalRunTargetRequest(folder.workspaceBindingId)
      : null;
  }

  /** Of a folder that stands in a message. */
  function runTargetForFolder(folder: string): RunTarget | null {
    if (!agentDispatch() || !isAbsolute(folder)) return null;
    const place = realOf(folder);
    for (const record of records.all()) {
      const root = record.projectId && records.isOwn(record) ? records.absoluteRootOf(record.displayPath) : null;
      const target = root && isWithin(realOf(root), place) ? runTargetForProject(record.projectId) : null;
      if (target) return target;
    }
    return null;
  }

  return {
    runTargetForProject,
    runTargetForFolder,
    /** Of a message: a folder in it says more than the project that it belongs to. */
    runTargetFor({ projectId, folders }: { projectId: unknown; folders: readonly string[] }): RunTarget | null {
      const ofFolder = folders.map(runTargetForFolder).find(target => target !== null);
      return ofFolder ?? runTargetForProject(typeof projectId === 'string' ? projectId : null);
    },
  };
}
export type RunTargets = ReturnType<typeof createRunTargets>;
