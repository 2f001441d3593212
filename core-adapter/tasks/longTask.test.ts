import assert from 'node:assert/strict';
import test from 'node:test';
import { emptyView } from '../run-step-facts/agent-task/agentTaskState.ts';
import {
  budgetSignal,
  classifyLongTaskBudgetState,
  deriveAgentTaskDeadline,
  deriveAgentTaskHealth,
  deriveRunBudget,
  LONG_TASK_POLL_BASE_MS,
  LONG_TASK_POLL_MAX_MS,
  longTaskPhaseFromRunStatus,
  longTaskRunLastActivityAt,
  nextLongTaskPollDelayMs,
} from './longTaskHealth.ts';
import { detectRepeatedAgentSteps, detectRepeatedRunEvents } from './longTaskLoops.ts';
import { buildAgentTaskResumeBriefing, buildStrategicContextSummary, compactLongTaskText } from './longTaskSummary.ts';

const NOW = Date.parse('2026-03-01T12:00:00Z');
const step = (stepKey: string, more = {}) => ({
  stepKey,
  kind: 'execute',
  ordinal: 1,
  attempt: 1,
  title: stepKey,
  lifecycle: 'succeeded' as const,
  durationMs: null,
  costMicroUsd: null,
  failureCode: null,
  ...more,
});
const task = (more = {}) => ({ ...emptyView('run', `agent_run_${'1'.repeat(32)}`), ...more });

test('phases, budgets and the pace of looking', () => {
  for (const [status, terminal, phase] of [
    [' Queued ', false, 'pending'],
    ['succeeded', true, 'completed'],
    ['odd', true, 'completed'],
    ['odd', false, 'running'],
    ['', false, 'pending'],
  ] as const) {
    assert.equal(longTaskPhaseFromRunStatus(status, terminal), phase);
  }
  const states = [0.49, 0.5, 0.75, 0.9, 1].map(ratio => classifyLongTaskBudgetState(ratio, true));
  assert.deepEqual(states, ['normal', 'alert50', 'alert75', 'alert90', 'over']);
  assert.equal(budgetSignal({ state: 'over', ratio: 1.204 })?.message, 'Budget exhausted (120%).');
  const running = { terminal: false, stale: false, waiting: false };
  const delays = [0, 1, 50].map(ticks => nextLongTaskPollDelayMs(running, ticks));
  assert.deepEqual(delays, [LONG_TASK_POLL_BASE_MS, 6_000, LONG_TASK_POLL_MAX_MS]);
  assert.equal(nextLongTaskPollDelayMs({ ...running, terminal: true }), 0);
});

test('the fullest measure of a run decides, and its newest time counts', () => {
  const run = {
    createdAt: NOW - 60_000,
    budget: { maxTokens: 100, tokensUsed: 90 },
    usage: { tokensUsed: '10' },
    metadata: { max_duration_sec: 80, heartbeatAt: new Date(NOW - 5_000).toISOString() },
    events: [{ createdAt: 'odd' }, { createdAt: NOW - 9_000 }],
  };
  const { tokens, elapsed, ratio, state } = deriveRunBudget(run, NOW);
  assert.deepEqual([tokens?.ratio, elapsed?.ratio, ratio, state], [0.1, 0.75, 0.75, 'alert75']);
  assert.equal(deriveRunBudget({ ...run, terminal: true }, NOW).elapsed, null);
  assert.equal(longTaskRunLastActivityAt(run), NOW - 5_000);
  const due = deriveAgentTaskDeadline(
    { deadlineAt: new Date(NOW + 60_000).toISOString(), maxDurationSeconds: 120 },
    NOW,
  );
  assert.deepEqual([due?.ratio, due?.soon, due?.passed], [0.5, true, false]);
});

test('the same again and again is a loop, whatever the time says', () => {
  const event = (seq: number, payload: object) => ({
    type: 'tool',
    stepId: 'x',
    sequence: seq,
    payload,
    createdAt: seq,
  });
  const same = [1, 2, 3, 4].map(seq => event(seq, { toolCallId: 'a', title: 'Reads' }));
  assert.equal(detectRepeatedRunEvents(same)?.count, 4);
  const bare = [1, 2, 3, 4, 5].map(seq => event(seq, { status: 'running' }));
  assert.equal(detectRepeatedRunEvents(bare), null);
  const failed = [1, 2, 3, 4].map(ordinal =>
    step(`s${ordinal}`, { ordinal, lifecycle: 'failed', failureCode: 'tool_missing' }),
  );
  assert.equal(detectRepeatedAgentSteps(failed)?.key, 'tool_missing');
  assert.equal(
    detectRepeatedAgentSteps([...failed, step('retry', { attempt: 6, lifecycle: 'running' })])?.key,
    'retry',
  );
  for (const more of [{ failureCode: 'agent_task_step_continued' }, { continuedStretch: 6, lifecycle: 'running' }]) {
    const long = step('long', { attempt: 6, lifecycle: 'interrupted', ...more });
    assert.equal(detectRepeatedAgentSteps([long]), null, 'it only takes long');
  }
});

test('a task that nobody hears of is stuck, and one that waits is not', () => {
  const heardAt = NOW - 20 * 60_000;
  assert.equal(deriveAgentTaskHealth(task(), { now: NOW, heardAt }).recommendedAction, 'review');
  const paused = task({ state: 'awaiting_budget_confirmation' });
  assert.equal(deriveAgentTaskHealth(paused, { now: NOW, heardAt }).recommendedAction, 'extend_budget');
});

test('a briefing tells what worked, what did not and what is open', () => {
  const steps = [
    step('a'),
    step('b', { ordinal: 2, lifecycle: 'failed', failureCode: 'no_file' }),
    step('c', { ordinal: 3, lifecycle: 'interrupted', failureCode: 'agent_task_step_continued' }),
  ];
  const detail = { en: 'Wrong folder', zh: '文件夹不对' };
  const reflections = [{ order: 1, stepKey: 'b', attempt: 9, decision: 'retry', title: null, detail, reason: null }];
  const pause = { reason: 'clarification_required', clarification: null, detail: { en: 'Which one?', zh: '哪一个？' } };
  const told = buildAgentTaskResumeBriefing(task({ steps, reflections, pause }), { now: NOW, language: 'zh' });
  assert.deepEqual(
    [told.completed.length, told.didNotWork.map(one => [one.stepKey, one.reflection]), told.openQuestion],
    [1, [['b', '文件夹不对']], '哪一个？'],
  );
});

test('a shortened conversation keeps its goal, its bounds and the newest turns', () => {
  assert.equal(compactLongTaskText('a ```x\ny``` b  c'), 'a [code block] b c');
  assert.equal(compactLongTaskText('abcdef', 4), 'abc…');
  const olderTurns = [
    { role: 'user', content: 'Build the site' },
    { role: 'user', content: 'Never use tables' },
    { role: 'assistant', content: 'The build broke', status: 'error' },
    ...Array.from({ length: 30 }, (_, at) => ({ role: 'assistant', content: `Turn ${at} ${'x'.repeat(20)}` })),
  ];
  const text = buildStrategicContextSummary({ olderTurns, limit: 100 });
  assert.ok(text.length > 100 && text.length <= 400);
  for (const part of ['Task goal: Build the site', '- Never use tables', '- The build broke', 'Turn 29']) {
    assert.ok(text.includes(part), part);
  }
  assert.ok(!text.includes('Turn 2 '));
});
