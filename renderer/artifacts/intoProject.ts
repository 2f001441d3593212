/** What belongs to a project goes into its folder: Core has it written there, on whichever computer the folder is. */
import { parseProjectUpdateApplyResponse } from '../../core-adapter/run-step-facts/projectUpdateFacts.ts';
import { localRunnerRoutes } from '../../core-contracts/runner/routes.ts';
import type { ArtifactVersionRef } from '../../window-contract/requests/artifactNative.ts';
import { api, ask, isRefusal, type Refusal } from '../state/bridge.ts';

const WAIT_MS = 15_000;
const MAX_ASKS = 20;
const AGAIN_AFTER_MS = 1_000;

/** The paths in the project that were written or hold it already. */
export async function putIntoProject(
  { artifactId, artifactVersionId }: ArtifactVersionRef,
  bindingId: string,
): Promise<{ paths: string[] } | Refusal> {
  const refused = (code?: string, error?: string): Refusal => ({
    ...{ success: false, ...(code !== undefined && { code }), ...(error !== undefined && { error }) },
  });
  const path = localRunnerRoutes.projectUpdate.pathOrNull({ bindingId });
  if (!path) return refused();
  const body = { artifactId, artifactVersionId }; // assumed
  const begun = await ask(api.core.localRunnerRelayRequest(path, { method: 'POST', body }));
  if (isRefusal(begun)) return begun;
  let told = parseProjectUpdateApplyResponse(begun.payload);
  for (let asks = 0; told?.state === 'pending'; asks++) {
    if (asks === MAX_ASKS) return refused('native_artifact_watch_timeout');
    if (asks > 0) await new Promise(again => setTimeout(again, AGAIN_AFTER_MS));
    const ids = { bindingId, projectUpdateCommandId: told.commandId, waitMs: WAIT_MS };
    const answer = await ask(api.core.localRunnerRelayRequest(localRunnerRoutes.projectUpdatePoll.path(ids)));
    if (!isRefusal(answer)) told = parseProjectUpdateApplyResponse(answer.payload);
    // It goes on, also while nobody here hears of it: only Core's own word ends it.
    else if (answer.status && answer.status < 500 && answer.status !== 429) return answer;
  }
  if (!told) return refused();
  const { stepId, files, safeCode, publicDetail } = told.update;
  if (stepId === 'project.update.conflict') return refused('project_update_conflict');
  if (stepId === 'project.update.failed') return refused(safeCode, publicDetail);
  return { paths: files?.map(file => file.path) ?? [] };
}
