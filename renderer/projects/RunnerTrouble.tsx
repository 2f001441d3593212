import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { runnerWords } from '../runner/runnerWords.ts';
import { useRunnerTrouble } from '../runner/useRunnerTrouble.ts';
import { useWords } from '../words/useWords.ts';

/** Nothing works in folders while the Local Runner doesn't run. */
export function RunnerTrouble() {
  const t = useWords(runnerWords);
  const trouble = useRunnerTrouble();
  if (!trouble) return null;
  const restart = trouble.canRestart && (
    <Button size="small" busy={trouble.isBusy} onClick={trouble.restart}>
      {trouble.isStopped ? t.startIt : t.restart}
    </Button>
  );
  return (
    <Notice kind="warning" action={restart}>
      {trouble.words}
    </Notice>
  );
}
