import type { LocalRunnerStatus } from '../../window-contract/requests/runner/runnerHost.ts';
import { Button } from '../design/Button.tsx';
import { AlertIcon, CheckIcon, DeviceIcon, InfoIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import type { AskedAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { commonWords } from '../words/common.ts';
import { settingsWords } from '../words/settings.ts';
import { useWords } from '../words/useWords.ts';
import { hasGivenUp, type Readiness, readinessOf } from './readiness.ts';
import { lifecycleWords, readinessWords, reasonWords, runnerWords } from './runnerWords.ts';
import './ThisComputer.css';

const { localRunner } = api;

/** As it should be, or on its way there. */
const CALM: readonly Readiness[] = ['inCloud', 'starting', 'restarting', 'unsupported_platform'];

/** The name of this computer, whether VeskBrell can work here, and what helps when it can't. */
export function ThisComputer({ name, runner }: { name: string; runner: AskedAnswer<LocalRunnerStatus> }) {
  const t = useWords(settingsWords);
  const words = useWords(readinessWords);
  const lifecycles = useWords(lifecycleWords);
  const status = runner.answer;
  const is = status && readinessOf(status);
  const Icon = is === 'ready' ? CheckIcon : is && CALM.includes(is) ? InfoIcon : AlertIcon;
  return (
    <section className="ThisComputer">
      <div className="ThisComputer-head">
        <span className="ThisComputer-icon">
          <DeviceIcon size={20} />
        </span>
        <div className="ThisComputer-words">
          <h2>{name}</h2>
          <p role="status" data-is={is === 'ready' ? 'good' : Icon === AlertIcon ? 'trouble' : undefined}>
            {is && (
              <>
                <Icon />
                {is in words
                  ? words[is as keyof typeof words]
                  : [!CALM.includes(is) && words.notNow, lifecycles[is as keyof typeof lifecycles]]
                      .filter(Boolean)
                      .join(' · ')}
              </>
            )}
            {!is && runner.refusal && t.notLoaded}
          </p>
        </div>
        {status ? <WayOut of={status} /> : runner.refusal && <LookAgain of={runner} />}
      </div>
      {status && <Reasons of={status} />}
    </section>
  );
}

function LookAgain({ of: { isAsking, again } }: { of: AskedAnswer<unknown> }) {
  const common = useWords(commonWords);
  return (
    <Button busy={isAsking} onClick={again}>
      {common.retry}
    </Button>
  );
}

function WayOut({ of }: { of: LocalRunnerStatus }) {
  const t = useWords(runnerWords);
  const restarting = useAction(() => localRunner.restart());
  const resuming = useAction(
    () => operationAnswer(localRunner.resumeAgent()),
    async () => ((await localRunner.getStatus()).agent?.upgradeRequired ? undefined : true),
  );
  if (readinessOf(of) === 'paused') {
    return (
      <Button busy={resuming.isBusy} onClick={() => void resuming.run()}>
        {t.goOn}
      </Button>
    );
  }
  if (!hasGivenUp(of)) return null;
  return (
    <Button kind="primary" busy={restarting.isBusy} onClick={() => void restarting.run()}>
      {of.lifecycle === 'stopped' ? t.startIt : t.restart}
    </Button>
  );
}

/** What the state alone doesn't tell. */
function Reasons({ of }: { of: LocalRunnerStatus }) {
  const t = useWords(runnerWords);
  const reasons: Partial<Record<string, string>> = useWords(reasonWords);
  const { lifecycle, detail, highRiskApprovals } = of;
  if (lifecycle === 'running') {
    if (highRiskApprovals.mode === 'native') return null;
    return (
      <Notice kind="warning" code={highRiskApprovals.reasons.join(', ')}>
        {t.onlyRefused}
      </Notice>
    );
  }
  if (!detail || detail === 'user_restart' || !['stopped', 'crash_loop', 'degraded'].includes(lifecycle)) return null;
  return (
    <Notice kind="warning" code={reasons[detail] === undefined ? detail : null}>
      {reasons[detail] ?? t.unknownReason}
    </Notice>
  );
}
