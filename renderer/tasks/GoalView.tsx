import { useState } from 'react';
import type { ContinuousTaskDetail } from '../../core-adapter/tasks/continuousTask.ts';
import {
  continuousTaskRemainingCount,
  isActiveContinuousTaskStatus,
} from '../../core-adapter/tasks/continuousTaskList.ts';
import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { CheckIcon, ClockIcon } from '../design/icons.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useStore } from '../state/createStore.ts';
import { useLanguage, useText, useWords } from '../words/useWords.ts';
import { SayToGoal } from './GoalAnswer.tsx';
import './TaskView.css';
import { goals } from './goalStores.ts';
import { dollars, stateOf } from './goals.ts';
import { goalWords } from './goalWords.ts';

const readRef = record({ taskId: text(200) });
const SHOWN = 20;
/** A round without news is no reason to worry yet. */
const STUCK_AFTER_ROUNDS = 2;

/** What a goal asks for, how far it is, and what the person can do about it. */
export default function GoalView({ of }: ViewProps) {
  const taskId = readRef(of)?.taskId ?? '';
  const detail = useStore(goals, held => held.get(taskId) ?? null);
  const reading = useAnswer(async () => (await goals.read(taskId)) ?? {}, taskId);
  return (
    <div className="TaskView">
      <Answered of={{ ...reading, answer: detail }} lines={6}>
        {held => <Goal detail={held} />}
      </Answered>
    </div>
  );
}

function Goal({ detail: { task, iterations, interjections } }: { detail: ContinuousTaskDetail }) {
  const t = useWords(goalWords);
  const say = useText();
  const language = useLanguage();
  const { taskId, goal, criteria, budget, status, iteration: rounds } = task;
  const [isAll, setAll] = useState(false);
  const controlling = useAction(goals.control);
  const isGoing = isActiveContinuousTaskStatus(status);
  const done = iterations.filter(one => one.progress?.did.length).toReversed();
  const does = (...[action, key]: [Parameters<typeof goals.control>[1], string?]) => ({
    size: 'small' as const,
    disabled: controlling.isBusy,
    onClick: () => void controlling.run(taskId, action, key),
  });
  const cost = t.spent(dollars(budget.spentMicroUsd, language), dollars(budget.limitMicroUsd, language));
  const criteriaMet = criteria.items.filter(one => one.status === 'met').length;
  const left = continuousTaskRemainingCount({ criteriaMet, criteriaTotal: criteria.items.length });
  const facts = [
    say(stateOf(task)),
    isGoing && left > 0 && t.left(left),
    isGoing && rounds.unchangedStreak >= STUCK_AFTER_ROUNDS && t.unchanged(rounds.unchangedStreak),
    cost,
  ];
  return (
    <>
      <p className="TaskView-text">{goal.text}</p>
      <p className="TaskView-state">{facts.filter(Boolean).join(' · ')}</p>
      {isGoing && (
        <div className="TaskView-actions">
          {status === 'paused' ? (
            <Button {...does('resume')}>{t.goOn}</Button>
          ) : (
            status === 'running' && <Button {...does('pause')}>{t.pause}</Button>
          )}
          {status !== 'awaiting_criteria_confirmation' && <Button {...does('accept')}>{t.accept}</Button>}
          <Button {...does('stop')}>{t.stop}</Button>
        </div>
      )}
      <Refused refusal={controlling.refusal}>{t.notDone}</Refused>
      <section>
        <h2>{t.doneWhen}</h2>
        <Rows isWhole label={t.doneWhen}>
          {criteria.items.map(({ key, text: words, status: state, checkKind }) => (
            <Row
              key={key}
              icon={state === 'met' ? CheckIcon : ClockIcon}
              title={words}
              about={state === 'met' && t.met}
            >
              {isGoing && checkKind === 'manual' && state !== 'met' && criteria.state === 'confirmed' && (
                <Button {...does('mark_manual_met', key)}>{t.met}</Button>
              )}
            </Row>
          ))}
        </Rows>
      </section>
      {done.length > 0 && (
        <section>
          <h2>{t.rounds}</h2>
          <dl>
            {done.slice(0, isAll ? undefined : SHOWN).map(({ iteration, progress }) => (
              <div key={iteration}>
                <dt>{t.round(iteration)}</dt>
                {progress!.did.map(line => (
                  <dd key={line}>{line}</dd>
                ))}
              </div>
            ))}
          </dl>
          {!isAll && done.length > SHOWN && (
            <Button size="small" kind="quiet" onClick={() => setAll(true)}>
              {t.showAll}
            </Button>
          )}
        </section>
      )}
      {interjections.some(one => one.text) && (
        <section>
          <h2>{t.said}</h2>
          {interjections.map(one => one.text && <p key={one.interjectionId}>{one.text}</p>)}
        </section>
      )}
      {isGoing && <SayToGoal taskId={taskId} label={t.addSomething} verb={t.add} />}
    </>
  );
}
