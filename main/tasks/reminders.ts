/**
 * What the signed-in person is reminded of: by Core, by runs that this computer follows, and by the pages for a task that is
 * stuck. Whichever of them comes first, a thing reminds once.
 */
import {
  isCoreEndpointUnavailable,
  LONG_TASK_ESCALATIONS,
  type LongTaskEscalation,
  parseTaskNotificationsResponse,
  type TaskNotificationCategory,
  type TaskNotificationItem,
} from '../../core-adapter/tasks/agentTaskContracts.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import { BoundedMap } from '../../shared/boundedMap.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { like } from '../../shared/reading/values.ts';
import type { NotificationsAnswer, NotificationsSnapshot } from '../../window-contract/requests/agentTasks.ts';
import { type DevicePollOutcome, SKIPPED } from '../device-node/polling/devicePollOutcome.ts';
import type { TaskRequest } from './taskAnswers.ts';

export const TASK_NOTIFICATION_POLL_INTERVAL_MS = 30_000;
export const TASK_NOTIFICATION_STARTUP_DELAY_MS = 60_000;
export const TASK_NOTIFICATION_UNAVAILABLE_RETRY_MS = 600_000;
export const TASK_NOTIFICATION_FRESH_EVENT_MS = 120_000;
const MAX_ITEMS = 100;
const MARKED_AT_ONCE = 50;
/** Of the things that have reminded, and of the runs of agents. */
const REMEMBERED = 5_000;

const coreId = like(/^[A-Za-z0-9._:-]{1,200}$/);
const runIdOf = like(ID_FORMS.runId);
const taskIdOf = like(/^agent_run_[a-f0-9]{32}$/);
const ENDS: ReadonlySet<unknown> = new Set(['run_succeeded', 'run_failed', 'run_timed_out']);
const AGENT_CATEGORIES: Partial<Record<string, TaskNotificationCategory>> = {
  'agent.task.budget_confirmation_required': 'task_paused',
  'agent.task.finished': 'run_completed',
};

export interface RemindersOptions {
  request: TaskRequest;
  publish(snapshot: NotificationsSnapshot): void;
  isForeground(): boolean;
  /** How long an answer of Core counts, where that depends on the window. */
  refreshIntervalMs?(): number;
  onNewUnread?(items: readonly TaskNotificationItem[], of: { foreground: boolean }): void;
  startupDelayMs?: number;
  clock?: Clock;
  log: Pick<Log, 'info'>;
}

type Subject = Pick<TaskNotificationItem, 'id' | 'category' | 'runId' | 'taskId'>;
/** Two reminders are about the same thing when they share one of these. */
function subjectsOf({ id, category, runId, taskId }: Subject): string[] {
  const named = [...(taskId ? [`task:${taskId}`] : []), ...(runId ? [`run:${runId}`] : [])];
  return (named.length > 0 ? named : [`id:${id}`]).map(name => `${category}:${name}`);
}

export type TaskNotificationCenter = ReturnType<typeof createTaskNotificationCenter>;

