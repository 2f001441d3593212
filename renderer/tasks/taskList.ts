/** The person's long tasks, in all chats and from all their devices: what Core lists, and what has come since. */

import type { AssistantAgentTaskView } from '../../core-adapter/run-step-facts/agent-task/agentTaskState.ts';
import type {
  AgentTaskList,
  AgentTaskListGroup,
  AgentTaskListItem,
  LongTaskEscalation,
  TaskNotificationItem,
} from '../../core-adapter/tasks/agentTaskContracts.ts';
import { agentTaskListGroup } from '../../core-adapter/tasks/agentTaskContracts.ts';
import { classifyLongTaskBudgetState, LONG_TASK_STALE_AFTER_MS } from '../../core-adapter/tasks/longTaskHealth.ts';
import { detectRepeatedAgentSteps } from '../../core-adapter/tasks/longTaskLoops.ts';
import { BoundedMap } from '../../shared/boundedMap.ts';
import { type Cancel, type Clock, passedSince, systemClock } from '../../shared/clock.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { AgentTaskListQuery, AgentTaskUpdate } from '../../window-contract/requests/agentTasks.ts';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

export interface ListedTask extends AgentTaskListItem {
  /** Nothing was heard of it for a while, or it does the same again and again. */
  isStuck: boolean;
  /** As this window last heard of it; null for one that is followed elsewhere. */
  view: AssistantAgentTaskView | null;
}
export interface TaskList {
  tasks: readonly ListedTask[];
  nextCursor: string | null;
  /** False where Core keeps no list. */
  isThere: boolean;
  failure: Refusal | null;
  isLoaded: boolean;
  isAsking: boolean;
  reminders: readonly TaskNotificationItem[];
}

/** Several facts come at once; the list is read after the last of them. */
const SOON_MS = 700;
const LOOK_EVERY_MS = 30_000;
/** Nobody looks, but a task that is stuck is worth a reminder. */
const LOOK_HIDDEN_MS = 300_000;
const PAGE = 20;
const MOST = 100;
const HEARD_OF = 500;
/** What goes on is listed however many have ended since. */
const OPEN: readonly AgentTaskListGroup[] = ['running', 'awaiting_confirmation', 'budget_paused'];
export const isEnded = ({ group }: Pick<AgentTaskListItem, 'group'>) => !OPEN.includes(group);

export interface TaskListOptions {
  api: Pick<WindowApi, 'on' | 'agentTasks' | 'notifications'>;
  isSignedIn(): boolean;
  isVisible(): boolean;
  clock?: Clock;
}

export type TaskListStore = ReturnType<typeof createTaskList>;

