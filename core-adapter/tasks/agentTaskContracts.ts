/** The lists that Core keeps for a person: all tasks, what it reminds of, and what one chat wants to send to another. */
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import {
  defaulted,
  isRecord,
  type JsonRecord,
  nullable,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  record,
} from '../../shared/reading/read.ts';
import {
  any,
  bool,
  code,
  count,
  digest,
  int,
  like,
  number,
  object,
  oneOf,
  text,
  time,
} from '../../shared/reading/values.ts';
import { readAssistantAgentPlanProgress } from '../run-step-facts/agent-task/agentTaskStepReaders.ts';
import { type AgentTaskPendingConfirmation, parseAgentTaskPendingConfirmation } from './pendingConfirmation.ts';

export const AGENT_TASK_LIST_GROUPS = [
  'running',
  'awaiting_confirmation',
  'budget_paused',
  'completed',
  'failed',
] as const;
export type AgentTaskListGroup = (typeof AGENT_TASK_LIST_GROUPS)[number];
const GROUPS: Partial<Record<string, AgentTaskListGroup>> = {
  active: 'running',
  awaiting_confirmation: 'awaiting_confirmation',
  awaiting_budget_confirmation: 'budget_paused',
  succeeded: 'completed',
};
export const agentTaskListGroup = (state: string): AgentTaskListGroup =>
  (Object.hasOwn(GROUPS, state) ? GROUPS[state] : undefined) ?? 'failed';

/** A backend that has not deployed the route yet. */
export const isCoreEndpointUnavailable = (status: number): boolean => status === 404 || status === 501;

export interface ListDiagnostics {
  unknownTopLevelKeys: string[];
  unknownItemKeys: number;
  droppedItems: number;
}

const MAX_ENTRIES = 500;

/** Reads the entries of a list one by one: a bad or repeated one is left out and counted. */
function readEntries<Item>(
  body: JsonRecord,
  { keys, entries, item, itemKeys, idOf }: ListForm<Item>,
): { items: Item[]; diagnostics: ListDiagnostics } {
  const items = new Map<string, Item>();
  const looked = entries.slice(0, MAX_ENTRIES);
  let unknownItemKeys = 0;
  for (const entry of looked) {
    const read = item(entry);
    if (read === undefined || items.has(idOf(read))) continue;
    items.set(idOf(read), read);
    unknownItemKeys += Object.keys(entry as JsonRecord).filter(key => !itemKeys.has(key)).length;
  }
  const unknownTopLevelKeys = Object.keys(body).filter(key => !keys.includes(key));
  const droppedItems = looked.length - items.size;
  return { items: [...items.values()], diagnostics: { unknownTopLevelKeys, unknownItemKeys, droppedItems } };
}
interface ListForm<Item> {
  keys: readonly string[];
  entries: readonly unknown[];
  item: Reader<Item>;
  itemKeys: ReadonlySet<string>;
  idOf(item: Item): string;
}

const isEnvelope = (value: unknown): value is JsonRecord =>
  isRecord(value) && [undefined, true].includes(value['ok'] as never);

const orNone = <T>(read: Reader<T>): Reader<T | null> => defaulted(nullable(read), () => null);
const taskId = like(/^agent_run_[a-f0-9]{32}$/);
const plainId = code(512);

/** Its title where Core tells more of it. */
const stepTitle: Reader<string> = value => text(1_000)(isRecord(value) ? own(value, 'title') : value);
// The forms are assumed: what does not read is left out, and the task stays.
const TASK = {
  taskId,
  parentRunId: plainId,
  conversationId: plainId,
  conversationTitle: orNull(text(1_000, 0)),
  projectId: orNull(text(512)),
  projectName: orNull(text(1_000, 0)),
  state: code(120),
  currentStep: orNull(stepTitle),
  stepCount: or(count, 0),
  budget: orNull(record({ limitCredits: number(0), spentCredits: number(0) })),
  remainingExtensionCredits: orNull(number(0)),
  deadlineAt: orNull(time),
  terminalCode: orNull(text(120)),
  continuable: orNull(bool),
  startedAt: orNull(time),
  updatedAt: orNull(time),
  pendingConfirmation: (value: unknown) => parseAgentTaskPendingConfirmation(value),
  plan: (value: unknown) => readAssistantAgentPlanProgress(value),
};
const task = record(TASK);

