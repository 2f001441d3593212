import { useEffect, useRef } from 'react';
import { type BriefedStep, buildAgentTaskResumeBriefing } from '../../core-adapter/tasks/longTaskSummary.ts';
import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { CheckIcon, CloseIcon } from '../design/icons.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useLanguage, useText, useWords } from '../words/useWords.ts';
import { goOnWith } from './goOnWith.ts';
import { pauseWords, useStop } from './LongTasks.tsx';
import { taskList } from './stores.ts';
import './TaskView.css';
import { tasksWords } from './tasksWords.ts';

const readRef = record({ taskId: text(200), runId: text(200), chat: text(200) });
type Ref = NonNullable<ReturnType<typeof readRef>>;

/** How far a long task came, what did not work, and the ways on. */
export default function TaskView({ of }: ViewProps) {
  const ref = readRef(of);
  return ref ? <Task {...ref} /> : null;
}

function Task({ taskId, runId, chat }: Ref) {
  const t = useWords(tasksWords);
  const say = useText();
  const language = useLanguage();
  const listed = useStore(taskList, held => held.tasks.find(one => one.taskId === taskId));
  const task = useAnswer(async () => {
    const agentTask = await api.agentTasks.load(chat, runId);
    return agentTask ? { agentTask } : api.agentTasks.lookupTask(taskId);
  }, taskId);
  // Of one that this window follows, each change is heard.
  const news = listed?.view ? listed.state : listed?.updatedAt;
  const { again } = task;
  const known = useRef(news);
  useEffect(() => {
    if (known.current !== news) again();
    known.current = news;
  }, [news, again]);
  const stopping = useStop(runId);
  const goingOn = useAction(() => goOnWith(taskId, chat, t.goOnWith));
  return (
    <div className="TaskView">
      <Answered of={task} lines={6}>
        {({ agentTask: read }) => {
          const agentTask = listed?.view && listed.view.lastOrder > read.lastOrder ? listed.view : read;
          const told = buildAgentTaskResumeBriefing(agentTask, { now: Date.now(), language });
          const { stepsDone, stepsTotal, openQuestion, summary, completed, didNotWork, deadline } = told;
          const detailOf = ({ stepKey, reflection }: BriefedStep) => {
            const detail = agentTask.steps.find(one => one.stepKey === stepKey)?.failureDetail;
            return reflection ?? (detail ? say(detail) : null);
          };
          const until = deadline && new Date(deadline.at).toLocaleTimeString(language, { timeStyle: 'short' });
          const isGoing = listed?.group === 'running';
          return (
            <>
              <p className="TaskView-state">
                {[
                  listed?.isStuck && t.stuck,
                  t.stepsDone(stepsDone, stepsTotal),
                  isGoing && until && !deadline.passed && t.until(until),
                ]
                  .filter(Boolean)
                  .join(' · ')}
              </p>
              {summary && <p>{summary}</p>}
              {openQuestion ? <p>{openQuestion}</p> : agentTask.pause && <p>{say(pauseWords(agentTask.pause))}</p>}
              <div className="TaskView-actions">
                {isGoing && (
                  <Button size="small" busy={stopping.isBusy} onClick={() => void stopping.run().then(taskList.load)}>
                    {t.stop}
                  </Button>
                )}
                {!isGoing && (listed?.continuable ?? told.continuable) && (
                  <Button size="small" kind="primary" busy={goingOn.isBusy} onClick={() => void goingOn.run()}>
                    {t.goOn}
                  </Button>
                )}
              </div>
              <Refused refusal={stopping.refusal}>{t.notStopped}</Refused>
              <Refused refusal={goingOn.refusal}>{t.notGoingOn}</Refused>
              <Steps heading={t.didNotWork} Icon={CloseIcon} steps={didNotWork} detailOf={detailOf} t={t} />
              <Steps heading={t.isDone} Icon={CheckIcon} steps={completed} detailOf={() => null} t={t} />
            </>
          );
        }}
      </Answered>
    </div>
  );
}

interface StepsProps {
  heading: string;
  Icon: typeof CheckIcon;
  steps: readonly BriefedStep[];
  detailOf(step: BriefedStep): string | null;
  t: { tries(times: number): string };
}

function Steps({ heading, Icon, steps, detailOf, t }: StepsProps) {
  if (steps.length === 0) return null;
  return (
    <section>
      <h2>{heading}</h2>
      <Rows isWhole label={heading}>
        {steps.map(step => (
          <Row
            key={step.stepKey}
            icon={Icon}
            title={step.title}
            about={[step.attempt > 1 && t.tries(step.attempt), detailOf(step)].filter(Boolean).join(' · ')}
          />
        ))}
      </Rows>
    </section>
  );
}