export function createTaskNotificationCenter(options: RemindersOptions) {
  const { request, publish, isForeground, onNewUnread, startupDelayMs, clock = systemClock, log } = options;
  const items = new Map<string, TaskNotificationItem>();
  const surfaced = new BoundedMap<string, true>(REMEMBERED);
  const agentRuns = new BoundedMap<string, true>(REMEMBERED);
  let coreAvailable: boolean | null = null;
  let wasRead = false;
  let notBefore: Deadline | null = startupDelayMs === undefined ? null : deadlineIn(clock, startupDelayMs);
  /** When Core last gave a good answer. */
  let readAt: number | null = null;
  let hasChanged = false;
  let generation = 0;
  let lastTolerance = '0:0:0';

  const newestFirst = () => [...items.values()].sort((a, b) => b.createdAt - a.createdAt);
  const snapshot = (): NotificationsSnapshot => {
    const list = newestFirst().slice(0, MAX_ITEMS);
    return { coreAvailable, unread: list.filter(({ read }) => !read).length, items: list };
  };
  const cadence = () => {
    try {
      const ms = options.refreshIntervalMs?.();
      return ms !== undefined && Number.isFinite(ms) && ms > 0 ? ms : TASK_NOTIFICATION_POLL_INTERVAL_MS;
    } catch {
      return TASK_NOTIFICATION_POLL_INTERVAL_MS;
    }
  };
  /** How long that answer still counts: less, once the window has come up again. */
  function freshFor(): number {
    const wait = cadence();
    return readAt === null ? 0 : timeLeft(clock, { at: readAt + wait, wait });
  }
  function inFront(): boolean {
    try {
      return isForeground();
    } catch {
      return false;
    }
  }

  function emit(news: readonly TaskNotificationItem[] = []) {
    for (const { id } of newestFirst().slice(MAX_ITEMS)) items.delete(id);
    publish(snapshot());
    if (news.length === 0 || !onNewUnread) return;
    try {
      onNewUnread(news, { foreground: inFront() });
    } catch {
      // They stand in the list all the same.
    }
  }

  function addLocal(
    category: TaskNotificationCategory,
    of: Pick<TaskNotificationItem, 'conversationId' | 'runId' | 'taskId'>,
    createdAt: number,
  ): boolean {
    const id = `local:${category}:${of.taskId ?? of.runId}`;
    const item: TaskNotificationItem = {
      id,
      category,
      title: '',
      body: '',
      read: false,
      createdAt,
      source: 'local',
      ...of,
    };
    const subjects = subjectsOf(item);
    if (subjects.some(key => surfaced.has(key))) return false;
    for (const key of subjects) surfaced.set(key, true);
    items.set(id, item);
    emit([item]);
    return true;
  }

  const markAtCore = async (id: string): Promise<boolean> => {
    const path = agentTaskRoutes.notificationRead.pathOrNull({ notificationId: coreId(id) });
    return path !== null && (await request(path, { method: 'POST', body: {} })).ok;
  };

  /** Takes Core's list in, and gives what is new in it. */
  function take(told: readonly TaskNotificationItem[]): TaskNotificationItem[] {
    const news: TaskNotificationItem[] = [];
    for (const item of told) {
      const subjects = subjectsOf(item);
      const isSame = (one: TaskNotificationItem) =>
        one.source === 'local' && subjectsOf(one).some(key => subjects.includes(key));
      const local = [...items.values()].find(isSame);
      if (local) items.delete(local.id);
      const held = items.get(item.id);
      const wasReadHere = local?.read === true && !item.read;
      if (wasReadHere) void markAtCore(item.id);
      const read = item.read || wasReadHere || held?.read === true;
      items.set(item.id, { ...item, read });
      if (!read && !held && wasRead && !subjects.some(key => surfaced.has(key))) news.push(item);
      for (const key of subjects) surfaced.set(key, true);
    }
    wasRead = true;
    return news;
  }

  async function poll({ force = false } = {}): Promise<DevicePollOutcome> {
    const isDue = timeLeft(clock, notBefore) === 0 && (hasChanged || freshFor() === 0);
    if (!force && !isDue) return SKIPPED;
    const by = generation;
    const answer = await request(agentTaskRoutes.notifications.path({ limit: MARKED_AT_ONCE }));
    if (by !== generation) return SKIPPED;
    const { ok, status, payload, retryAfter } = answer;
    const done: DevicePollOutcome = { kind: 'ok', idle: true, longPolled: false, hintMs: null };
    if (isCoreEndpointUnavailable(status)) {
      notBefore = deadlineIn(clock, TASK_NOTIFICATION_UNAVAILABLE_RETRY_MS);
      const isNews = coreAvailable !== false;
      coreAvailable = false;
      if (isNews) emit();
      return done;
    }
    if (status === 429) {
      const seconds = retryAfter === null || retryAfter.trim() === '' ? Number.NaN : Number(retryAfter);
      return { kind: 'rate-limited', retryAfterMs: seconds >= 0 ? seconds * 1000 : null, message: 'HTTP 429' };
    }
    if (!ok) return { kind: 'failed', message: status ? `HTTP ${status}` : 'network' };
    const read = parseTaskNotificationsResponse(payload);
    if (!read) return { kind: 'failed', message: 'notifications_contract_invalid' };
    notBefore = null;
    readAt = clock.now();
    hasChanged = false;
    const { unknownTopLevelKeys, unknownItemKeys, droppedItems } = read.diagnostics;
    const counts = [unknownTopLevelKeys.length, unknownItemKeys, droppedItems];
    if (counts.join(':') !== lastTolerance) {
      lastTolerance = counts.join(':');
      if (counts.some(Boolean)) log.info('[VeskBrell notifications] contract tolerance', { counts });
    }
    coreAvailable = true;
    emit(take(read.notifications));
    return done;
  }

  return {
    snapshot,
    poll,

    /** Hears every fresh fact of a run. */
    observeRunEvent(sessionId: string, event: unknown): void {
      if (!isRecord(event)) return;
      const runId = runIdOf(own(event, 'runId'));
      const at = Date.parse(String(own(event, 'createdAt')));
      if (runId === undefined || !(clock.now() - at <= TASK_NOTIFICATION_FRESH_EVENT_MS)) return;
      const given = own(event, 'payload');
      const payload = isRecord(given) ? given : {};
      const type = own(event, 'type');
      const category = AGENT_CATEGORIES[String(own(payload, 'stepId'))];
      if (options.refreshIntervalMs && (ENDS.has(type) || category !== undefined)) hasChanged = true;
      if (type === 'run_progress_step' && own(payload, 'phase') === 'agent') {
        const taskId = taskIdOf(own(payload, 'taskId'));
        if (taskId === undefined) return;
        agentRuns.set(runId, true);
        if (category) addLocal(category, { conversationId: sessionId, runId, taskId }, at);
      } else if (ENDS.has(type) && !agentRuns.has(runId) && !inFront()) {
        addLocal('run_completed', { conversationId: sessionId, runId, taskId: null }, at);
      }
    },

    observeLongTaskEscalation({ kind, ...of }: LongTaskEscalation): boolean {
      return addLocal(LONG_TASK_ESCALATIONS[kind], of, clock.now());
    },
    rearmLongTaskEscalation(about: LongTaskEscalation): boolean {
      const subjects = subjectsOf({ ...about, id: '', category: LONG_TASK_ESCALATIONS[about.kind] });
      return subjects.map(key => surfaced.delete(key)).includes(true);
    },

    async markRead(id: unknown): Promise<NotificationsAnswer> {
      const item = typeof id === 'string' ? items.get(id) : undefined;
      if (!item || (item.source === 'core' && coreId(item.id) === undefined)) {
        return { success: false, code: 'notification_not_found', snapshot: snapshot() };
      }
      const by = generation;
      if (!item.read && item.source === 'core' && !(await markAtCore(item.id))) {
        return { success: false, code: 'notification_mark_read_failed', snapshot: snapshot() };
      }
      const held = items.get(item.id);
      if (by === generation && held) {
        items.set(item.id, { ...held, read: true });
        emit();
      }
      return { success: true, snapshot: snapshot() };
    },
    async markAllRead(): Promise<NotificationsAnswer> {
      const by = generation;
      const unread = [...items.values()].filter(({ read }) => !read).slice(0, MARKED_AT_ONCE);
      const marked = await Promise.all(unread.map(({ id, source }) => source === 'local' || markAtCore(id)));
      if (by !== generation) return { success: false, snapshot: snapshot() };
      for (const [at, { id }] of unread.entries()) {
        const held = items.get(id);
        if (marked[at] && held) items.set(id, { ...held, read: true });
      }
      emit();
      return { success: !marked.includes(false), snapshot: snapshot() };
    },

    /** Somebody else is signed in, or nobody. */
    clear(): void {
      generation++;
      for (const held of [items, surfaced, agentRuns]) held.clear();
      coreAvailable = null;
      wasRead = false;
      notBefore = null;
      readAt = null;
      hasChanged = false;
      publish(snapshot());
    },
  };
}
