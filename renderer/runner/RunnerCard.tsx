import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { useRunnerStatus } from './folders/useRunnerStatus.ts';
import { lifecycleWords, reasonWords, runnerWords } from './runnerWords.ts';

/** Where only the person starts it again. */
const GIVEN_UP = ['stopped', 'crash_loop', 'degraded'];

/** Whether the assistant can work on this computer, and what to do when it can't. */
export function RunnerCard() {
  const t = useWords(runnerWords);
  const lifecycles = useWords(lifecycleWords);
  const reasons: Partial<Record<string, string>> = useWords(reasonWords);
  const status = useRunnerStatus();
  const restarting = useAction(() => api.localRunner.restart());
  return (
    <Card title={t.runner} about={t.about}>
      <Answered of={status} lines={1}>
        {({ lifecycle, detail, runnerVersion, featureEnabled }) => (
          <>
            <CardRow label={lifecycles[lifecycle]} about={runnerVersion && t.version(runnerVersion)}>
              {featureEnabled && GIVEN_UP.includes(lifecycle) && (
                <Button busy={restarting.isBusy} onClick={() => void restarting.run()}>
                  {lifecycle === 'stopped' ? t.startIt : t.restart}
                </Button>
              )}
            </CardRow>
            {detail && detail !== 'user_restart' && GIVEN_UP.includes(lifecycle) && (
              <Notice kind="warning" {...(reasons[detail] === undefined && { code: detail })}>
                {reasons[detail] ?? lifecycles[lifecycle]}
              </Notice>
            )}
          </>
        )}
      </Answered>
    </Card>
  );
}
