import assert from 'node:assert/strict';
import test from 'node:test';
import { settle, TestClock } from '../../shared/testClock.ts';
import type { Run } from '../../stand-ins/core/runs/run.ts';
import { openRecords } from '../../stand-ins/core/server/records.ts';
import { openSubtasks, toldSubtask } from '../../stand-ins/core/tasks/subtasks.ts';
import type { OngoingWork } from '../page/slots.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createSubtasks } from './subtasks.ts';

function opened() {
  const clock = new TestClock();
  const at = () => new Date(clock.now()).toISOString();
  const run = {
    run: { runId: 'run-1', conversationId: 'c', createdAt: at() },
    script: 'subtasks',
    asked: { userText: '/subtasks', attachments: [] },
  } as unknown as Run;
  const core = openSubtasks({ records: openRecords(undefined), clock, runs: { of: () => [run] } });
  let refusal: { success: false; status: number; payload?: unknown } | null = null;
  const asked: string[] = [];
  /** So many readings are outdated as soon as they are there. */
  let outdated = 0;
  let ofRuns: object[] = [];
  const { api, emit } = createFakeApi({
    'core:backgroundTasksList'(id) {
      asked.push(id);
      const tasks: object[] = [...core.in(id, 'u').map(toldSubtask), ...ofRuns];
      return refusal ?? { success: true, payload: { ok: true, conversationId: id, tasks } };
    },
    'orchestrator:request'(path, { method = 'GET', body } = {}) {
      const found = core.get(path.split('/')[4]!, 'u')!;
      const { taskId, revision, events } = found;
      if (method === 'GET') {
        const subtask = { taskId, revision: outdated > 0 ? revision - outdated-- : revision };
        return { success: true, payload: { ok: true, subtask, events } };
      }
      if ((body as { expectedRevision: number }).expectedRevision !== revision) return { success: false, status: 409 };
      core.stop(taskId);
      return { success: true, payload: { ok: true } };
    },
  });
  const lines = new Map<string, OngoingWork>();
  const notStopped: string[] = [];
  const subtasks = createSubtasks({
    api,
    clock,
    now: { put: one => void lines.set(one.id, one), drop: id => void lines.delete(id) },
    notStopped: (_, task) => notStopped.push(task.title),
    goals: () => {},
  });
  const words = () => [...lines.values()].map(one => (typeof one.words === 'string' ? one.words : one.words.en));
  return {
    clock,
    core,
    subtasks,
    lines,
    words,
    notStopped,
    asked,
    emit,
    ofRuns(tasks: object[]) {
      ofRuns = tasks;
    },
    moveOn: (times: number) => {
      outdated = times;
    },
    say: () => core.said.put('1', { conversationId: 'c', clientMessageId: 'm', text: 'and boots', at: at() }),
    refuse: (status: number | null, payload?: unknown) => {
      refusal = status === null ? null : { success: false, status, payload };
    },
  };
}

test('the subtasks of the open chat say whether they took in what was added, and can be stopped', async () => {
  const { clock, subtasks, lines, words, notStopped, say, moveOn } = opened();
  subtasks.view('c');
  await settle();
  assert.deepEqual(words(), ['Compare the trains', 'Look at the weather']);
  await clock.advance(1_000);
  say();
  await clock.advance(9_000);
  assert.deepEqual(words(), ['Compare the trains · adjusted to what you added', 'Look at the weather']);
  // It goes on while the line takes its time.
  moveOn(2);
  [...lines.values()][0]!.stop!();
  await settle();
  assert.deepEqual([words(), notStopped], [['Look at the weather'], []]);
  await clock.advance(60_000);
  assert.deepEqual(words(), []);
});

test('they go on behind another chat, a lost line keeps them, and a service without them is left alone for a while', async () => {
  const { clock, subtasks, words, refuse, asked } = opened();
  subtasks.view('c');
  await settle();
  subtasks.view(null);
  refuse(503);
  await clock.advance(10_000);
  assert.equal(words().length, 2);
  refuse(404, { ok: false, error: { code: 'conversation_not_found' } });
  await clock.advance(30_000);
  assert.deepEqual(words(), []);
  subtasks.view('new');
  await settle();
  refuse(404, { ok: false });
  subtasks.view('c');
  await settle();
  assert.equal(asked.at(-1), 'c');
  const { length } = asked;
  subtasks.view('other');
  await clock.advance(60_000);
  assert.equal(asked.length, length);
  // It may only have been away.
  subtasks.view('third');
  await settle();
  assert.equal(asked.at(-1), 'third');
});

test('what an answer has begun is found at its end, though nobody told of it', async () => {
  const { clock, words, emit } = opened();
  emit('chat:terminal', { sessionId: 'c', runId: 'run-1' } as never);
  await clock.advance(1_000);
  assert.deepEqual(words(), ['Compare the trains', 'Look at the weather']);
});

test('what goes on beside chats that nobody has opened is found, and each chat is asked about until Core has told', async () => {
  const { subtasks, words, asked, refuse } = opened();
  refuse(503);
  await subtasks.lookAround(['c']);
  refuse(null);
  await subtasks.lookAround(['quiet', 'c', 'c']);
  assert.deepEqual(words(), ['Compare the trains', 'Look at the weather']);
  await subtasks.lookAround(['quiet', 'c']);
  assert.deepEqual(asked, ['c', 'quiet', 'c']);
});

test('a task of an answer is told of until it ends', async () => {
  const { clock, subtasks, lines, words, ofRuns } = opened();
  const at = new Date(0).toISOString();
  const task = {
    type: 'conversation.background_task.v1',
    kind: 'agent_task',
    taskId: `agent_run_${'a'.repeat(32)}`,
    parentRunId: 'run-1',
    conversationId: 'c',
    spawnedByStepKey: 'agent',
    status: 'running',
    state: 'active',
    waitingFor: null,
    title: 'Sort the photos',
    location: 'cloud',
    startedAt: at,
    updatedAt: at,
    endedAt: null,
    terminalCode: null,
    cost: { spentMicroUsd: 0, limitMicroUsd: 0, usageUnknownAttempts: 0 },
    currentStep: {
      stepKey: 'execute.2',
      kind: 'execute',
      title: 'Look for doubles',
      lifecycle: 'running',
      attempt: 1,
      progress: null,
    },
    progress: { completedSteps: 1, plannedExecuteSteps: 4, toolCallCount: 9 },
  };
  ofRuns([task]);
  subtasks.view('c');
  await settle();
  assert.equal(words().at(-1), 'Sort the photos · Look for doubles');
  assert.deepEqual([...lines.values()].at(-1)?.progress, [1, 4]);
  ofRuns([{ ...task, status: 'completed', state: 'succeeded', endedAt: at }]);
  await clock.advance(10_000);
  assert.ok(!words().some(one => one.startsWith('Sort')));
});
