import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { useAction } from '../page/answers.ts';
import { useRunnerStatus } from '../runner/folders/useRunnerStatus.ts';
import { lifecycleWords, runnerWords } from '../runner/runnerWords.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';

const GOES_ON = ['running', 'starting', 'restarting'];
/** Where starting it again can help. */
const GIVEN_UP = ['stopped', 'crash_loop', 'degraded'];

/** Nothing works in folders while the Local Runner doesn't run. */
export function RunnerTrouble() {
  const t = useWords(runnerWords);
  const lifecycles = useWords(lifecycleWords);
  const { answer } = useRunnerStatus();
  const restarting = useAction(() => api.localRunner.restart());
  if (!answer || GOES_ON.includes(answer.lifecycle)) return null;
  const { lifecycle, featureEnabled } = answer;
  const restart = featureEnabled && GIVEN_UP.includes(lifecycle) && (
    <Button size="small" busy={restarting.isBusy} onClick={() => void restarting.run()}>
      {lifecycle === 'stopped' ? t.startIt : t.restart}
    </Button>
  );
  return <Notice kind="warning" action={restart}>{`${t.runner} · ${lifecycles[lifecycle]}`}</Notice>;
}
