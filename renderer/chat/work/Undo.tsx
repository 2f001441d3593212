import { artifactWords } from '../../artifacts/artifactWords.ts';
import { type Undone, undoneText } from '../../artifacts/undone.ts';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useKeptAction } from '../../page/keptAction.ts';
import type { Refusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';

/** Takes back what was written into a folder, and says afterwards what became of it. */
export function Undo({ id, undo }: { id: string; undo(): Promise<Undone | Refusal> }) {
  const t = useWords(artifactWords);
  const { answer, refusal, isBusy, run } = useKeptAction(`undo ${id}`, undo);
  if (answer) return <p className="Work-text">{undoneText(answer, t)}</p>;
  return (
    <div>
      <Button size="small" busy={isBusy} onClick={() => void run()}>
        {t.undo}
      </Button>
      <Refused refusal={refusal}>{t.notUndone}</Refused>
    </div>
  );
}
