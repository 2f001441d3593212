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
      ...{ success: true as const, available: true as const },
      ...parseAgentTaskListResponse({ agentTasks: [listed] })!,
    }),
    'notifications:raiseLocal': ({ kind }) => raised.push(kind) > 0,
    'notifications:rearmLocal': ({ kind }) => raised.push(`again ${kind}`) > 0,
  });
  const list = createTaskList({ api, isSignedIn: () => true, isVisible: () => true, clock });
  const cards = new Map<string, Ask>();
  const asks = { put: (ask: Ask) => void cards.set(ask.id, ask), drop: (id: string) => void cards.delete(id) };
  const questions = createTaskAsks({ api, asks, decided() {} });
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
  listed = sent('succeeded', new Date(clock.now()).toISOString());
  await list.load();
  tell('active');
  assert.equal(list.get().tasks[0]?.group, 'completed');
});
