/** Long tasks and reminders for the window and the system, with every approval reviewed before it leaves this computer. */
import type {
  LongTaskEscalation,
  TaskNotificationCategory,
  TaskNotificationItem,
} from '../../core-adapter/tasks/agentTaskContracts.ts';
import type { Bilingual } from '../../shared/bilingual.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { cut, like } from '../../shared/reading/values.ts';
import type { EventPayloads } from '../../window-contract/eventPayloads.ts';
import type { ConfirmationAnswer, ConfirmationDecision } from '../../window-contract/requests/agentTasks.ts';
import type { SendGatedApproval } from '../approvals/gatedApprovalSender.ts';
import { DevicePollScheduler, type DevicePollSchedulerOptions } from '../device-node/polling/devicePollScheduler.ts';
import { idleRefreshIntervalMs, type WindowActivity } from '../device-node/polling/idlePollPolicy.ts';
import type { UserRequests } from '../shared/core-requests/userRequests.ts';
import { type AgentTaskStoreOptions, createAgentTaskStoreCore } from './agentTaskStore.ts';
import { createTaskNotificationCenter, TASK_NOTIFICATION_STARTUP_DELAY_MS } from './reminders.ts';
import { nestedMember, refusedConfirmation, type TaskRequest } from './taskAnswers.ts';

type Events = Pick<EventPayloads, 'chat:agentTask' | 'notifications:updated' | 'notifications:activate'>;

export interface TaskBridgesOptions extends Pick<AgentTaskStoreOptions, 'runFacts'> {
  bffRequest: UserRequests['bffUserJsonRequest'];
  /** Null where nothing can be reviewed: then nothing is approved either. */
  sendGatedApproval: SendGatedApproval | null;
  send<Channel extends keyof Events>(channel: Channel, payload: Events[Channel]): void;
  notificationsEnabled(): boolean;
  language(): 'en' | 'zh';
  isForeground(): boolean;
  windowActivity(): WindowActivity;
  isSignedIn(): boolean;
  showSystemNotification(words: { title: string; body: string }, onClick: () => void): void;
  notificationStartupDelayMs?: number;
  pacing?: Pick<DevicePollSchedulerOptions, 'coolDownMs' | 'random'>;
  clock?: Clock;
  log: Log;
}

const SHOWN_AT_ONCE = 3;
const APPROVAL_ID = /^[A-Za-z0-9_-]{1,200}$/;

/** What ended may have failed: the line says only that it is over. */
const TITLES: Readonly<Record<TaskNotificationCategory, Bilingual>> = {
  run_completed: { en: 'A task has ended', zh: '一项任务已结束' },
  task_paused: { en: 'A task has used up its budget', zh: '一项任务的预算已用完' },
  confirmation_required: { en: 'A task needs your decision', zh: '一项任务等你确认' },
  task_stalled: { en: 'A task seems to be stuck', zh: '一项任务似乎卡住了' },
  budget_almost_used: { en: 'A task has nearly used up its budget', zh: '一项任务的预算即将用完' },
};
const BODY: Bilingual = { en: 'Click to look at it.', zh: '点击查看。' };

type Id = string | null;
/** Null for one that Core would not take. */
type Decision = ConfirmationDecision | null;

export type TaskBridges = ReturnType<typeof createDesktopTaskBridges>;

