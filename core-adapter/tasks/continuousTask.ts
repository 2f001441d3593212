/** A goal that Core pursues over many runs: the task with its iterations, and what the user's actions answered. */
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { BACKGROUND_TASK_STATUSES, BACKGROUND_TASK_TYPE } from '../../core-contracts/tasks/backgroundTask.ts';
import {
  CONTINUOUS_TASK_CONTROL_ACTIONS,
  CONTINUOUS_TASK_CONTROL_EVENT_ID,
  CONTINUOUS_TASK_CRITERION_KEY,
  CONTINUOUS_TASK_END_REASONS,
  CONTINUOUS_TASK_INTERJECTION_ID,
  CONTINUOUS_TASK_LIMITS,
  CONTINUOUS_TASK_RECORD_ID,
  CONTINUOUS_TASK_STATUSES,
  CONTINUOUS_TASK_WAITING_KINDS,
} from '../../core-contracts/tasks/continuousTask.ts';
import {
  list,
  nullable,
  or,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  to,
  where,
} from '../../shared/reading/read.ts';
import { bool, code, count, int, is, like, microUsd, oneOf, text, time } from '../../shared/reading/values.ts';
import { items, orNone } from '../fact-forms/forms.ts';

export * from './continuousTaskList.ts';

const limits = CONTINUOUS_TASK_LIMITS;
const identifier = code(512);
const taskId = like(ID_FORMS.continuousTaskId);
const oneLine = (max: number): Reader<string> => where(text(max), value => !/[\u0000-\u001f\u007f]/.test(value));
const word = like(/^[a-z_]{1,40}$/);
/** A word of a list that only Core knows whole: one that it adds must not hide the goal from its owner. */
const token = code(120);
const revision = int(1);
const placement = oneOf(['core', 'device']);
const criterionKey = like(CONTINUOUS_TASK_CRITERION_KEY);
const criterionStatus = token;
const recordId = like(CONTINUOUS_TASK_RECORD_ID);

const criterion = to(
  record({
    key: criterionKey,
    text: oneLine(500),
    check: record({ kind: token }),
    status: criterionStatus,
    evidence: orNone(
      record({
        recordIds: list(recordId),
        runId: nullable(identifier),
        verifiedAt: time,
        verifier: token,
      }),
    ),
  }),
  ({ check, ...rest }) => ({ ...rest, checkKind: check.kind }),
);
export type ContinuousTaskCriterion = Read<typeof criterion>;

const detail = record({
  reason: orNull(word),
  question: orNull(oneLine(2_000)),
  choices: or(readable(oneLine(200), { keep: 4 }), []),
  event: orNull(record({ kind: text(undefined, 0), ref: oneLine(200) })),
  delaySec: orNull(int(1, 86_400)),
  quoteMicroUsd: orNull(int(1)),
});
const waiting = to(
  record({ kind: oneOf(CONTINUOUS_TASK_WAITING_KINDS), detail, since: time }),
  ({ kind, detail, since }) => ({ kind, ...detail, since }),
);
export type ContinuousTaskWaiting = Read<typeof waiting>;

const task = to(
  record({
    type: is('continuous_task.v1'),
    taskId,
    conversationId: identifier,
    goal: record({ text: text(16_000), messageRef: identifier }),
    criteria: record({
      source: oneOf(['user', 'model_proposed']),
      state: oneOf(['draft', 'confirmed']),
      items: list(criterion, limits.criteria, 1),
      revision,
      confirmationsShown: int(0, 2),
    }),
    status: oneOf(CONTINUOUS_TASK_STATUSES),
    waiting: nullable(waiting),
    iteration: record({ current: count, unchangedStreak: count }),
    placement,
    budget: record({ limitMicroUsd: microUsd, spentMicroUsd: microUsd, noticeSent: bool }),
    endedReason: nullable(oneOf(CONTINUOUS_TASK_END_REASONS)),
    revision,
    updatedAt: time,
    endedAt: nullable(time),
  }),
  ({ type: _, ...rest }) => ((rest.status === 'waiting') === (rest.waiting !== null) ? rest : undefined),
);
export type ContinuousTask = Read<typeof task>;