export function createTaskList({ api, isSignedIn, isVisible, clock = systemClock }: TaskListOptions) {
  const store = createStore<TaskList>({
    tasks: [],
    nextCursor: null,
    isThere: true,
    failure: null,
    isLoaded: false,
    isAsking: false,
    reminders: [],
  });
  /** The newest views of tasks that this window has heard of, when, and after which request for the list. */
  const live = new BoundedMap<string, { update: AgentTaskUpdate; at: number; after: number }>(HEARD_OF);
  const escalated = new Set<string>();
  let asked = 0;
  let askedAt = 0;
  /** What Core says of a task is as old as this. */
  let readAt = 0;
  /** Older pages were asked for: they stay. */
  let hasOlder = false;
  let cancelSoon: Cancel | null = null;

  /** What Core lists, with what has come since: a task that has ended never opens again. */
  function withLive(task: AgentTaskListItem, listedBy: number): AgentTaskListItem {
    const held = live.get(task.taskId);
    if (!held) return task;
    const { state, budget, plan, steps, stepCount, continuable } = held.update.agentTask;
    const group = agentTaskListGroup(state);
    // Core's list may lag behind its own facts.
    const isLate = isEnded({ group }) && !isEnded(task);
    if (held.after < listedBy && !isLate) return task;
    if (isEnded(task) && group !== task.group) return task;
    const running = steps.findLast(step => step.lifecycle === 'running');
    return {
      ...task,
      state,
      group,
      budget: budget ?? task.budget,
      plan: plan ?? task.plan,
      currentStep: running?.title ?? task.currentStep,
      stepCount: Math.max(stepCount, task.stepCount),
      continuable: continuable ?? task.continuable,
      pendingConfirmation: state === 'awaiting_confirmation' ? task.pendingConfirmation : null,
    };
  }

  function judged(task: AgentTaskListItem): ListedTask {
    const held = live.get(task.taskId);
    const view = held?.update.agentTask ?? null;
    const heardAt = Math.max(Date.parse(task.updatedAt ?? '') || 0, held?.at ?? 0);
    const isSilent = heardAt > 0 && readAt - heardAt > LONG_TASK_STALE_AFTER_MS;
    const repeats = view !== null && detectRepeatedAgentSteps(view.steps) !== null;
    return { ...task, view, isStuck: task.group === 'running' && !view?.pause && (isSilent || repeats) };
  }

  /** The main process reminds the person, who may look at something else. */
  function escalate({ taskId, runId, conversationId, isStuck, group, budget }: ListedTask) {
    const { limitCredits = 0, spentCredits = 0 } = budget ?? {};
    const used = classifyLongTaskBudgetState(limitCredits > 0 ? spentCredits / limitCredits : 0, limitCredits > 0);
    const nearlyUsed = group === 'running' && (used === 'alert90' || used === 'over');
    const say = (kind: LongTaskEscalation['kind'], is: boolean) => {
      const key = `${kind} ${taskId}`;
      if (escalated.has(key) === is) return;
      const about = { conversationId, runId, taskId, kind };
      if (is) escalated.add(key);
      else escalated.delete(key);
      void ask(is ? api.notifications.raiseLocal(about) : api.notifications.rearmLocal(about));
    };
    say('stalled', isStuck);
    say('budget90', nearlyUsed);
  }

  function show(tasks: readonly AgentTaskListItem[], more: Partial<TaskList> = {}) {
    const listed = tasks.map(judged);
    for (const task of listed) escalate(task);
    store.set(held => ({ ...held, ...more, tasks: listed }));
  }

  async function read(query: AgentTaskListQuery): Promise<AgentTaskList | Refusal> {
    const answer = await ask(api.agentTasks.list(query));
    if ('tasks' in answer) return answer;
    if ('available' in answer && !answer.available) store.set(held => ({ ...held, isThere: false }));
    return answer;
  }
  const isRead = (answer: AgentTaskList | Refusal): answer is AgentTaskList => 'tasks' in answer;

  /** Null when Core didn't tell all of it. */
  async function load(): Promise<readonly ListedTask[] | null> {
    if (!isSignedIn()) return null;
    const [mine, at] = [++asked, clock.now()];
    askedAt = at;
    store.set(held => (held.isAsking ? held : { ...held, isAsking: true }));
    const failed = (failure: Refusal) => {
      store.set(held => ({ ...held, failure, isLoaded: true, isAsking: false }));
      return null;
    };
    const newest = await read({ limit: PAGE });
    if (mine !== asked) return null;
    if (!isRead(newest)) return failed(newest);
    const isWhole = newest.nextCursor === null;
    const further = isWhole ? [] : await Promise.all(OPEN.map(group => read({ groups: [group], limit: MOST })));
    if (mine !== asked) return null;
    const failure = further.find(one => !isRead(one)) as Refusal | undefined;
    if (failure) return failed(failure);
    readAt = at;
    const listed = new Map<string, AgentTaskListItem>();
    for (const task of [newest, ...further.filter(isRead)].flatMap(one => one.tasks)) {
      if (!listed.has(task.taskId)) listed.set(task.taskId, withLive(task, mine));
    }
    const { tasks, nextCursor } = store.get();
    // After a long time away the newest page may not reach down to those that were listed: what lies between would be left out.
    const joins = newest.tasks.some(one => tasks.some(({ taskId }) => taskId === one.taskId));
    hasOlder &&= joins;
    const older = hasOlder && !isWhole ? tasks.filter(one => isEnded(one) && !listed.has(one.taskId)) : [];
    const next = hasOlder && !isWhole ? nextCursor : newest.nextCursor;
    show([...listed.values(), ...older], {
      nextCursor: next,
      isThere: true,
      failure: null,
      isLoaded: true,
      isAsking: false,
    });
    return store.get().tasks;
  }
  async function loadMore(): Promise<Refusal | null> {
    const { nextCursor: cursor } = store.get();
    if (cursor === null) return null;
    const answer = await read({ limit: PAGE, cursor });
    if (!isRead(answer)) return answer;
    hasOlder = true;
    const { tasks } = store.get();
    const known = new Set(tasks.map(one => one.taskId));
    const older = answer.tasks.filter(one => !known.has(one.taskId)).map(one => withLive(one, 0));
    show([...tasks, ...older], { nextCursor: answer.nextCursor });
    return null;
  }
  function loadSoon() {
    cancelSoon?.();
    cancelSoon = clock.after(SOON_MS, () => {
      cancelSoon = null;
      void load();
    });
  }

  function hear(update: AgentTaskUpdate) {
    const { taskId, state } = update.agentTask;
    const before = live.get(taskId)?.update.agentTask.state;
    live.set(taskId, { update, at: clock.now(), after: asked });
    const { tasks } = store.get();
    const place = tasks.findIndex(one => one.taskId === taskId);
    if (place >= 0) {
      // All others stay the same objects: nothing of them is drawn again.
      const task = judged(withLive(tasks[place]!, 0));
      escalate(task);
      store.set(held => ({ ...held, tasks: tasks.with(place, task) }));
    }
    // Core alone knows what a new task is about, and what is asked.
    if (before !== state) loadSoon();
  }

  /** Those from before this page was there. */
  async function remember() {
    const answer = await ask(api.notifications.getState());
    if (isRefusal(answer)) return;
    store.set(held => (held.reminders.length > 0 ? held : { ...held, reminders: answer.items }));
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load,
    loadMore,
    remember,
    start(): () => void {
      let cancelLook: Cancel;
      const look = () => {
        cancelLook = clock.after(LOOK_EVERY_MS, () => {
          look();
          if (!isVisible() && passedSince(clock, askedAt) < LOOK_HIDDEN_MS) return;
          const { tasks, isThere, failure } = store.get();
          if (isThere && (failure || tasks.some(one => !isEnded(one)))) void load();
        });
      };
      look();
      const stops = [
        api.on('chat:agentTask', hear),
        api.on('notifications:updated', ({ items }) => {
          store.set(held => ({ ...held, reminders: items }));
          // Another device may have begun or ended something.
          if (items.length > 0) loadSoon();
        }),
      ];
      return () => {
        cancelLook();
        cancelSoon?.();
        for (const stop of stops) stop();
      };
    },
  };
}
