/** Core's own list of the account's folders, compared with what is known here. */
import { parseWorkspaceBindingListResponse } from '../../../core-adapter/projects/localWorkspaceBinding.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { sameJson } from '../../../shared/json.ts';
import type { CoreBindingView, CoreRegistration } from '../../../window-contract/requests/runner/runner.ts';
import { call } from '../connection/operation.ts';
import type { ControlRequest } from '../relay/controlRequest.ts';
import type { FolderRecords } from './folderRecords.ts';

export const createCoreBindings = (records: FolderRecords, control: ControlRequest) => () =>
  call(async (): Promise<CoreBindingView[]> => {
    const answer = await control('GET', LOCAL_RUNNER_CONTROL_ROUTES.bindings.path());
    let hasChanged = false;
    const views = parseWorkspaceBindingListResponse(answer).map(({ binding, manifest }) => {
      const { bindingId, projectId, rootId, rootLabel, generation, storageLocation, revokedAt } = binding;
      const record = records.all().find(one => one.workspaceBindingId === bindingId || one.rootId === rootId);
      const revoked = revokedAt !== undefined;
      const isHere = record !== undefined && storageLocation === 'device';
      const generationMismatch = isHere && !revoked && record.generation !== generation;
      if (isHere && record.rootId === rootId) {
        const failed = revoked ? 'workspace_binding_revoked' : 'workspace_binding_generation_conflict';
        const coreRegistration: CoreRegistration =
          revoked || generationMismatch
            ? { state: 'failed', code: failed, currentGeneration: generation }
            : {
                state: 'registered',
                code: record.attached ? null : record.coreRegistration.code,
                currentGeneration: null,
              };
        if (record.workspaceBindingId !== bindingId || !sameJson(record.coreRegistration, coreRegistration)) {
          records.change(rootId, { coreRegistration, workspaceBindingId: bindingId, projectId, storageLocation });
          hasChanged = true;
        }
      }
      return {
        bindingId,
        projectId,
        rootId,
        rootLabel,
        generation,
        storageLocation,
        revoked,
        generationMismatch,
        local: record !== undefined,
        fileCount: manifest?.fileCount ?? null,
        totalBytes: manifest?.totalBytes ?? null,
      };
    });
    if (hasChanged) records.emitBindings();
    return views;
  }, 'core_bindings_failed');
