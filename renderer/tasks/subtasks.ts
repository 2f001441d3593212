/**
 * What works beside a chat: its subtasks, and the tasks of its answers. Each is a line on the chat’s field until it is done,
 * whatever the person looks at.
 */
import {
  type AssistantSubtaskDetail,
  type AssistantSubtaskScopeRow,
  readAssistantSubtaskDetail,
} from '../../core-adapter/conversation-facts/progress/assistantRunFullDuplexExtras.ts';
import { isActiveContinuousTaskStatus } from '../../core-adapter/tasks/continuousTaskList.ts';
import {
  type ConversationBackgroundTask,
  readConversationBackgroundTasksResponse,
} from '../../core-adapter/tasks/conversationBackgroundTasks.ts';
import { orchestratorSubtaskPath, orchestratorSubtaskStopPath } from '../../core-adapter/tasks/orchestratorRoutes.ts';
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { coreErrorCode } from '../../shared/coreErrorBody.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { UnavailableEndpointBackoff } from '../../shared/unavailableEndpointBackoff.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import { TasksIcon } from '../design/icons.tsx';
import type { OngoingWork } from '../page/slots.ts';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { subtaskWords } from './subtaskWords.ts';

/** Core tells of changes only while a run of the chat goes on. */
const LOOK_EVERY_MS = 10_000;
const LOOK_BEHIND_MS = 30_000;
const SOON_MS = 300;
const SUBTASK = 'subtask';

type Subtask = Extract<ConversationBackgroundTask, { subagent: unknown }>;
type RunTask = Exclude<ConversationBackgroundTask, Subtask>;
const isSubtask = (task: ConversationBackgroundTask): task is Subtask => 'subagent' in task;

export interface SubtasksOptions {
  api: Pick<WindowApi, 'on' | 'core' | 'run'>;
  now: { put(now: OngoingWork): void; drop(id: string): void };
  notStopped(chat: string, task: Subtask): void;
  /** The goals of the same chat, as Core sent them, and whether one of them goes on. */
  goals(chat: string, items: readonly unknown[], isGoing: boolean): void;
  clock?: Clock;
}

/** What became of the newest thing that the person added, else what it waits for. */
function stateOf({ subagent }: Subtask, changes: readonly AssistantSubtaskScopeRow[]) {
  const { subtaskWaitingFor, suspectedStall } = subagent;
  if (subtaskWaitingFor === 'user' || subtaskWaitingFor === 'budget') return subtaskWords.waitsForYou;
  if (suspectedStall) return subtaskWords.stuck;
  const change = changes.at(-1);
  return change ? subtaskWords[change.state] : null;
}

interface Followed {
  going: readonly Subtask[];
  ofRuns: readonly string[];
  turn: number;
  cancel: Cancel | null;
}

