import { useEffect, useState } from 'react';
import type { LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { Button } from '../../design/Button.tsx';
import { Section } from '../../design/Card.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { openView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { projectsWords } from '../parts/projectsWords.ts';
import { isRunIn } from '../source/source.ts';
import { AllowAhead } from './AllowAhead.tsx';
import { localRuns } from './programs.ts';

const { localRunner } = api;

/** What goes on in a folder now, and how far the person has let it go. */
export function RunningTasks({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const runs = useStore(localRuns, held => held.runs).filter(isRunIn(folder));
  if (runs.length === 0) return null;
  return (
    <Section title={t.running}>
      <Rows isWhole>
        {runs.map(run => (
          <Task key={run.runId} run={run} folder={folder} />
        ))}
      </Rows>
    </Section>
  );
}

function Task({ run: { runId, goal }, folder }: { run: LocalAgentRun; folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const { rootId, policy } = folder;
  const [isAllowing, setAllowing] = useState(false);
  const mayAsk = policy.runUnsandboxed !== undefined;
  const access = useAnswer(
    async () => (mayAsk ? operationAnswer(localRunner.fullAccessStatus(rootId, runId)) : null),
    mayAsk,
  );
  const { again } = access;
  useEffect(() => localRunner.onAgent(event => void (event.runId === runId && again())), [runId, again]);
  const words = { granted: t.isOutside, requested: t.wantsOutside }[String(access.answer?.state)];
  return (
    <Row
      title={goal ?? t.working}
      about={words}
      below={isAllowing && <AllowAhead runId={runId} rootId={rootId} onClose={() => setAllowing(false)} />}
    >
      <Button size="small" kind="quiet" onClick={() => setAllowing(true)}>
        {t.allowAhead}
      </Button>
      <Button size="small" onClick={() => openView('output', { runId })}>
        {t.lookAtIt}
      </Button>
    </Row>
  );
}
