import { readDeviceRunRevertResponse } from '../../../core-adapter/artifacts/deviceProjectEditWriteState.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import type { Undone } from '../../artifacts/undone.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import type { LineDetail } from '../state/lines.ts';
import { Undo } from './Undo.tsx';

/** On whichever computer the folder is: it kept what was there before. */
async function undo(runId: string): Promise<Undone | Refusal> {
  const path = localRunnerRoutes.revert.path({ localRunId: runId });
  const answer = await ask(api.core.localRunnerRelayRequest(path, { method: 'POST', body: {} })); // assumed
  if (isRefusal(answer)) return answer;
  const told = readDeviceRunRevertResponse(answer.payload, runId);
  if (!told) return { success: false };
  return { kept: told.conflicts ?? [], keptCount: told.conflictCount, isUnderWay: told.state === 'pending' };
}

/** Brings back the files of an edit that stopped halfway. */
export const UndoWrite = ({ runId }: Extract<LineDetail, { type: 'undoWrite' }>) => (
  <Undo id={runId} undo={() => undo(runId)} />
);
