import { artifactWords } from '../../artifacts/artifactWords.ts';
import { undoInProject } from '../../artifacts/intoProject.ts';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useWords } from '../../words/useWords.ts';
import type { LineDetail } from '../state/lines.ts';

/** Takes back what the run wrote into the project's folder. */
export function UndoUpdate({ update }: Extract<LineDetail, { type: 'undoUpdate' }>) {
  const t = useWords(artifactWords);
  const { answer, refusal, isBusy, run } = useAction(() => undoInProject(update));
  if (answer) {
    const kept = answer.kept.length > 0 ? t.keptInProject(answer.kept.join(', ')) : t.undone;
    return <p className="Work-text">{answer.isUnderWay ? t.undoUnderWay : kept}</p>;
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
