import { useEffect, useMemo } from 'react';
import type { CommandBusHydrate } from '../../../core-adapter/projects/commandBus.ts';
import { isRecord, own, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useReady } from '../../page/useReady.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { DiffLines } from '../changes/DiffLines.tsx';
import type { DiffLine } from '../changes/difference.ts';
import { commandBus, valueOrRefusal } from '../core/coreClients.ts';
import { decidePlan, PLAN_CHANGED, planEnds, readPlan, type ShownPlan } from '../core/decidePlan.ts';
import { planEndOf } from '../core/plans.ts';
import { onProjectChanges } from '../core/projectList.ts';
import './PlanView.css';
import { cloudWords } from './cloudWords.ts';

const readRef = record({ commandId: text(512), projectId: text(512) });

/** What a plan will change in a project, and the person's word on it. */
export function PlanView({ of }: ViewProps) {
  const ref = readRef(of);
  return <div className="PlanView">{ref ? <Plan key={ref.commandId} {...ref} /> : null}</div>;
}

function Plan({ commandId, projectId }: { commandId: string; projectId: string }) {
  const t = useWords(cloudWords);
  const plan = useAnswer(() => valueOrRefusal(() => readPlan(commandId)), commandId);
  const { again } = plan;
  // It may be decided here, on the message field, or elsewhere.
  useEffect(() => onProjectChanges(again), [again]);
  const known = useStore(planEnds, held => held[commandId]);
  const deciding = useAction(decidePlan);
  // Core may plan anew while the person presses.
  const isReady = useReady(plan.answer?.plan?.planDigest ?? '');
  const decide = (shown: ShownPlan, isApplied: boolean) => isReady && void deciding.run(shown, isApplied);
  return (
    <Answered of={plan}>
      {hydrate => {
        const end = known ?? planEndOf(hydrate);
        return (
          <section>
            {end === 'open' && (
              <header>
                <h3>{t.changes}</h3>
                <Button
                  size="small"
                  disabled={deciding.isBusy}
                  aria-disabled={!isReady || undefined}
                  onClick={() => decide(hydrate, false)}
                >
                  {t.leave}
                </Button>
                <Button
                  size="small"
                  kind="primary"
                  busy={deciding.isBusy}
                  aria-disabled={!isReady || undefined}
                  onClick={() => decide(hydrate, true)}
                >
                  {t.apply}
                </Button>
              </header>
            )}
            {end === 'applied' && <Notice kind="good">{t.applied}</Notice>}
            {end === 'left' && <Notice>{t.left}</Notice>}
            {end === 'conflicted' && (
              <Notice
                kind="warning"
                action={
                  <Button size="small" onClick={() => openView('files', { projectId, rootId: null })}>
                    {t.seeNow}
                  </Button>
                }
              >
                {t.conflicted}
              </Notice>
            )}
            {deciding.refusal?.code === PLAN_CHANGED ? (
              <Notice kind="warning">{t.planChanged}</Notice>
            ) : (
              <Refused refusal={deciding.refusal}>{t.notDecided}</Refused>
            )}
            {end === 'open' && hydrate.command.changesetId && (
              <Syntax projectId={projectId} changesetId={hydrate.command.changesetId} />
            )}
            <Operations hydrate={hydrate} />
          </section>
        );
      }}
    </Answered>
  );
}

/** Says before anything counts where a text would no longer be read as what it is. */
function Syntax({ projectId, changesetId }: { projectId: string; changesetId: string }) {
  const t = useWords(cloudWords);
  // A Core that cannot tell is no trouble.
  const { answer } = useAnswer(() => valueOrRefusal(() => commandBus.syntaxCheck(projectId, changesetId)), changesetId);
  const broken = answer?.files.filter(({ status }) => status === 'failed') ?? [];
  return broken.map(({ relativePath, diagnostics: [first] }) => (
    <Notice key={relativePath} kind="warning">
      {t.broken(relativePath, first!.line)} {first!.message}
    </Notice>
  ));
}

function Operations({ hydrate: { plan } }: { hydrate: CommandBusHydrate }) {
  const t = useWords(cloudWords);
  if (!plan || plan.operations.length === 0) return <Nothing>{t.changes}</Nothing>;
  return (
    <ul>
      {plan.operations.map(operation => (
        <li key={operation.ordinal}>
          <div className="PlanView-file">
            <span>{String(own(operation, 'relativePath') ?? own(operation, 'action'))}</span>
            {operation.effect && <small>{t.effect(operation.effect)}</small>}
          </div>
          <Hunks patch={own(operation, 'patch')} />
        </li>
      ))}
    </ul>
  );
}

const SIGNS: readonly string[] = ['+', '-', ' '] satisfies DiffLine['is'][];

function linesOf(value: unknown, sign = ''): DiffLine[] {
  if (typeof value !== 'string' || value === '') return [];
  const lines = value.replace(/\r?\n$/, '').split(/\r?\n/);
  return lines.map(line => {
    const is = sign || (line[0] ?? '');
    const isKnown = SIGNS.includes(is);
    const text = sign || !isKnown ? line : line.slice(1);
    return { is: isKnown ? (is as DiffLine['is']) : ' ', from: null, to: null, text, pair: null, isOpen: false };
  });
}

/** What goes, and what comes in its place. */
function Hunks({ patch }: { patch: unknown }) {
  const shown = useMemo(() => {
    if (!isRecord(patch)) return [];
    const { hunks, unifiedDiff } = patch;
    if (!Array.isArray(hunks)) return [linesOf(unifiedDiff)];
    return hunks.filter(isRecord).map(hunk => [...linesOf(hunk['find'], '-'), ...linesOf(hunk['replace'], '+')]);
  }, [patch]);
  return shown.some(lines => lines.length > 0) && <DiffLines hunks={shown} />;
}
