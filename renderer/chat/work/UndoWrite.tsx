import { readDeviceRunRevertResponse } from '../../../core-adapter/artifacts/deviceProjectEditWriteState.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { artifactWords } from '../../artifacts/artifactWords.ts';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useKeptAction } from '../../page/keptAction.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import type { LineDetail } from '../state/lines.ts';

/** On whichever computer the folder is: it kept what was there before. */
async function undo(runId: string) {
  const path = localRunnerRoutes.revert.path({ localRunId: runId });
  const answer = await ask(api.core.localRunnerRelayRequest(path, { method: 'POST', body: {} })); // assumed
  if (isRefusal(answer)) return answer;
  return readDeviceRunRevertResponse(answer.payload, runId) ?? { success: false as const };
}

/** Brings back the files of an edit that stopped halfway. */
export function UndoWrite({ runId }: Extract<LineDetail, { type: 'undoWrite' }>) {
  const t = useWords(artifactWords);
  const { answer, refusal, isBusy, run } = useKeptAction(`undo ${runId}`, () => undo(runId));
  if (answer) {
    const { state, conflicts, conflictCount } = answer;
    const kept = conflicts?.join(', ') || (conflictCount > 0 ? t.severalFiles(conflictCount) : '');
    const words = state === 'pending' ? t.undoUnderWay : kept ? t.keptInProject(kept) : t.undone;
    return <p className="Work-text">{words}</p>;
  }
  return (
    <div>
      <Button size="small" busy={isBusy} onClick={() => void run()}>
        {t.undo}
      </Button>
      <Refused refusal={refusal}>{t.notUndone}</Refused>
    </div>
  );
}
