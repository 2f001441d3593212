/** What belongs to a project goes into its folder: Core has it written there, on whichever computer the folder is. */
import {
  type ProjectUpdateReverted,
  readProjectUpdateUndoResponse,
} from '../../core-adapter/conversation-facts/progress/projectUpdateRevert.ts';
import { parseProjectUpdateApplyResponse } from '../../core-adapter/run-step-facts/projectUpdateFacts.ts';
import { localRunnerRoutes } from '../../core-contracts/runner/routes.ts';
import type { ArtifactVersionRef } from '../../window-contract/requests/artifactNative.ts';
import { keepAnswer } from '../page/keptAction.ts';
import { api, ask, isRefusal, type Refusal, settled } from '../state/bridge.ts';
import type { Undone } from './undone.ts';

const WAIT_MS = 15_000;
const MAX_ASKS = 20;
const AGAIN_AFTER_MS = 1_000;
const REPORTED_WITHIN_MS = 20_000;

/** The command that put something into a project. */
export interface ProjectUpdateCommand {
  bindingId: string;
  projectUpdateCommandId: string;
}
export interface PutIntoProject {
  /** That were written or hold it already. */
  paths: readonly string[];
  /** Null where it can't be undone. */
  update: ProjectUpdateCommand | null;
}

export async function putIntoProject(
  { artifactId, artifactVersionId }: ArtifactVersionRef,
  bindingId: string,
  action?: 'move_to_root',
): Promise<PutIntoProject | Refusal> {
  const refused = (code?: string, error?: string): Refusal => ({
    success: false,
    ...(code !== undefined && { code }),
    ...(error !== undefined && { error }),
  });
  const path = localRunnerRoutes.projectUpdate.pathOrNull({ bindingId });
  if (!path) return refused();
  const body = { artifactId, artifactVersionId, ...(action && { action }) }; // assumed
  const begin = () => ask(api.core.localRunnerRelayRequest(path, { method: 'POST', body }));
  // Asked once more, Core names the files as those that are there already.
  const begun = await settled(begin(), async () => {
    const again = await begin();
    return isRefusal(again) ? null : again;
  });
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
  const { stepId, files, safeCode, publicDetail, commandId, undoable } = told.update;
  if (stepId === 'project.update.conflict') return refused('project_update_conflict');
  if (stepId === 'project.update.failed') return refused(safeCode, publicDetail);
  const update = commandId && undoable !== false ? { bindingId, projectUpdateCommandId: commandId } : null;
  return { paths: files?.map(file => file.path) ?? [], update };
}

const undoneOf = ({ files }: ProjectUpdateReverted): Undone => ({
  kept: files.flatMap(({ path, outcome }) => (outcome === 'conflict' ? [path] : [])),
});

// The computer may take long to hear of it, and the person may have asked for it elsewhere.
api.localRunner.onAgent(({ projectUpdateReverted: told }) => {
  if (told) keepAnswer(`undo ${told.commandId}`, undoneOf(told));
});

/** Brings back what was there before, and names the files that stay because they were changed since. */
export async function undoInProject({
  bindingId,
  projectUpdateCommandId,
}: ProjectUpdateCommand): Promise<Undone | Refusal> {
  let stop = () => {};
  const reported = new Promise<Undone>(done => {
    const late = setTimeout(() => done({ kept: [], isUnderWay: true }), REPORTED_WITHIN_MS);
    const stopHearing = api.localRunner.onAgent(({ projectUpdateReverted: told }) => {
      if (told?.commandId === projectUpdateCommandId) done(undoneOf(told));
    });
    stop = () => {
      clearTimeout(late);
      stopHearing();
    };
  });
  const path = localRunnerRoutes.projectUpdateUndo.path({ bindingId, projectUpdateCommandId });
  const answer = await ask(api.core.localRunnerRelayRequest(path, { method: 'POST', body: {} }));
  const told = isRefusal(answer) ? null : readProjectUpdateUndoResponse(answer.payload);
  // The computer may have said that it is done although Core's answer was lost.
  const undone =
    told?.state === 'pending' ? await reported : told ? { kept: told.conflicts } : await Promise.race([reported, null]);
  stop();
  return undone ?? (isRefusal(answer) ? answer : { success: false });
}