export type AgentTaskListItem = Omit<Read<typeof task>, 'parentRunId' | 'pendingConfirmation' | 'plan'> & {
  runId: string;
  group: AgentTaskListGroup;
  pendingConfirmation: AgentTaskPendingConfirmation | null;
  plan: ReturnType<typeof readAssistantAgentPlanProgress>;
};
export interface AgentTaskList {
  tasks: AgentTaskListItem[];
  nextCursor: string | null;
  diagnostics: ListDiagnostics;
}

const nextCursor = orNone(text(512));
const listItem: Reader<AgentTaskListItem> = value => {
  const read = task(value);
  if (!read) return undefined;
  const { parentRunId: runId, ...rest } = read;
  return { ...rest, runId, group: agentTaskListGroup(rest.state) };
};
const TASK_KEYS: ReadonlySet<string> = new Set([...Object.keys(TASK), 'type']);

export function parseAgentTaskListResponse(body: unknown): AgentTaskList | null {
  if (!isEnvelope(body)) return null;
  const entries = own(body, 'agentTasks');
  const next = nextCursor(own(body, 'nextCursor'));
  if (!Array.isArray(entries) || next === undefined) return null;
  const { items: tasks, diagnostics } = readEntries(body, {
    keys: ['ok', 'agentTasks', 'nextCursor'],
    entries,
    item: listItem,
    itemKeys: TASK_KEYS,
    idOf: item => item.taskId,
  });
  return { tasks, nextCursor: next, diagnostics };
}

const TASK_NOTIFICATION_CATEGORIES = [
  'run_completed',
  'task_paused',
  'confirmation_required',
  'task_stalled',
  'budget_almost_used',
] as const;
export type TaskNotificationCategory = (typeof TASK_NOTIFICATION_CATEGORIES)[number];

/** Core's words for what it reminds of. */
const CATEGORIES: Readonly<Record<string, TaskNotificationCategory>> = {
  run_completed: 'run_completed',
  run_failed: 'run_completed',
  task_paused: 'task_paused',
  budget_confirmation_required: 'task_paused',
  confirmation_required: 'confirmation_required',
  approval_required: 'confirmation_required',
}; // assumed

export interface TaskNotificationItem {
  id: string;
  category: TaskNotificationCategory;
  title: string;
  body: string;
  read: boolean;
  /** Milliseconds; 0 when Core sent no time. */
  createdAt: number;
  conversationId: string | null;
  runId: string | null;
  taskId: string | null;
  source: 'core' | 'local';
}

// The forms are assumed.
const NOTIFICATION = {
  id: text(512),
  kind: text(120),
  title: or(text(4_000, 0), ''),
  body: or(text(8_000, 0), ''),
  read: or(bool, false),
  createdAt: orNull(any),
  conversationId: orNull(plainId),
  runId: orNull(plainId),
  taskId: orNull(taskId),
  payload: orNull(object),
};
const notification = record(NOTIFICATION);
const NOTIFICATION_KEYS: ReadonlySet<string> = new Set(Object.keys(NOTIFICATION));

const instant = (value: unknown): number => {
  if (typeof value === 'number') return Number.isFinite(value) ? value : 0;
  return (typeof value === 'string' && Date.parse(value)) || 0;
};

/** Null where it reads, but is about something that nobody is reminded of here. */
const reminder: Reader<{ id: string; item: TaskNotificationItem | null }> = value => {
  const read = notification(value);
  if (!read) return undefined;
  const { id, kind, title, body, read: isRead, payload } = read;
  if (!Object.hasOwn(CATEGORIES, kind)) return { id, item: null };
  const of = (key: 'conversationId' | 'runId' | 'taskId') => read[key] ?? NOTIFICATION[key](own(payload ?? {}, key));
  const ids = { conversationId: of('conversationId'), runId: of('runId'), taskId: of('taskId') };
  const createdAt = instant(read.createdAt);
  return {
    id,
    item: { id, category: CATEGORIES[kind]!, title, body, read: isRead, createdAt, ...ids, source: 'core' },
  };
};

