/** The work that goes on beside a conversation's chat, as Core lists it, and its word that some of it changed. */
import { ID_FORMS } from '../../core-contracts/ids.ts';
import {
  BACKGROUND_AGENT_TASK_ID,
  BACKGROUND_SUBTASK_ID,
  BACKGROUND_TASK_STATES,
  BACKGROUND_TASK_STATUSES,
  BACKGROUND_TASK_TYPE,
  SUBTASK_REPORT_KINDS,
  SUBTASK_WAITING_KINDS,
} from '../../core-contracts/tasks/backgroundTask.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import {
  ifReads,
  isRecord,
  nullable,
  optional,
  or,
  orNull,
  own,
  type Read,
  record,
  to,
} from '../../shared/reading/read.ts';
import { canonical, count, int, is, like, microUsd, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { safeCode, stepKey } from '../fact-forms/forms.ts';

export {
  CONVERSATION_BACKGROUND_TASK_CHANGED_FRAME_TYPE,
  type ConversationBackgroundTaskChangedFrame,
  readConversationBackgroundTaskChangedFrame,
} from '../run-stream/frames/backgroundTaskChanged.ts';

export const conversationBackgroundTasksPath = (conversationId: unknown): string | null =>
  agentTaskRoutes.backgroundTasks.pathOrNull({ conversationId });

const identifier = canonical(512);
const subtaskId = like(BACKGROUND_SUBTASK_ID);
const status = oneOf(BACKGROUND_TASK_STATUSES);
const cost = record({ spentMicroUsd: microUsd, limitMicroUsd: microUsd, usageUnknownAttempts: count });

const heartbeat = record({
  phase: safeCode,
  label: canonical(200),
  elapsedMs: count,
  outputBytes: count,
  updatedAt: time,
});
const step = record({
  stepKey,
  kind: safeCode,
  title: canonical(200),
  lifecycle: safeCode,
  attempt: int(1, 9_999),
  progress: orNull(heartbeat),
});

/** What the agent's tasks and its subagents say alike. */
const shared = {
  parentRunId: identifier,
  conversationId: identifier,
  status,
  title: canonical(400),
  location: oneOf(['cloud', 'device']),
  startedAt: time,
  updatedAt: time,
  endedAt: nullable(time),
  terminalCode: nullable(safeCode),
  cost,
};
const agentTask = record({
  taskId: like(BACKGROUND_AGENT_TASK_ID),
  kind: safeCode,
  spawnedByStepKey: canonical(120),
  ...shared,
  state: oneOf(BACKGROUND_TASK_STATES),
  waitingFor: nullable(oneOf(['budget_confirmation', 'user_confirmation'])),
  deviceTarget: optional(is('device_browser')),
  currentStep: nullable(step),
  progress: record({
    completedSteps: int(0, 512),
    plannedExecuteSteps: nullable(int(0, 99)),
    toolCallCount: int(0, 100_000),
  }),
});

const MODEL_ID = /^[a-z0-9][a-z0-9._-]*\/[a-z0-9][a-z0-9._:-]*$/;
const model = record({
  modelId: like(MODEL_ID, 160),
  label: orNull(to(text(80), label => label.trim() || undefined)),
  effort: orNull(oneOf(['low', 'medium', 'high'])),
});
export const subtaskModelFacts = orNull(model);

type State = (typeof BACKGROUND_TASK_STATES)[number];
const STATES: Readonly<Record<string, State>> = { completed: 'succeeded', failed: 'failed', stopped: 'cancelled' };
/** The state of an agent's task that says the same as a subagent's own status. */
export function subtaskBackgroundState(subtaskStatus: string, waitingFor: string | null): State {
  if (subtaskStatus === 'waiting' && waitingFor === 'budget') return 'awaiting_budget_confirmation';
  return Object.hasOwn(STATES, subtaskStatus) ? STATES[subtaskStatus]! : 'active';
}

const subagent = to(
  record({
    taskId: subtaskId,
    kind: is('subagent'),
    ...shared,
    // What a newer Core adds goes on, for all that is known here.
    subtaskStatus: safeCode,
    waitingFor: orNull(oneOf(SUBTASK_WAITING_KINDS)),
    suspectedStall: or(is(true), false),
    lastReportKind: orNull(oneOf(SUBTASK_REPORT_KINDS)),
    revision: orNull(int(1)),
    model: ifReads(model),
    latestRunId: ifReads(like(ID_FORMS.runId)),
  }),
  ({ subtaskStatus, waitingFor, suspectedStall, lastReportKind, revision, model, latestRunId, ...rest }) => ({
    ...rest,
    spawnedByStepKey: 'task.spawn',
    state: subtaskBackgroundState(subtaskStatus, waitingFor),
    waitingFor: waitingFor === 'budget' ? ('budget_confirmation' as const) : null,
    currentStep: null,
    progress: { completedSteps: 0, plannedExecuteSteps: null, toolCallCount: 0 },
    subagent: {
      subtaskStatus,
      subtaskWaitingFor: waitingFor,
      suspectedStall,
      lastReportKind,
      revision,
      ...(model && { model }),
      ...(latestRunId !== undefined && { latestRunId }),
    },
  }),
);
export const readConversationSubagentItem = orNull(subagent);

export type ConversationBackgroundTask = Read<typeof agentTask> | Read<typeof subagent>;

export function readConversationBackgroundTask(value: unknown): ConversationBackgroundTask | null {
  if (!isRecord(value) || own(value, 'type') !== BACKGROUND_TASK_TYPE) return null;
  const isSubagent = own(value, 'kind') === 'subagent' && subtaskId(own(value, 'taskId')) !== undefined;
  return (isSubagent ? subagent(value) : agentTask(value)) ?? null;
}

export interface ConversationBackgroundTasks {
  conversationId: string;
  tasks: ConversationBackgroundTask[];
  /** As Core sent them: the reader of continuous tasks loads later. */
  continuousItems: unknown[];
  truncated: boolean;
  /** How many entries did not read or belong to another conversation. */
  dropped: number;
}

const answer = record({
  ok: is(true),
  conversationId: identifier,
  tasks: (value: unknown) => (Array.isArray(value) ? (value as unknown[]) : undefined),
  truncated: or(is(true), false),
});

export function readConversationBackgroundTasksResponse(
  body: unknown,
  expectedConversationId?: string,
): ConversationBackgroundTasks | null {
  const read = answer(body);
  if (!read || (expectedConversationId !== undefined && read.conversationId !== expectedConversationId)) return null;
  const { conversationId, truncated } = read;
  const looked = read.tasks.slice(0, 50);
  const isContinuous = (entry: unknown) => object(entry)?.['kind'] === 'continuous_task';
  const continuousItems = looked.filter(
    entry => isContinuous(entry) && object(entry)?.['conversationId'] === conversationId,
  );
  const tasks = looked
    .filter(entry => !isContinuous(entry))
    .map(readConversationBackgroundTask)
    .filter(task => task?.conversationId === conversationId)
    .filter(task => task !== null);
  const dropped = looked.length - tasks.length - continuousItems.length;
  return { conversationId, tasks, continuousItems, truncated, dropped };
}
