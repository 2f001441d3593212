/** The subtasks that work beside the open chat: each is a line on its field until it is done. */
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
import type { WindowApi } from '../../window-contract/api.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import type { Now } from '../page/slots.ts';
import { ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { subtaskWords } from './subtaskWords.ts';

/** Core tells of changes only while a run of the chat goes on. */
const LOOK_EVERY_MS = 10_000;
const SOON_MS = 300;
export const SUBTASK = 'subtask';

type Subtask = Extract<ConversationBackgroundTask, { subagent: unknown }>;

export interface SubtasksOptions {
  api: Pick<WindowApi, 'on' | 'core' | 'orchestrator'>;
  now: { put(now: Now): void; drop(id: string): void };
  notStopped(chat: string, task: Subtask): void;
  /** Goals that go on beside the same chat, as Core sent them. */
  goals(items: readonly unknown[]): void;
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

export function createSubtasks({ api, now, notStopped, goals, clock = systemClock }: SubtasksOptions) {
  const store = createStore<{ going: readonly Subtask[] }>({ going: [] });
  const lines = new Set<string>();
  /** Read again when their revision has changed. */
  const details = new Map<string, AssistantSubtaskDetail>();
  let chat: string | null = null;
  let turn = 0;
  let isOffered = true;
  let cancel: Cancel | null = null;

  function lookAfter(ms: number) {
    cancel?.();
    cancel = clock.after(ms, () => void look());
  }

  async function readDetail(taskId: string): Promise<AssistantSubtaskDetail | null> {
    const path = orchestratorSubtaskPath(taskId);
    const answer = path === null ? null : await ask(api.orchestrator.request(path));
    const read = answer && !isRefusal(answer) ? readAssistantSubtaskDetail(answer.payload) : null;
    if (read) details.set(taskId, read);
    return read;
  }

  async function stop(of: string, task: Subtask) {
    const { taskId } = task;
    const path = orchestratorSubtaskStopPath(taskId);
    // It may have changed since it was last read.
    const { revision } = (await readDetail(taskId)) ?? task.subagent;
    if (path === null || revision === null) return notStopped(of, task);
    const body = { expectedRevision: revision, idempotencyKey: crypto.randomUUID() };
    const answer = await ask(api.orchestrator.request(path, { method: 'POST', body }));
    if (isRefusal(answer)) notStopped(of, task);
    if (of === chat) await look();
  }

  function show(of: string, going: readonly Subtask[]) {
    const ids = new Set(going.map(({ taskId }) => taskId));
    for (const id of lines) if (!ids.has(id)) drop(id);
    store.set({ going });
    for (const task of going) {
      const { taskId, title } = task;
      const state = stateOf(task, details.get(taskId)?.scopeRows ?? []);
      lines.add(taskId);
      now.put({
        ...{ id: `subtask:${taskId}`, chat: of, stop: () => void stop(of, task) },
        view: [SUBTASK, { taskId, title, chat: of }],
        words: state ? { zh: `${title} · ${state.zh}`, en: `${title} · ${state.en}` } : title,
      });
    }
  }
  function drop(taskId: string) {
    now.drop(`subtask:${taskId}`);
    lines.delete(taskId);
    details.delete(taskId);
  }

  async function look(): Promise<void> {
    cancel?.();
    const [mine, of] = [++turn, chat];
    if (of === null || !isOffered) return;
    const answer: IpcAnswer = await ask(api.core.backgroundTasksList(of));
    if (mine !== turn) return;
    if (!answer.success) {
      // A conversation that Core doesn't know yet is another matter.
      isOffered = answer.status !== 404 || coreErrorCode(answer.payload) !== null;
      if (lines.size > 0 && isOffered) lookAfter(LOOK_EVERY_MS);
      return;
    }
    const { tasks = [], continuousItems = [] } = readConversationBackgroundTasksResponse(answer.payload, of) ?? {};
    if (continuousItems.length > 0) goals(continuousItems);
    const going = tasks.filter(
      (task): task is Subtask => 'subagent' in task && (task.status === 'running' || task.status === 'waiting'),
    );
    const changed = going.filter(({ taskId, subagent }) => details.get(taskId)?.revision !== subagent.revision);
    await Promise.all(changed.map(({ taskId }) => readDetail(taskId)));
    if (mine !== turn) return;
    show(of, going);
    const hasGoal = continuousItems.some(
      one => isRecord(one) && isActiveContinuousTaskStatus(own(one, 'continuousStatus')),
    );
    if (going.length > 0 || hasGoal) lookAfter(LOOK_EVERY_MS);
  }

  api.on('chat:backgroundTasks', ({ sessionId }) => {
    if (sessionId === chat) lookAfter(SOON_MS);
  });

  return {
    ...{ get: store.get, subscribe: store.subscribe },
    /** The person looks at another chat, or at none. */
    view(next: string | null) {
      for (const id of [...lines]) drop(id);
      chat = next;
      void look();
    },
    /** Somebody else is here. */
    reset() {
      isOffered = true;
      this.view(null);
    },
  };
}
