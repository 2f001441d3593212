import { artifactWords } from '../../artifacts/artifactWords.ts';
import { failureOf } from '../../artifacts/failure.ts';
import { putIntoProject, undoInProject } from '../../artifacts/intoProject.ts';
import { Button } from '../../design/Button.tsx';
import { useKeptAction } from '../../page/keptAction.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import type { LineDetail } from '../state/lines.ts';
import { Undo } from './Undo.tsx';

/** What can still be done about that which the run wrote into a project's folder, or could not write there. */
export function ProjectUpdate({ version, update, can }: Extract<LineDetail, { type: 'projectUpdate' }>) {
  const t = useWords(artifactWords);
  const common = useWords(commonWords);
  const { bindingId, projectUpdateCommandId } = update;
  const { answer, refusal, isBusy, run } = useKeptAction(
    `put ${version.artifactVersionId} ${projectUpdateCommandId}`,
    (action?: 'move_to_root') => putIntoProject(version, bindingId, action),
  );
  // Once it was written anew, only that can be undone.
  const undone = answer
    ? answer.update
    : can.undo && projectUpdateCommandId
      ? { bindingId, projectUpdateCommandId }
      : null;
  const failure = refusal && failureOf({ command: null, refusal }, t);
  return (
    <>
      {answer && <p className="Work-text">{t.savedInProject(answer.paths.length === 1 ? answer.paths[0]! : '')}</p>}
      {!answer && can.retry && (
        <Button size="small" busy={isBusy} onClick={() => void run()}>
          {common.retry}
        </Button>
      )}
      {!answer && can.move && (
        <Button size="small" busy={isBusy} onClick={() => void run('move_to_root')}>
          {t.moveToRoot}
        </Button>
      )}
      {failure && !isBusy && <p className="Work-text">{failure.text}</p>}
      {undone && !isBusy && <Undo id={undone.projectUpdateCommandId} undo={() => undoInProject(undone)} />}
    </>
  );
}