export interface TaskNotifications {
  notifications: TaskNotificationItem[];
  diagnostics: ListDiagnostics & { otherKinds: number };
}

export function parseTaskNotificationsResponse(body: unknown): TaskNotifications | null {
  if (!isEnvelope(body)) return null;
  const entries = own(body, 'notifications');
  if (!Array.isArray(entries)) return null;
  const { items, diagnostics } = readEntries(body, {
    keys: ['ok', 'notifications', 'unread'],
    entries,
    item: reminder,
    itemKeys: NOTIFICATION_KEYS,
    idOf: ({ id }) => id,
  });
  const notifications = items.flatMap(({ item }) => item ?? []);
  return { notifications, diagnostics: { ...diagnostics, otherKinds: items.length - notifications.length } };
}

/** What the window noticed of a long task, and which reminder that is. */
export const LONG_TASK_ESCALATIONS = { stalled: 'task_stalled', budget90: 'budget_almost_used' } as const;
export const readLongTaskEscalation = record({
  conversationId: plainId,
  runId: plainId,
  taskId: orNone(taskId),
  kind: oneOf(Object.keys(LONG_TASK_ESCALATIONS) as (keyof typeof LONG_TASK_ESCALATIONS)[]),
});
export type LongTaskEscalation = Read<typeof readLongTaskEscalation>;

/** Null for a query that breaks a rule. */
export function agentTaskListPath(query: unknown): string | null {
  const { groups, limit, cursor } = isRecord(query) ? query : {};
  const wanted = groups === undefined ? [] : Array.isArray(groups) ? [...new Set<unknown>(groups)] : null;
  if (wanted === null || wanted.length > 1) return null;
  if (!wanted.every(group => (AGENT_TASK_LIST_GROUPS as readonly unknown[]).includes(group))) return null;
  if (limit !== undefined && int(1, 100)(limit) === undefined) return null;
  return agentTaskRoutes.list.pathOrNull({ group: wanted[0], limit, cursor });
}

export const crossChatConfirmationsPath = (query: unknown): string | null => {
  const { conversationId, state, limit } = isRecord(query) ? query : {};
  if (limit !== undefined && !Number.isInteger(limit)) return null;
  return agentTaskRoutes.crossChatConfirmations.pathOrNull({ conversationId, state, limit });
};

// The forms are assumed.
const crossChatConfirmation = record({
  confirmationId: plainId,
  conversationId: plainId,
  conversationTitle: orNull(text(1_000, 0)),
  target: record({ conversationId: plainId, title: text(1_000, 0) }),
  // Nobody allows what they can't read.
  preview: defaulted(text(100_000, 0), () => ''),
  state: oneOf(['pending', 'approved', 'rejected', 'expired']),
  rememberable: or(bool, false),
  reviewDigest: orNull(digest),
  createdAt: orNull(time),
});
export type CrossChatConfirmation = Read<typeof crossChatConfirmation>;
const crossChatRule = record({
  ruleId: plainId,
  target: record({ conversationId: plainId, title: text(1_000, 0) }),
  createdAt: orNull(time),
});
export type CrossChatRule = Read<typeof crossChatRule>;

const crossChatList =
  <Item>(key: string, item: Reader<Item>) =>
  (body: unknown): { items: Item[]; dropped: number } | null => {
    const entries = isRecord(body) && own(body, 'ok') === true ? own(body, key) : null;
    if (!Array.isArray(entries)) return null;
    const looked = entries.slice(0, 200);
    const items = looked.flatMap(entry => item(entry) ?? []);
    return { items, dropped: looked.length - items.length };
  };
export const readCrossChatConfirmations = crossChatList('confirmations', crossChatConfirmation);
export const readCrossChatRules = crossChatList('rules', crossChatRule);