const progress = to(
  record({
    type: is('continuous_task.progress.v1'),
    iteration: int(1),
    runId: identifier,
    source: token,
    did: list(oneLine(200), limits.didLines),
    remaining: readable(criterionKey),
    next: record({ kind: token }),
    criteria: readable(record({ key: criterionKey, status: criterionStatus })),
    evidence: readable(record({ criterionKey: nullable(criterionKey), recordId })),
    changed: bool,
  }),
  ({ type: _, next, ...rest }) => ({ ...rest, nextKind: next.kind }),
);
export type ContinuousTaskProgress = Read<typeof progress>;

const iteration = record({
  iteration: int(1),
  runId: identifier,
  state: oneOf(['running', 'closed']),
  origin: word,
  placement,
  progress: orNull(progress),
});
export type ContinuousTaskIteration = Read<typeof iteration>;

const delivery = token;
const interjection = record({
  interjectionId: like(CONTINUOUS_TASK_INTERJECTION_ID),
  clientMessageId: identifier,
  text: nullable(text(limits.interjectionChars, 0)),
  delivery,
  runId: identifier,
  state: text(undefined, 0),
  createdAt: time,
});
export type ContinuousTaskInterjection = Read<typeof interjection>;

const response = to(
  record({
    ok: is(true),
    task,
    iterations: readable(iteration, { look: 200 }),
    interjections: readable(interjection, { look: 50 }),
  }),
  ({ task, iterations, interjections }) => ({
    task,
    iterations: iterations.toSorted((a, b) => a.iteration - b.iteration),
    interjections,
  }),
);
export type ContinuousTaskDetail = Read<typeof response>;

const listItem = to(
  record({
    type: is(BACKGROUND_TASK_TYPE),
    kind: is('continuous_task'),
    taskId,
    parentRunId: identifier,
    spawnedByStepKey: is('task.define'),
    conversationId: identifier,
    status: oneOf(BACKGROUND_TASK_STATUSES),
    continuousStatus: oneOf(CONTINUOUS_TASK_STATUSES),
    waitingFor: nullable(oneOf(CONTINUOUS_TASK_WAITING_KINDS)),
    title: text(400),
    location: oneOf(['cloud', 'device']),
    startedAt: time,
    updatedAt: time,
    endedAt: nullable(time),
    terminalCode: nullable(oneOf(CONTINUOUS_TASK_END_REASONS)),
    currentStep: is(null),
    revision,
    progress: record({
      iteration: count,
      criteriaMet: int(0, limits.criteria),
      criteriaTotal: int(0, limits.criteria),
      unchangedStreak: count,
    }),
    cost: record({ spentMicroUsd: microUsd, limitMicroUsd: microUsd, usageUnknownAttempts: count }),
  }),
  ({ type: _type, kind: _kind, spawnedByStepKey: _step, currentStep: _current, ...rest }) => rest,
);
export type ConversationContinuousTaskItem = Read<typeof listItem>;

const controlReceipt = to(
  record({
    ok: is(true),
    action: oneOf(CONTINUOUS_TASK_CONTROL_ACTIONS),
    outcome: token,
    eventId: like(CONTINUOUS_TASK_CONTROL_EVENT_ID),
    taskId,
    task,
  }),
  ({ action, outcome, taskId, task }) => (task.taskId === taskId ? { action, outcome, task } : undefined),
);
const interjectReceipt = to(
  record({
    ok: is(true),
    taskId,
    interjectionId: like(CONTINUOUS_TASK_INTERJECTION_ID),
    delivery,
    runId: identifier,
    replayed: bool,
  }),
  ({ delivery, runId, replayed }) => ({ delivery, runId, replayed }),
);

export const readContinuousTask = orNull(task);
const readDetail = orNull(response);
/** The answer about a task; null when it is about another one than expected. */
export function readContinuousTaskResponse(body: unknown, expectedTaskId?: string): ContinuousTaskDetail | null {
  const read = readDetail(body);
  return read && (expectedTaskId === undefined || read.task.taskId === expectedTaskId) ? read : null;
}
export const readConversationContinuousTaskItem = orNull(listItem);
export const readContinuousTaskControlReceipt = orNull(controlReceipt);
export const readContinuousTaskInterjectReceipt = orNull(interjectReceipt);
/** The readable items of a conversation's list. */
export const readConversationContinuousTaskItems = items(listItem);
