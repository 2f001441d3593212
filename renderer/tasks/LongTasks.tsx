/** Long tasks of agents: those that go on, and those that are over. */
import type { AssistantAgentTaskPause } from '../../core-adapter/run-step-facts/agent-task/agentTaskState.ts';
import { Button } from '../design/Button.tsx';
import { CheckIcon, CloseIcon, TasksIcon } from '../design/icons.tsx';
import { Refused } from '../page/Answered.tsx';
import { isGone, isSo, useAction } from '../page/answers.ts';
import { openView } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { type Text, useLanguage, useText, useWords } from '../words/useWords.ts';
import { goOnWith } from './goOnWith.ts';
import { taskList } from './stores.ts';
import { isEnded, type ListedTask } from './taskList.ts';
import { tasksWords } from './tasksWords.ts';

const useAbout = () => {
  const t = useWords(tasksWords);
  const say = useText();
  const language = useLanguage();
  const figure = (value: number) => value.toLocaleString(language === 'zh' ? 'zh-CN' : 'en');
  return ({ currentStep, plan, budget, isStuck, view }: ListedTask) => {
    const { currentStep: at, totalSteps: of } = { currentStep: 0, totalSteps: 0, ...plan };
    return [
      isStuck && t.stuck,
      view?.pause && say(pauseWords(view.pause)),
      at && of && t.stepOf(at, of),
      currentStep,
      budget && budget.limitCredits > 0 && t.credits(figure(budget.spentCredits), figure(budget.limitCredits)),
    ]
      .filter(Boolean)
      .join(' · ');
  };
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
  /** Of its chat, where that is in the list. */
  title: string | undefined;
}

/** Its details, beside the list. */
function Details({ task: { taskId, runId, conversationId: chat, conversationTitle }, title }: TaskProps) {
  const t = useWords(tasksWords);
  const ref = { taskId, runId, chat, title: title || conversationTitle || t.untitled };
  return (
    <Button size="small" kind="quiet" onClick={() => openView('task', ref)}>
      {t.details}
    </Button>
  );
}

export const useStop = (runId: string) =>
  useAction(
    () => api.run.cancel(runId, 'user_stop'),
    // It may take a moment to end.
    async () => (await isGone(taskList.load, one => one.runId === runId && !isEnded(one))) || null,
  );

export function RunningTask({ task, title }: TaskProps) {
  const t = useWords(tasksWords);
  const about = useAbout();
  const { conversationId, conversationTitle, runId, isStuck } = task;
  const stopping = useStop(runId);
  return (
    <li data-turn={isStuck ? '' : undefined}>
      <TasksIcon />
      <div>
        <p>{title || conversationTitle || t.untitled}</p>
        <small>{about(task)}</small>
        <Refused refusal={stopping.refusal}>{t.notStopped}</Refused>
      </div>
      <Details task={task} title={title} />
      <Button size="small" kind="quiet" busy={stopping.isBusy} onClick={() => void stopping.run().then(taskList.load)}>
        {t.stop}
      </Button>
      <Button size="small" onClick={() => route.openChat(conversationId)}>
        {t.openChat}
      </Button>
    </li>
  );
}

function EndedTask({ task, title, isNew }: TaskProps & { isNew: boolean }) {
  const t = useWords(tasksWords);
  const { taskId, conversationId, conversationTitle, group, state, continuable, updatedAt } = task;
  const language = useLanguage();
  const goingOn = useAction(() => goOnWith(taskId, conversationId, t.goOnWith));
  const isDone = group === 'completed';
  const end = isDone ? t.done : state === 'cancelled' ? t.stopped : t.failed;
  const at = updatedAt && new Date(updatedAt).toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' });
  return (
    <li data-new={isNew || undefined}>
      {isDone ? <CheckIcon /> : <CloseIcon />}
      <div>
        <p>
          {title || conversationTitle || t.untitled}
          {isNew && <span className="Unseen"> · {t.isNew}</span>}
        </p>
        <small>{[end, at].filter(Boolean).join(' · ')}</small>
        <Refused refusal={goingOn.refusal}>{t.notGoingOn}</Refused>
      </div>
      <Details task={task} title={title} />
      {continuable && (
        <Button size="small" busy={goingOn.isBusy} onClick={() => void goingOn.run().then(taskList.load)}>
          {t.goOn}
        </Button>
      )}
      <Button size="small" kind={continuable ? 'quiet' : 'plain'} onClick={() => route.openChat(conversationId)}>
        {t.openChat}
      </Button>
    </li>
  );
}

export function EndedTasks({ titleOf }: { titleOf(id: string): string | undefined }) {
  const t = useWords(tasksWords);
  const tasks = useStore(taskList, held => held.tasks);
  const reminders = useStore(taskList, held => held.reminders);
  const hasMore = useStore(taskList, held => held.nextCursor !== null);
  const loading = useAction(taskList.loadMore);
  const seeing = useAction(
    () => api.notifications.markAllRead(),
    async () => (await isSo(api.notifications.refresh, ({ items }) => items.every(one => one.read))) || null,
  );
  const ended = tasks.filter(isEnded);
  if (ended.length === 0) return null;
  const unread = reminders.filter(one => !one.read);
  return (
    <section>
      <div className="TasksPage-head">
        <h2>{t.finished}</h2>
        {unread.length > 0 && (
          <Button size="small" kind="quiet" busy={seeing.isBusy} onClick={() => void seeing.run()}>
            {t.seeAll}
          </Button>
        )}
      </div>
      <Refused refusal={seeing.refusal}>{t.notSeen}</Refused>
      <ul className="TasksPage-list">
        {ended.map(task => (
          <EndedTask
            key={task.taskId}
            task={task}
            title={titleOf(task.conversationId)}
            isNew={unread.some(one => one.taskId === task.taskId || one.runId === task.runId)}
          />
        ))}
      </ul>
      {hasMore && (
        <Button size="small" kind="quiet" busy={loading.isBusy} onClick={() => void loading.run()}>
          {t.showMore}
        </Button>
      )}
      <Refused refusal={loading.refusal}>{t.noMore}</Refused>
    </section>
  );
}
