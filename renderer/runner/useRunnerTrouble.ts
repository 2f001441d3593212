import { useAction } from '../page/answers.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { useRunnerStatus } from './folders/useRunnerStatus.ts';
import { lifecycleWords, runnerWords } from './runnerWords.ts';

/** Where there can be none, nothing that needs it is offered. */
const GOES_ON = ['running', 'starting', 'restarting', 'unsupported_platform'];
/** Where starting it again can help. */
const GIVEN_UP = ['stopped', 'crash_loop', 'degraded'];

/** Nothing works in folders while the Local Runner doesn't run. Null while it does, or is about to. */
export function useRunnerTrouble() {
  const t = useWords(runnerWords);
  const lifecycles = useWords(lifecycleWords);
  const { answer } = useRunnerStatus();
  const { isBusy, run } = useAction(() => api.localRunner.restart());
  if (!answer || GOES_ON.includes(answer.lifecycle)) return null;
  const { lifecycle, featureEnabled } = answer;
  return {
    words: `${t.runner} · ${lifecycles[lifecycle]}`,
    canRestart: featureEnabled && GIVEN_UP.includes(lifecycle),
    isStopped: lifecycle === 'stopped',
    isBusy,
    restart: () => void run(),
  };
}
