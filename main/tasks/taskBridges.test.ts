// Tasks and reminders of real runs, as the local Core plays them.
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { RateLimitCircuit } from '../../core-adapter/core-access/rateLimitCircuit.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import { systemClock } from '../../shared/clock.ts';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import type { AgentTaskUpdate } from '../../window-contract/requests/agentTasks.ts';
import type { SendGatedApproval } from '../approvals/gatedApprovalSender.ts';
import { startTestChat } from '../chat/testing/testChat.ts';
import { createHubRequests } from '../shared/core-requests/fetchJson.ts';
import { createUserRequests } from '../shared/core-requests/userRequests.ts';
import { followingLoss } from '../shared/platform/lostAnswers.ts';
import { askAsPage } from '../shared/window/testing/askAsPage.ts';
import { createTaskNotificationCenter } from './reminders.ts';
import { createDesktopTaskBridges, type TaskBridges, type TaskBridgesOptions } from './taskBridges.ts';

const forward: SendGatedApproval = async (_key, body, transmit) => ({ action: 'sent', result: await transmit(body) });

async function startDesk(t: TestContext, of: Partial<TaskBridgesOptions> = {}) {
  let bridges: TaskBridges | null = null;
  const hub = await startTestChat(t, { observeRunEvent: (id, event) => bridges?.observeRunEvent(id, event) });
  const { core, account, chat } = hub;
  core.runs.pace(1_000);
  const log = recordingLog();
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };
  const { fetchJson } = createHubRequests({ log, bases, circuit: new RateLimitCircuit(log.warn, systemClock) });
  const told: AgentTaskUpdate[] = [];
  const shown: string[] = [];
  const clicks: (() => void)[] = [];
  const activated: unknown[] = [];
  const window = { isForeground: false };
  bridges = createDesktopTaskBridges({
    bffRequest: createUserRequests({ fetchJson, userToken: () => account.token, bases }).bffUserJsonRequest,
    runFacts: chat.agentTaskRunFacts,
    sendGatedApproval: forward,
    send(channel, payload) {
      if (channel === 'chat:agentTask') told.push(payload as AgentTaskUpdate);
      if (channel === 'notifications:activate') activated.push(payload);
    },
    notificationsEnabled: () => true,
    language: () => 'en',
    isForeground: () => window.isForeground,
    windowActivity: () => 'hidden',
    isSignedIn: () => true,
    async showSystemNotification({ title }, onClick) {
      shown.push(title);
      clicks.push(onClick);
    },
    log,
    ...of,
  });
  const say = (text: string, id = 'c') => hub.handlers['chat:send'](null, text, id, [], {});
  const states = () => [...new Set(told.map(one => one.agentTask.state))];
  return { ...hub, bridges, told, shown, clicks, activated, window, say, states };
}

test('a task is followed to its question, gets more budget, and reminds once of each', async t => {
  const desk = await startDesk(t);
  const { agentTasks, notifications } = desk.bridges;
  const { runId = '' } = await desk.say('/budget');
  await until(
    'The task asks for more budget',
    () => agentTasks.get('c', runId)?.state === 'awaiting_budget_confirmation',
  );
  await notifications.poll({ force: true });
  await notifications.poll({ force: true });
  assert.deepEqual(desk.shown, ['A task has used up its budget']);

  const little = await agentTasks.extendBudget('c', runId, 1);
  assert.equal(!little.success && little.minimumExtensionCredits, 10);
  assert.equal((await agentTasks.extendBudget('c', runId, 0)).success, false);
  assert.equal(desk.core.requests(agentTaskRoutes.budget).length, 1);
  // Credits that were given are not told as refused where Core says in a new way how the task stands.
  desk.core.steer(agentTaskRoutes.budget, { body: { ok: true }, times: 1 });
  const newer = followingLoss(() => agentTasks.extendBudget('c', runId, 50));
  assert.deepEqual([(await newer.answer).success, newer.isLost()], [false, true]);
  assert.equal((await agentTasks.extendBudget('c', runId, 50)).success, true);
  await until('The task is done', () => agentTasks.get('c', runId)?.state === 'succeeded');
  assert.deepEqual(desk.states(), ['active', 'awaiting_budget_confirmation', 'succeeded']);
  await notifications.poll({ force: true });
  assert.deepEqual(desk.shown, ['A task has used up its budget', 'A task has ended']);
  assert.equal((await agentTasks.extendBudget('c', runId, 50)).success, false);

  desk.clicks[0]!();
  desk.bridges.clearOwner();
  desk.clicks[1]!();
  assert.equal(desk.activated.length, 1, 'it leads the next person nowhere');
});