export function createDesktopTaskBridges(options: TaskBridgesOptions) {
  const { bffRequest, send, language, clock = systemClock, log } = options;

  const request: TaskRequest = async (path, { method = 'GET', body, headers } = {}) => {
    try {
      const { ok, status, data, retryAfter = null } = await bffRequest(method, path, body, headers);
      const isRefused = isRecord(data) && own(data, 'ok') === false;
      return { ok: ok && !isRefused, status, payload: data, retryAfter };
    } catch {
      return { ok: false, status: 0, payload: null, retryAfter: null };
    }
  };

  const agentTasks = createAgentTaskStoreCore({
    request,
    runFacts: options.runFacts,
    log,
    publish: update => send('chat:agentTask', update),
  });

  /** Another number: what was shown before belongs to somebody else. */
  let owner = 0;
  function remind({ id, category, conversationId, runId, taskId, ...item }: TaskNotificationItem) {
    const of = (words: string, otherwise: Bilingual) =>
      (item.source === 'core' && words.trim()) || otherwise[language()] || otherwise.en;
    const by = owner;
    const words = { title: cut(of(item.title, TITLES[category]), 200), body: cut(of(item.body, BODY), 400) };
    options.showSystemNotification(words, () => {
      if (by === owner) send('notifications:activate', { id, category, conversationId, runId, taskId });
    });
  }

  const notifications = createTaskNotificationCenter({
    request,
    clock,
    log,
    isForeground: options.isForeground,
    startupDelayMs: options.notificationStartupDelayMs ?? TASK_NOTIFICATION_STARTUP_DELAY_MS,
    refreshIntervalMs: () => idleRefreshIntervalMs(options.windowActivity()),
    publish: snapshot => send('notifications:updated', snapshot),
    onNewUnread(news, { foreground }) {
      if (foreground || !options.notificationsEnabled()) return;
      for (const item of news.slice(0, SHOWN_AT_ONCE)) remind(item);
    },
  });

  const prefixed =
    (write: Log['info']): Log['info'] =>
    (message, ...more) =>
      write(`[task reminders] ${message}`, ...more);
  const scheduler = new DevicePollScheduler({
    ...options.pacing,
    clock,
    poll: () => notifications.poll(),
    pauseReason: () => (options.isSignedIn() ? null : 'signed-out'),
    log: { info: prefixed(log.info), warn: prefixed(log.warn) },
  });

  /** Only rejections go out without a review. */
  async function sendApproval(
    kind: 'agent_tool_call' | 'cross_chat',
    id: Id,
    decision: Decision,
    transmit: (body: unknown) => Promise<ConfirmationAnswer>,
  ): Promise<ConfirmationAnswer> {
    if (decision?.decision !== 'approve') return transmit(decision);
    const key = like(APPROVAL_ID)(id);
    const { sendGatedApproval } = options;
    if (!sendGatedApproval || key === undefined) return refusedConfirmation(503, 'native_review_unavailable');
    const outcome = await sendGatedApproval({ kind, id: key }, decision, transmit, ({ status, payload }) => {
      const code = nestedMember(payload, 'error', 'code') ?? nestedMember(payload, 'code');
      return { status, code: typeof code === 'string' ? code : null };
    });
    if (outcome.action === 'sent') return outcome.result;
    const { code, status, message } = outcome;
    return { success: false, status, payload: { ok: false, error: { code, message } }, error: message };
  }

  const handlers = {
    'agentTasks:load': async (_event: unknown, sessionId: Id, runId: Id) =>
      sessionId === null || runId === null ? null : agentTasks.load(sessionId, runId),
    'agentTasks:extendBudget': (_event: unknown, sessionId: Id, runId: Id, credits: unknown) =>
      agentTasks.extendBudget(sessionId ?? '', runId, credits),
    'agentTasks:cancelTask': (_event: unknown, sessionId: Id, runId: Id) =>
      agentTasks.cancelTask(sessionId ?? '', runId),
    'agentTasks:lookupTask': (_event: unknown, taskId: Id) => agentTasks.lookupTask(taskId),
    'agentTasks:list': (_event: unknown, path: string) => agentTasks.list(path),
    'agentTasks:confirm': (_event: unknown, taskId: Id, toolCallId: Id, decision: Decision) =>
      sendApproval('agent_tool_call', toolCallId, decision, one => agentTasks.confirm(taskId, toolCallId, one)),
    'agentTasks:crossChatConfirmations': (_event: unknown, path: string) => agentTasks.crossChatConfirmations(path),
    'agentTasks:decideCrossChat': (_event: unknown, id: Id, decision: Decision) =>
      sendApproval('cross_chat', id, decision, one => agentTasks.decideCrossChat(id, one)),
    'agentTasks:crossChatRules': () => agentTasks.crossChatRules(),
    'agentTasks:deleteCrossChatRule': (_event: unknown, id: Id) => agentTasks.deleteCrossChatRule(id),
    'notifications:getState': () => notifications.snapshot(),
    'notifications:refresh': async () => {
      if (options.isSignedIn()) await notifications.poll({ force: true });
      return notifications.snapshot();
    },
    'notifications:markRead': (_event: unknown, id: Id) => notifications.markRead(id),
    'notifications:markAllRead': () => notifications.markAllRead(),
    'notifications:raiseLocal': (_event: unknown, about: LongTaskEscalation) =>
      notifications.observeLongTaskEscalation(about),
    'notifications:rearmLocal': (_event: unknown, about: LongTaskEscalation) =>
      notifications.rearmLongTaskEscalation(about),
  };

  return {
    handlers,
    agentTasks,
    notifications,
    /** Hears every fact that a stream brings. */
    observeRunEvent(sessionId: string, event: unknown): void {
      if (!isRecord(event)) return;
      const isOfTask = agentTasks.observe(sessionId, event);
      const isAgentStep =
        own(event, 'type') === 'run_progress_step' && nestedMember(event, 'payload', 'phase') === 'agent';
      if (isOfTask || !isAgentStep) notifications.observeRunEvent(sessionId, event);
    },
    startPolling: () => scheduler.start(),
    stopPolling: () => scheduler.stop(),
    /** The window came up, or somebody signed in. */
    wake: () => scheduler.wake(),
    /** What belonged to one person is never shown to the next. */
    clearOwner(): void {
      owner++;
      agentTasks.clear();
      notifications.clear();
      scheduler.resetBackoff();
    },
  };
}
