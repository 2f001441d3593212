import type { LocalRunnerStatus } from '../../window-contract/requests/runner/runnerHost.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { useRunnerStatus } from './folders/useRunnerStatus.ts';
import { abilityWords, lifecycleWords, reasonWords, runnerWords } from './runnerWords.ts';

/** Where only the person starts it again. */
const GIVEN_UP = ['stopped', 'crash_loop', 'degraded'];
const UP = ['running', 'degraded'];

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
        {({ lifecycle, detail, runnerVersion, featureEnabled, ...status }) => (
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
                {reasons[detail] ?? t.unknownReason}
              </Notice>
            )}
            {UP.includes(lifecycle) && <Abilities of={status} />}
          </>
        )}
      </Answered>
    </Card>
  );
}

/** How far it gets, now that it runs. */
function Abilities({
  of: { device, sandbox, agent, highRiskApprovals },
}: {
  of: Pick<LocalRunnerStatus, 'device' | 'sandbox' | 'agent' | 'highRiskApprovals'>;
}) {
  const t = useWords(abilityWords);
  const resuming = useAction(
    () => operationAnswer(api.localRunner.resumeAgent()),
    async () => ((await api.localRunner.getStatus()).agent?.upgradeRequired ? null : true),
  );
  // That says no more than the words do.
  const cause = device.reason && device.reason !== 'device_offline' ? `(${device.reason})` : '';
  const isolation = sandbox?.strongIsolation ? t.strong : sandbox?.available ? t.on : t.off;
  const goOn = (
    <Button size="small" busy={resuming.isBusy} onClick={() => void resuming.run()}>
      {t.goOn}
    </Button>
  );
  return (
    <>
      <CardRow label={t.cloud} about={device.online ? t.connected : [t.notConnected, cause].join(' ')}>
        {null}
      </CardRow>
      <CardRow label={t.isolation} about={sandbox ? isolation : t.notReported}>
        {null}
      </CardRow>
      {agent?.upgradeRequired && (
        <Notice kind="warning" action={goOn}>
          {t.upgradeRequired}
        </Notice>
      )}
      {highRiskApprovals.mode !== 'native' && (
        <Notice kind="warning" code={highRiskApprovals.reasons.join(', ')}>
          {t.onlyRefused}
        </Notice>
      )}
    </>
  );
}