test('an answer that was asked for before a newer fact never takes a task back', async t => {
  const desk = await startDesk(t);
  const { agentTasks } = desk.bridges;
  const { runId = '' } = await desk.say('/budget');
  await until(
    'The task asks for more budget',
    () => agentTasks.get('c', runId)?.state === 'awaiting_budget_confirmation',
  );
  const release = Promise.withResolvers<void>();
  const { body: old } = await desk.desktop.ask(agentTaskRoutes.ofRun, agentTaskRoutes.ofRun.path({ runId }));
  desk.core.steer(agentTaskRoutes.ofRun, { body: old, until: release.promise, times: 1 });
  const late = agentTasks.load('c', runId, { force: true });
  await agentTasks.cancelTask('c', runId);
  await until('The task is cancelled', () => agentTasks.get('c', runId)?.state === 'cancelled');
  release.resolve();
  assert.equal((await late)?.state, 'cancelled');
});

test('two who ask for a task share one reading, and one that is cleared meanwhile leaves nothing', async t => {
  const desk = await startDesk(t);
  const { agentTasks } = desk.bridges;
  const { runId = '' } = await desk.say('/task');
  await desk.heard('chat:terminal');
  desk.bridges.clearOwner();
  desk.told.length = 0;
  const [one, two] = await Promise.all([agentTasks.load('c', runId), agentTasks.load('c', runId)]);
  assert.equal(one?.state, 'succeeded');
  assert.equal(one, two);
  assert.equal(desk.core.requests(runRoutes.events).length, 1);
  desk.bridges.clearOwner();
  const cleared = agentTasks.load('c', runId, { force: true });
  desk.bridges.clearOwner();
  assert.equal(await cleared, null);
  assert.equal(desk.told.length, 1);
});

test('an approval is reviewed, a rejection goes as it is, and a page signs nothing', async t => {
  const asked: unknown[] = [];
  const desk = await startDesk(t, {
    sendGatedApproval: async key => {
      asked.push(key);
      return { action: 'refuse', code: 'native_dialog_cancelled', status: 409, message: 'No.' };
    },
  });
  const ask = askAsPage(desk.bridges.handlers);
  await desk.say('/decision');
  const { taskId, toolCallId } = await until('A task waits for an answer', async () => {
    const list = await ask('agentTasks:list', { groups: ['awaiting_confirmation'], limit: 20 });
    const task = list.success ? list.tasks[0] : undefined;
    return task?.pendingConfirmation && { taskId: task.taskId, ...task.pendingConfirmation };
  });
  const approved = await ask('agentTasks:confirm', taskId, toolCallId, { decision: 'approve' });
  assert.deepEqual([approved.success, asked], [false, [{ kind: 'agent_tool_call', id: toolCallId }]]);
  const odd = await ask('agentTasks:decideCrossChat', 'a.b', { decision: 'approve' });
  assert.equal(odd.status, 503);
  assert.equal(desk.core.requests(agentTaskRoutes.confirm).length, 0);
  const nativeApproval = { version: 'x' };
  const rejected = { decision: 'reject', rememberTarget: true, nativeApproval };
  assert.equal((await ask('agentTasks:confirm', taskId, toolCallId, rejected)).success, true);
  assert.deepEqual(JSON.parse(desk.core.requests(agentTaskRoutes.confirm)[0]!.text), { decision: 'reject' });
});