export function createSubtasks({ api, now, notStopped, goals, clock = systemClock }: SubtasksOptions) {
  /** `read`: the chats of which Core has told. */
  const store = createStore<{ going: readonly Subtask[]; read: ReadonlySet<string> }>({ going: [], read: new Set() });
  /** The open chat, and others whose subtasks go on. */
  const chats = new Map<string, Followed>();
  /** Read again when their revision has changed. */
  const details = new Map<string, AssistantSubtaskDetail>();
  let open: string | null = null;
  /** Asked again after a while: a Core that has none may only have been away for a moment. */
  const route = new UnavailableEndpointBackoff(clock);

  function followed(chat: string): Followed {
    const held = chats.get(chat) ?? { going: [], ofRuns: [], turn: 0, cancel: null };
    chats.set(chat, held);
    return held;
  }
  function lookAfter(chat: string, ms: number) {
    const held = followed(chat);
    held.cancel?.();
    held.cancel = clock.after(ms, () => void look(chat));
  }
  function leave(chat: string) {
    const held = followed(chat);
    held.cancel?.();
    show(chat, held, []);
    showOfRuns(chat, held, []);
    chats.delete(chat);
  }

  async function readDetail(taskId: string): Promise<AssistantSubtaskDetail | null> {
    const path = orchestratorSubtaskPath(taskId);
    const answer = path === null ? null : await ask(api.core.orchestratorRequest(path));
    const read = answer && !isRefusal(answer) ? readAssistantSubtaskDetail(answer.payload) : null;
    if (read) details.set(taskId, read);
    return read;
  }

  /** Core stops a subtask only as it is just then: where that has changed on the way, it is asked for again. */
  async function askToStop(task: Subtask, refused: number | null = null): Promise<IpcAnswer | Refusal> {
    const { taskId, subagent } = task;
    const path = orchestratorSubtaskStopPath(taskId);
    const { revision } = (await readDetail(taskId)) ?? subagent;
    if (path === null || revision === null || revision === refused) return { success: false };
    const body = { expectedRevision: revision, idempotencyKey: crypto.randomUUID() };
    const answer = await ask(api.core.orchestratorRequest(path, { method: 'POST', body }));
    return isRefusal(answer) && answer.status === 409 ? askToStop(task, revision) : answer;
  }

  async function stop(chat: string, task: Subtask) {
    const { taskId } = task;
    const answer = await askToStop(task);
    if (chats.has(chat)) await look(chat);
    const isGoing = chats.get(chat)?.going.some(one => one.taskId === taskId) ?? true;
    if (isRefusal(answer) && isGoing) notStopped(chat, task);
  }

  function show(chat: string, held: Followed, going: readonly Subtask[]) {
    const ids = new Set(going.map(({ taskId }) => taskId));
    for (const { taskId } of held.going) {
      if (ids.has(taskId)) continue;
      now.drop(`subtask:${taskId}`);
      details.delete(taskId);
    }
    held.going = going;
    store.set(({ read }) => ({ going: [...chats.values()].flatMap(one => one.going), read }));
    for (const task of going) {
      const { taskId, title } = task;
      const state = stateOf(task, details.get(taskId)?.scopeRows ?? []);
      now.put({
        id: `subtask:${taskId}`,
        chat,
        icon: TasksIcon,
        stop: () => stop(chat, task),
        view: [SUBTASK, { taskId, title, chat }],
        words: state ? { zh: `${title} · ${state.zh}`, en: `${title} · ${state.en}` } : title,
      });
    }
  }

  function showOfRuns(chat: string, held: Followed, tasks: readonly RunTask[]) {
    const ids = tasks.map(({ taskId }) => `task:${taskId}`);
    for (const id of held.ofRuns) if (!ids.includes(id)) now.drop(id);
    held.ofRuns = ids;
    for (const { taskId, title, parentRunId: runId, currentStep, waitingFor, progress } of tasks) {
      const { completedSteps: done, plannedExecuteSteps: planned } = progress;
      const doing = currentStep?.progress?.label ?? currentStep?.title;
      const { zh, en } = subtaskWords.waitsForYou;
      now.put({
        id: `task:${taskId}`,
        chat,
        runId,
        icon: TasksIcon,
        view: ['task', { taskId, runId, chat, title }],
        words: waitingFor
          ? { zh: `${title} · ${zh}`, en: `${title} · ${en}` }
          : [title, doing].filter(Boolean).join(' · '),
        ...(planned && { progress: [Math.min(done, planned), planned] as const }),
        stop: () => ask(api.run.cancel(runId, 'user_stop')).then(() => lookAfter(chat, SOON_MS)),
      });
    }
  }

  async function look(chat: string): Promise<void> {
    if (route.check({ scope: null })) return;
    const held = followed(chat);
    held.cancel?.();
    const mine = ++held.turn;
    const isOutdated = () => chats.get(chat) !== held || mine !== held.turn;
    const again = () => lookAfter(chat, chat === open ? LOOK_EVERY_MS : LOOK_BEHIND_MS);
    const answer: IpcAnswer = await ask(api.core.backgroundTasksList(chat));
    if (isOutdated()) return;
    const read = answer.success ? readConversationBackgroundTasksResponse(answer.payload, chat) : null;
    if (!read) {
      const isMissing = answer.status === 404;
      if (isMissing && coreErrorCode(answer.payload) === null) route.record({ ok: false, status: 404 });
      else if (isMissing) goals(chat, [], false);
      // A conversation that Core doesn't know yet, or no longer, has none. One of which nothing is known is asked after anew.
      if (isMissing || held.going.length + held.ofRuns.length === 0) leave(chat);
      else again();
      return;
    }
    route.record({ ok: true, status: 200 });
    const { tasks, continuousItems } = read;
    const hasGoal = continuousItems.some(
      one => isRecord(one) && isActiveContinuousTaskStatus(own(one, 'continuousStatus')),
    );
    goals(chat, continuousItems, hasGoal);
    const active = tasks.filter(({ status }) => status === 'running' || status === 'waiting');
    const going = active.filter(isSubtask);
    const ofRuns = active.filter((task): task is RunTask => !isSubtask(task));
    const changed = going.filter(({ taskId, subagent }) => details.get(taskId)?.revision !== subagent.revision);
    await Promise.all(changed.map(({ taskId }) => readDetail(taskId)));
    if (isOutdated()) return;
    store.set(before => ({ ...before, read: new Set(before.read).add(chat) }));
    show(chat, held, going);
    showOfRuns(chat, held, ofRuns);
    if (active.length > 0 || (hasGoal && chat === open)) again();
    else if (chat !== open) leave(chat);
  }

  api.on('chat:backgroundTasks', ({ sessionId }) => lookAfter(sessionId, SOON_MS));
  // That is told only once: what was begun while the line was away is known by the end of the answer.
  api.on('chat:terminal', ({ sessionId }) => lookAfter(sessionId, SOON_MS));

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** The person looks at another chat, or at none. */
    view(next: string | null) {
      open = next;
      for (const [chat, { going, ofRuns }] of chats) {
        if (chat !== next && going.length + ofRuns.length === 0) leave(chat);
      }
      if (next !== null) void look(next);
    },
    /** Also beside chats that nobody has opened here: Core lists by chat, so they are asked one after the other. */
    async lookAround(list: readonly string[], { again = false } = {}): Promise<void> {
      for (const chat of list) {
        if (!chats.has(chat) && (again || !store.get().read.has(chat))) await look(chat);
      }
    },
  };
}
