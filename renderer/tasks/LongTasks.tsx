/** Long tasks of agents: those that go on, and those that are over. */
import { memo } from 'react';
import type { AssistantAgentTaskPause } from '../../core-adapter/run-step-facts/agent-task/agentTaskState.ts';
import { runningIn } from '../chat/state/chatState.ts';
import { chats } from '../chat/state/stores.ts';
import { Button } from '../design/Button.tsx';
import { AlertIcon, CheckIcon, CloseIcon, TasksIcon } from '../design/icons.tsx';
import { MenuItem } from '../design/Menu.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Refused } from '../page/Answered.tsx';
import { isGone, isSo, useAction } from '../page/answers.ts';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { openView } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { type Text, useLanguage, useText, useWords } from '../words/useWords.ts';
import { goOnWith } from './goOnWith.ts';
import { EndedAt, Since, Steps } from './HowFar.tsx';
import './LongTasks.css';
import { Part } from './Part.tsx';
import { taskList } from './stores.ts';
import { isEnded, type ListedTask } from './taskList.ts';
import { tasksWords } from './tasksWords.ts';

/** How far it is, and for how long it has been at work. */
const useAbout = () => {
  const t = useWords(tasksWords);
  const say = useText();
  const language = useLanguage();
  const figure = (value: number) => value.toLocaleString(language === 'zh' ? 'zh-CN' : 'en');
  return ({ currentStep, budget, isStuck, view }: ListedTask) =>
    [
      isStuck && t.stuck,
      view?.pause && say(pauseWords(view.pause)),
      currentStep,
      budget && budget.limitCredits > 0 && t.credits(figure(budget.spentCredits), figure(budget.limitCredits)),
    ]
      .filter(Boolean)
      .join(' · ');
};

/** What it waits for, in Core's own words where it has any. */
export const pauseWords = ({ reason, detail }: AssistantAgentTaskPause) =>
  detail ?? (Object.hasOwn(PAUSES, reason) ? PAUSES[reason]! : tasksWords.paused);
const PAUSES: Readonly<Record<string, Text>> = {
  executor_offline: tasksWords.waitsForComputer,
  runner_restarted: tasksWords.waitsForComputer,
  clarification_required: tasksWords.waitsForAnswer,
  user_input: tasksWords.waitsForAnswer,
  approval_required: tasksWords.waitsForAnswer,
};

interface TaskProps {
  task: ListedTask;
  name: string;
}

const openDetails = ({ taskId, runId, conversationId: chat }: ListedTask, title: string) =>
  openView('task', { taskId, runId, chat, title });

export const useStop = (runId: string) =>
  useAction(
    () => api.run.cancel(runId, 'user_stop'),
    // It may take a moment to end.
    async () => (await isGone(taskList.load, one => one.runId === runId && !isEnded(one))) || undefined,
  );

export const RunningTask = memo(({ task, name }: TaskProps) => {
  const t = useWords(tasksWords);
  const about = useAbout();
  const { conversationId, runId, isStuck, plan, startedAt } = task;
  const stopping = useStop(runId);
  const { currentStep: at, totalSteps: of } = { currentStep: 0, totalSteps: 0, ...plan };
  return (
    <Row
      icon={TasksIcon}
      is={isStuck ? 'turn' : undefined}
      title={name}
      isBusy={stopping.isBusy}
      about={stopping.isBusy ? t.stopping : about(task)}
      end={at && of ? <Steps at={at} of={of} /> : <Since at={startedAt} />}
      onPress={() => route.openChat(conversationId)}
      below={stopping.refusal && <Refused refusal={stopping.refusal}>{t.notStopped}</Refused>}
    >
      <MoreMenu of={name}>
        <MenuItem onClick={() => openDetails(task, name)}>{t.details}</MenuItem>
        <MenuItem disabled={stopping.isBusy} onClick={() => void stopping.run().then(taskList.load)}>
          {t.stop}
        </MenuItem>
      </MoreMenu>
    </Row>
  );
});

const EndedTask = memo(({ task, name, isNew }: TaskProps & { isNew: boolean }) => {
  const t = useWords(tasksWords);
  const { taskId, conversationId, group, state, continuable, updatedAt, stepCount, plan } = task;
  const goingOn = useAction(() => goOnWith(taskId, conversationId, t.goOnWith));
  const isDone = group === 'completed';
  const { currentStep: at, totalSteps: of } = { currentStep: 0, totalSteps: 0, ...plan };
  const end = isDone
    ? [stepCount > 0 ? t.doneIn(stepCount) : t.done]
    : [state === 'cancelled' ? t.stopped : t.failed, at && of && t.endedAt(at, of)];
  return (
    <Row
      icon={isDone ? CheckIcon : state === 'cancelled' ? CloseIcon : AlertIcon}
      is={isNew ? 'new' : undefined}
      title={name}
      about={end.filter(Boolean).join(' · ')}
      end={
        <>
          {updatedAt && <EndedAt at={updatedAt} />}
          {isNew && (
            <span className="NewMark">
              <span className="Unseen">{t.isNew}</span>
            </span>
          )}
        </>
      }
      onPress={() => route.openChat(conversationId)}
      below={goingOn.refusal && <Refused refusal={goingOn.refusal}>{t.notGoingOn}</Refused>}
    >
      {continuable && (
        <Button size="small" busy={goingOn.isBusy} onClick={() => void goingOn.run().then(taskList.load)}>
          {t.goOn}
        </Button>
      )}
      <MoreMenu of={name}>
        <MenuItem onClick={() => openDetails(task, name)}>{t.details}</MenuItem>
      </MoreMenu>
    </Row>
  );
});

export function EndedTasks({ nameOf }: { nameOf(task: ListedTask): string }) {
  const t = useWords(tasksWords);
  const tasks = useStore(taskList, held => held.tasks);
  const reminders = useStore(taskList, held => held.reminders);
  const hasMore = useStore(taskList, held => held.nextCursor !== null);
  const loading = useAction(taskList.loadMore);
  const seeing = useAction(
    () => api.notifications.markAllRead(),
    async () => (await isSo(api.notifications.refresh, ({ items }) => items.every(one => one.read))) || undefined,
  );
  // It is told as running until its answer is there.
  const going = useStore(chats, all => [...all.values()].map(chat => runningIn(chat)?.runId).join(' '));
  const ended = tasks.filter(task => isEnded(task) && !going.split(' ').includes(task.runId));
  if (ended.length === 0) return null;
  const unread = reminders.filter(one => !one.read);
  return (
    <Part
      title={t.finished}
      action={
        unread.length > 0 && (
          <Button size="small" kind="quiet" busy={seeing.isBusy} onClick={() => void seeing.run()}>
            {t.seeAll}
          </Button>
        )
      }
    >
      <Refused refusal={seeing.refusal}>{t.notSeen}</Refused>
      <Rows label={t.finished}>
        {ended.map(task => (
          <EndedTask
            key={task.taskId}
            task={task}
            name={nameOf(task)}
            isNew={unread.some(one => one.taskId === task.taskId || one.runId === task.runId)}
          />
        ))}
      </Rows>
      {hasMore && (
        <Button size="small" kind="quiet" busy={loading.isBusy} onClick={() => void loading.run()}>
          {t.showMore}
        </Button>
      )}
      <Refused refusal={loading.refusal}>{t.noMore}</Refused>
    </Part>
  );
}