test('Core’s first list is no news; after it only what is new, and what was read here is read there', async () => {
  const clock = new TestClock();
  let notifications: object[] = [{ id: 'n1', kind: 'run_completed', payload: { runId: 'old' } }];
  let late: Promise<void> | null = null;
  const marked: string[] = [];
  const news: string[] = [];
  const center = createTaskNotificationCenter({
    clock,
    log: recordingLog(),
    publish() {},
    isForeground: () => false,
    startupDelayMs: 60_000,
    async request(path, { method = 'GET' } = {}) {
      if (method === 'POST') marked.push(path);
      const payload = { notifications, unread: 1 };
      await late;
      return { ok: true, status: 200, payload, retryAfter: null };
    },
    onNewUnread: items => void news.push(...items.map(({ id }) => id)),
  });
  assert.equal((await center.poll()).kind, 'skipped');
  await clock.advance(60_000);
  assert.equal((await center.poll()).kind, 'ok');
  assert.deepEqual(news, []);

  const taskId = `agent_run_${'1'.repeat(32)}`;
  const fact = (ageMs: number) => ({
    type: 'run_progress_step',
    runId: 'r',
    createdAt: new Date(clock.now() - ageMs).toISOString(),
    payload: { phase: 'agent', stepId: 'agent.task.budget_confirmation_required', taskId },
  });
  center.observeRunEvent('c', fact(121_000));
  center.observeRunEvent('c', fact(0));
  center.observeRunEvent('c', fact(0));
  const local = `local:task_paused:${taskId}`;
  assert.deepEqual(news, [local]);
  await center.markRead(local);
  notifications = [{ id: 'n2', kind: 'task_paused', payload: { taskId } }, ...notifications];
  await center.poll({ force: true });
  assert.deepEqual(news, [local]);
  assert.deepEqual(marked, ['/api/notifications/n2/read']);
  assert.deepEqual([center.snapshot().unread, center.snapshot().items.length], [1, 2]);

  const stuck = { conversationId: 'c', runId: 'r', taskId, kind: 'stalled' as const };
  const raised = [center.observeLongTaskEscalation(stuck), center.observeLongTaskEscalation(stuck)];
  center.rearmLongTaskEscalation(stuck);
  assert.deepEqual([...raised, center.observeLongTaskEscalation(stuck)], [true, false, true]);
  center.clear();
  center.observeRunEvent('c', fact(0));
  assert.equal(news.filter(id => id === local).length, 2);

  const { promise, resolve } = Promise.withResolvers<void>();
  late = promise;
  const reading = center.poll({ force: true });
  center.clear();
  resolve();
  assert.equal((await reading).kind, 'skipped');
  assert.deepEqual(center.snapshot().items, [], 'what Core says of one person is not shown to the next');
});

test('a window that comes up again is told sooner, and an odd entry leaves no other unread', async () => {
  const clock = new TestClock();
  let cadence = 300_000;
  const marked: string[] = [];
  const notifications = ['..', 'a b', 'n1'].map(id => ({
    id,
    kind: 'run_completed',
    payload: { runId: `r${id.length}` },
  }));
  const center = createTaskNotificationCenter({
    clock,
    log: recordingLog(),
    publish() {},
    isForeground: () => true,
    refreshIntervalMs: () => cadence,
    async request(path, { method = 'GET' } = {}) {
      if (method === 'POST') marked.push(path);
      return { ok: true, status: 200, payload: { notifications }, retryAfter: null };
    },
  });
  assert.equal((await center.poll()).kind, 'ok');
  await clock.advance(40_000);
  assert.equal((await center.poll()).kind, 'skipped');
  cadence = 30_000;
  assert.equal((await center.poll()).kind, 'ok');
  assert.equal((await center.markAllRead()).success, false);
  assert.deepEqual([marked, center.snapshot().unread], [['/api/notifications/n1/read'], 2]);
});
