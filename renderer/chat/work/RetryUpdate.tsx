import { artifactWords } from '../../artifacts/artifactWords.ts';
import { failureOf } from '../../artifacts/failure.ts';
import { putIntoProject } from '../../artifacts/intoProject.ts';
import { Button } from '../../design/Button.tsx';
import { useAction } from '../../page/answers.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import type { LineDetail } from '../state/lines.ts';

/** Writes into the project's folder once more what did not get there, or from a subfolder to its top. */
export function RetryUpdate({ version, bindingId, action }: Extract<LineDetail, { type: 'retryUpdate' }>) {
  const t = useWords(artifactWords);
  const common = useWords(commonWords);
  const { answer, refusal, isBusy, run } = useAction(() => putIntoProject(version, bindingId, action));
  if (answer) return <p className="Work-text">{t.savedInProject(answer.paths.length === 1 ? answer.paths[0]! : '')}</p>;
  const failure = refusal && failureOf({ command: null, refusal }, t);
  return (
    <div>
      <Button size="small" busy={isBusy} onClick={() => void run()}>
        {action ? t.moveToRoot : common.retry}
      </Button>
      {failure && !isBusy && <p className="Work-text">{failure.text}</p>}
    </div>
  );
}
