/** The person's long tasks, in all chats and from all their devices: what Core lists, and what has come since. */
import type {
  AgentTaskListItem,
  LongTaskEscalation,
  TaskNotificationItem,
} from '../../core-adapter/tasks/agentTaskContracts.ts';
import { agentTaskListGroup } from '../../core-adapter/tasks/agentTaskContracts.ts';
import { classifyLongTaskBudgetState, LONG_TASK_STALE_AFTER_MS } from '../../core-adapter/tasks/longTaskHealth.ts';
import { detectRepeatedAgentSteps } from '../../core-adapter/tasks/longTaskLoops.ts';
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { AgentTaskUpdate } from '../../window-contract/requests/agentTasks.ts';
import { ask, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

export interface ListedTask extends AgentTaskListItem {
  /** Nothing was heard of it for a while, or it does the same again and again. */
  isStuck: boolean;
}
export interface TaskList {
  tasks: readonly ListedTask[];
  nextCursor: string | null;
  /** False where Core keeps no list. */
  isThere: boolean;
  failure: Refusal | null;
  isLoaded: boolean;
  reminders: readonly TaskNotificationItem[];
}
const EMPTY: TaskList = {
  ...{ tasks: [], nextCursor: null, isThere: true, failure: null, isLoaded: false, reminders: [] },
};

/** Several facts come at once; the list is read after the last of them. */
const SOON_MS = 700;
const LOOK_EVERY_MS = 30_000;
const PAGE = 20;

export interface TaskListOptions {
  api: Pick<WindowApi, 'on' | 'agentTasks' | 'notifications'>;
  isSignedIn(): boolean;
  isVisible(): boolean;
  clock?: Clock;
}

export type TaskListStore = ReturnType<typeof createTaskList>;

export function createTaskList({ api, isSignedIn, isVisible, clock = systemClock }: TaskListOptions) {
  const store = createStore<TaskList>(EMPTY);
  /** The newest views of tasks that this window has heard of, and when. */
  const live = new Map<string, { update: AgentTaskUpdate; at: number }>();
  const escalated = new Set<string>();
  let identity = 0;
  let asked = 0;
  let cancelSoon: Cancel | null = null;

  /** What Core lists, with what has come since: a task that has ended never opens again. */
  function withLive(task: AgentTaskListItem, readAt: number): AgentTaskListItem {
    const held = live.get(task.taskId);
    if (!held || held.at < readAt) return task;
    const { state, budget, plan, steps, stepCount, continuable } = held.update.agentTask;
    const group = agentTaskListGroup(state);
    const isOver = task.group === 'completed' || task.group === 'failed';
    if (isOver && group !== task.group) return task;
    const running = steps.findLast(step => step.lifecycle === 'running');
    return {
      ...{ ...task, state, group, budget: budget ?? task.budget, plan: plan ?? task.plan },
      ...{ currentStep: running?.title ?? task.currentStep, stepCount: Math.max(stepCount, task.stepCount) },
      continuable: continuable ?? task.continuable,
      pendingConfirmation: state === 'awaiting_confirmation' ? task.pendingConfirmation : null,
    };
  }

  function judged(task: AgentTaskListItem): ListedTask {
    const held = live.get(task.taskId);
    const heardAt = Math.max(Date.parse(task.updatedAt ?? '') || 0, held?.at ?? 0);
    const isSilent = heardAt > 0 && clock.now() - heardAt > LONG_TASK_STALE_AFTER_MS;
    const repeats = held ? detectRepeatedAgentSteps(held.update.agentTask.steps) !== null : false;
    return { ...task, isStuck: task.group === 'running' && (isSilent || repeats) };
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

  async function load(cursor?: string): Promise<void> {
    if (!isSignedIn()) return;
    const [by, mine, at] = [identity, ++asked, clock.now()];
    const answer = await ask(api.agentTasks.list({ limit: PAGE, ...(cursor !== undefined && { cursor }) }));
    if (by !== identity || mine !== asked) return;
    if (!('tasks' in answer)) {
      const isThere = !('available' in answer) || answer.available;
      const { code, status, error } = answer;
      const failure = {
        success: false as const,
        ...(code && { code }),
        ...(status && { status }),
        ...(error && { error }),
      };
      return store.set(held => ({ ...held, isThere, failure, isLoaded: true }));
    }
    const { tasks, nextCursor } = answer;
    const read = new Set(tasks.map(one => one.taskId));
    const before = cursor === undefined ? [] : store.get().tasks.filter(one => !read.has(one.taskId));
    const all = [...before, ...tasks.map(task => withLive(task, at))];
    show(all, { nextCursor, isThere: true, failure: null, isLoaded: true });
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
    live.set(taskId, { update, at: clock.now() });
    const { tasks } = store.get();
    if (tasks.some(one => one.taskId === taskId)) show(tasks.map(one => withLive(one, 0)));
    // Core alone knows what a new task is about, and what is asked.
    if (before !== state) loadSoon();
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load: () => load(),
    loadMore: () => load(store.get().nextCursor ?? undefined),
    start(): () => void {
      let cancelLook: Cancel;
      const look = () => {
        cancelLook = clock.after(LOOK_EVERY_MS, () => {
          look();
          if (!isVisible()) return;
          const { tasks, isThere } = store.get();
          if (isThere && tasks.some(({ group }) => group !== 'completed' && group !== 'failed')) void load();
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
    /** Somebody else is signed in, or nobody. */
    reset(): void {
      identity++;
      cancelSoon?.();
      live.clear();
      escalated.clear();
      store.set(EMPTY);
      void load();
    },
  };
}
