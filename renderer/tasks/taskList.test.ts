import assert from 'node:assert/strict';
import test from 'node:test';
import { emptyView } from '../../core-adapter/run-step-facts/agent-task/agentTaskState.ts';
import { parseAgentTaskListResponse } from '../../core-adapter/tasks/agentTaskContracts.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { Ask } from '../page/slots.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createTaskAsks } from './taskAsks.ts';
import { createTaskList } from './taskList.ts';

const taskId = `agent_run_${'1'.repeat(32)}`;
const sent = (state: string, updatedAt: string) => ({
  taskId,
  parentRunId: 'r',
  conversationId: 'c',
  state,
  updatedAt,
});

test('a task that has ended stays so whatever an older answer says, and a silent one reminds once', async () => {
  const clock = new TestClock();
  let listed = sent('active', new Date(clock.now()).toISOString());
  const raised: string[] = [];
  const { api, emit } = createFakeApi({
    'agentTasks:list': async () => ({
      success: true as const,
      available: true as const,
      ...parseAgentTaskListResponse({ agentTasks: [listed] })!,
    }),
    'notifications:raiseLocal': ({ kind }) => raised.push(kind) > 0,
    'notifications:rearmLocal': ({ kind }) => raised.push(`again ${kind}`) > 0,
  });
  const list = createTaskList({ api, isSignedIn: () => true, isVisible: () => true, clock });
  const cards = new Map<string, Ask>();
  const asks = { put: (ask: Ask) => void cards.set(ask.id, ask), drop: (id: string) => void cards.delete(id) };
  const questions = createTaskAsks({ api, asks, again: async () => null });
  list.subscribe(() => questions.show(list.get().tasks));
  list.start();
  await list.load();
  await clock.advance(700_000);
  assert.deepEqual([list.get().tasks[0]?.isStuck, raised], [true, ['stalled']]);

  const tell = (state: 'active' | 'succeeded' | 'awaiting_budget_confirmation') =>
    emit('chat:agentTask', { sessionId: 'c', runId: 'r', agentTask: { ...emptyView('r', taskId), state } });
  tell('awaiting_budget_confirmation');
  assert.deepEqual([...cards.keys()], [`task:${taskId}`]);
  assert.deepEqual(raised, ['stalled', 'again stalled']);
  const before = list.load();
  tell('succeeded');
  await before;
  assert.deepEqual([list.get().tasks[0]?.group, cards.size], ['completed', 0]);
  await clock.advance(1_000);
  await list.load();
  assert.equal(list.get().tasks[0]?.group, 'completed', 'also when Core’s list is late');
  listed = sent('succeeded', new Date(clock.now()).toISOString());
  await list.load();
  tell('active');
  assert.equal(list.get().tasks[0]?.group, 'completed');
});

test('what goes on is listed behind any number of ended tasks, older ones stay, and nobody is called silent unasked', async () => {
  const clock = new TestClock();
  const id = (at: number) => `agent_run_${String(at).padStart(32, '0')}`;
  const all = Array.from({ length: 60 }, (_, at) => ({
    ...sent(at === 59 ? 'active' : 'succeeded', new Date(clock.now()).toISOString()),
    taskId: id(at),
  }));
  let isVisible = true;
  const raised: string[] = [];
  const { api, emit, asked } = createFakeApi({
    'agentTasks:list': async ({ groups, limit = 100, cursor = '0' } = {}) => {
      const from = Number(cursor);
      const of = all.filter(one => !groups || (groups[0] === 'running' && one.state === 'active'));
      const nextCursor = of.length > from + limit ? String(from + limit) : null;
      const read = parseAgentTaskListResponse({ agentTasks: of.slice(from, from + limit), nextCursor })!;
      return { success: true as const, available: true as const, ...read };
    },
    'notifications:raiseLocal': ({ kind }) => raised.push(kind) > 0,
    'notifications:getState': () => ({ coreAvailable: true, unread: 0, items: [] }),
  });
  const list = createTaskList({ api, isSignedIn: () => true, isVisible: () => isVisible, clock });
  list.start();
  await list.load();
  const running = () => list.get().tasks.filter(one => one.group === 'running').length;
  assert.deepEqual([list.get().tasks.length, running()], [21, 1]);
  await list.loadMore();
  await list.load();
  assert.deepEqual([list.get().tasks.length, list.get().nextCursor], [41, '40']);

  isVisible = false;
  asked.length = 0;
  await clock.advance(200_000);
  assert.equal(asked.length, 0);
  all[59]!.updatedAt = new Date(clock.now() + 700_000).toISOString();
  await clock.advance(700_000);
  emit('chat:agentTask', { sessionId: 'd', runId: 's', agentTask: emptyView('s', id(99)) });
  assert.deepEqual(raised, []);
  await clock.advance(1_200_000);
  assert.deepEqual(raised, ['stalled']);

  // So many came while nobody looked that the newest page does not reach those from before.
  all.unshift(...Array.from({ length: 30 }, (_, at) => ({ ...all[0]!, taskId: id(100 + at) })));
  await list.load();
  while (list.get().nextCursor !== null) await list.loadMore();
  assert.equal(list.get().tasks.length, all.length);
});

test('a budget is extended by what Core leaves and takes', async () => {
  const { api, asked } = createFakeApi({
    'agentTasks:extendBudget': () => ({ success: false, code: 'too_small', status: 400, minimumExtensionCredits: 80 }),
  });
  const cards = new Map<string, Ask>();
  const asks = { put: (ask: Ask) => void cards.set(ask.id, ask), drop: (id: string) => void cards.delete(id) };
  const verbs = () => cards.get(`task:${taskId}`)!.choices.map(({ verb }) => typeof verb === 'object' && verb.en);
  const show = (remainingExtensionCredits: number) => {
    const task = { ...sent('awaiting_budget_confirmation', ''), remainingExtensionCredits };
    createTaskAsks({ api, asks, again: async () => null }).show(
      parseAgentTaskListResponse({ agentTasks: [task] })!.tasks.map(one => ({ ...one, isStuck: false, view: null })),
    );
  };
  show(20);
  assert.deepEqual(verbs(), ['Add 20 credits', 'Stop the task']);
  show(0);
  assert.deepEqual(verbs(), ['Stop the task']);
  show(500);
  await cards.get(`task:${taskId}`)!.choices[0]!.run();
  assert.deepEqual([asked.at(-1)?.at(-1), verbs()], [50, ['Add 80 credits', 'Stop the task']]);
});
