import assert from 'node:assert/strict';
import { test } from 'node:test';
import { continuousTaskRemainingCount, readContinuousTask, readContinuousTaskResponse } from './continuousTask.ts';
import {
  readConversationBackgroundTask,
  readConversationBackgroundTasksResponse,
} from './conversationBackgroundTasks.ts';

const hex = 'a'.repeat(32);
const at = '2026-01-01T00:00:00Z';
const criterion = { key: 'tests', text: 'The tests pass', check: { kind: 'command' }, status: 'open' };
const task = {
  type: 'continuous_task.v1',
  taskId: `ctask_${hex}`,
  conversationId: 'c',
  status: 'running',
  waiting: null,
  goal: { text: 'Ship it', messageRef: 'm' },
  criteria: { source: 'user', state: 'confirmed', items: [criterion], revision: 1, confirmationsShown: 0 },
  iteration: { current: 1, unchangedStreak: 0 },
  placement: 'core',
  revision: 1,
  updatedAt: at,
  budget: { limitMicroUsd: 1, spentMicroUsd: 0, noticeSent: false },
  endedReason: null,
  endedAt: null,
};

test('a continuous task reads whole or not at all', () => {
  assert.equal(readContinuousTask({ ...task, newer: 1 })?.criteria.items[0]?.checkKind, 'command');
  const newer = { ...criterion, check: { kind: 'new_kind' }, status: 'doubted' };
  assert.ok(readContinuousTask({ ...task, criteria: { ...task.criteria, items: [newer] } }));
  const { endedAt: _, ...withoutEnd } = task;
  const waiting = { kind: 'user', detail: {}, since: at };
  const refused: [name: string, task: object][] = [
    ['a key that is missing', withoutEnd],
    ['waiting for nothing', { ...task, status: 'waiting' }],
    ['waiting while it runs', { ...task, waiting }],
    ['no criteria', { ...task, criteria: { ...task.criteria, items: [] } }],
    ['bad evidence', { ...task, criteria: { ...task.criteria, items: [{ ...criterion, evidence: {} }] } }],
    ['waiting without details', { ...task, status: 'waiting', waiting: { kind: 'user', since: at } }],
  ];
  for (const [name, one] of refused) assert.equal(readContinuousTask(one), null, name);
  const choices = ['a', 'x'.repeat(201), 'b', 'c', 'd', 'e'];
  const detail = { choices, delaySec: 86_401, question: 'Which one?' };
  const read = readContinuousTask({ ...task, status: 'waiting', waiting: { ...waiting, detail } })?.waiting;
  assert.deepEqual([read?.choices, read?.delaySec, read?.question], [['a', 'b', 'c', 'd'], null, 'Which one?']);
});

test('iterations come in order, each with its report where that reads', () => {
  const iteration = { runId: 'r', state: 'closed', origin: 'user', placement: 'core', progress: null };
  const report = {
    type: 'continuous_task.progress.v1',
    iteration: 1,
    runId: 'r',
    source: 'model',
    did: ['x'.repeat(201)],
    remaining: [],
    next: { kind: 'continue' },
    criteria: [],
    evidence: [],
    changed: true,
  };
  const iterations = [3, 1, 2].map(at => ({ ...iteration, iteration: at, progress: at === 1 ? report : null }));
  const body = { ok: true, task, iterations: [...iterations, { bad: 1 }], interjections: [{ bad: 1 }] };
  const read = readContinuousTaskResponse(body, task.taskId);
  assert.deepEqual(
    read?.iterations.map(one => [one.iteration, one.progress]),
    [1, 2, 3].map(at => [at, null]),
  );
  assert.equal(readContinuousTaskResponse(body, `ctask_${'b'.repeat(32)}`), null);
  assert.equal(continuousTaskRemainingCount({ criteriaMet: 5, criteriaTotal: 3 }), 0);
});

const item = {
  type: 'conversation.background_task.v1',
  parentRunId: 'r',
  conversationId: 'c',
  status: 'running',
  title: 'Sort',
  location: 'cloud',
  startedAt: at,
  updatedAt: at,
  endedAt: null,
  terminalCode: null,
  cost: { spentMicroUsd: 0, limitMicroUsd: 1, usageUnknownAttempts: 0 },
};
const agentTask = {
  ...item,
  taskId: `agent_run_${hex}`,
  kind: 'agent_task',
  spawnedByStepKey: 'a',
  state: 'active',
  waitingFor: null,
  currentStep: null,
  progress: { completedSteps: 1, plannedExecuteSteps: 2, toolCallCount: 3 },
};
const subagent = { ...item, taskId: `stask_${hex}`, kind: 'subagent', subtaskStatus: 'running' };

test('agents’ tasks and subagents read into one record', () => {
  const states = [
    [{ subtaskStatus: 'waiting', waitingFor: 'budget' }, 'awaiting_budget_confirmation', 'budget_confirmation'],
    [{ subtaskStatus: 'stopped' }, 'cancelled', null],
    [{ waitingFor: 'moon' }, 'active', null],
    [{ subtaskStatus: 'warming_up' }, 'active', null],
  ] as const;
  for (const [more, state, waitingFor] of states) {
    const read = readConversationBackgroundTask({ ...subagent, ...more });
    assert.deepEqual([read?.state, read?.waitingFor], [state, waitingFor], JSON.stringify(more));
  }
  const modelOf = (modelId: string) => {
    const read = readConversationBackgroundTask({ ...subagent, model: { modelId, label: ' Fast ', effort: 'max' } });
    return read && 'subagent' in read ? read.subagent.model : 'unread';
  };
  assert.deepEqual(modelOf('maker/fast'), { modelId: 'maker/fast', label: 'Fast', effort: null });
  assert.equal(modelOf('fast'), undefined);
  const { currentStep: _, ...stepless } = agentTask;
  const step = { stepKey: 's', kind: 'execute', title: 'Run', lifecycle: 'running', attempt: 1 };
  const progress = { phase: 'tool', label: 'x', elapsedMs: -1, outputBytes: 0, updatedAt: at };
  const cases: [name: string, task: object, reads: boolean][] = [
    ['as sent', agentTask, true],
    ['no step key', stepless, false],
    ['a heartbeat that does not read', { ...agentTask, currentStep: { ...step, progress } }, true],
    ['attempt 0', { ...agentTask, currentStep: { ...step, attempt: 0, progress: null } }, false],
    ['another target', { ...agentTask, deviceTarget: 'phone' }, false],
    ['100 planned steps', { ...agentTask, progress: { ...agentTask.progress, plannedExecuteSteps: 100 } }, false],
  ];
  for (const [name, one, reads] of cases) assert.equal(readConversationBackgroundTask(one) !== null, reads, name);
});

test('a list passes continuous tasks on unread, and counts what is not its own', () => {
  const continuous = { kind: 'continuous_task', conversationId: 'c' };
  const foreign = [{ ...agentTask, conversationId: 'd' }, { ...continuous, conversationId: 'd' }, null];
  const tasks = [agentTask, continuous, ...foreign, ...Array(60).fill(subagent)];
  const read = readConversationBackgroundTasksResponse({ ok: true, conversationId: 'c', tasks }, 'c');
  assert.deepEqual([read?.tasks.length, read?.continuousItems, read?.dropped], [46, [continuous], 3]);
  assert.equal(readConversationBackgroundTasksResponse({ ok: true, conversationId: 'c', tasks }, 'd'), null);
});
