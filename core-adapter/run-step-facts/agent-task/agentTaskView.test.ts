import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { agentFact, stepRef, TASK } from '../testing/agentTask.ts';
import { readAssistantRunAgentTaskPayload } from './agentTaskFacts.ts';
import {
  type AssistantAgentTaskStep,
  type AssistantAgentTaskView,
  agentTaskAwaitsAnswer,
  applyAssistantAgentTaskPayload,
  assistantAgentTaskBudgetRequest,
  emptyView,
  isAssistantAgentTaskTerminal,
  mergeAssistantAgentTaskProjection,
  parseAssistantAgentTaskParentTerminal,
  parseAssistantAgentTaskProjection,
  summarizeAssistantRunAgentTask,
  upsertStep,
} from './agentTaskView.ts';

const payload = (stepId: string, order: number, facts: object = {}) => {
  const read = readAssistantRunAgentTaskPayload(agentFact(stepId, { order, ...facts }));
  assert.ok(read, stepId);
  return read;
};
const after = (...facts: ReturnType<typeof payload>[]): AssistantAgentTaskView =>
  facts.reduce<AssistantAgentTaskView>(
    (view, fact) => applyAssistantAgentTaskPayload(view, 'r', fact),
    emptyView('r', TASK),
  );
const started = payload('agent.task.started', 1, { planId: 'p', stepCount: 2, maxDurationSeconds: 60 });
const running = payload('agent.step.started', 2);
const done = payload('agent.step.completed', 3, { durationMs: 5 });

test('a task is folded from the facts of its run', () => {
  let seq = 0;
  const event = (stepId: string, order: number, facts: object = {}, more: object = {}) =>
    stepEvent(agentFact(stepId, { order, ...facts }), { seq: ++seq, ...more });
  const ended = (type: string, at: number, more: object = {}) =>
    stepEvent({ newerKey: 1, closure: { kind: 'partial' } }, { type, seq: at, newer: 1, ...more });
  const pause = event('agent.task.paused', 1);
  assert.equal(summarizeAssistantRunAgentTask('r', [pause, ended('run_failed', 40)]), null);

  const events = [
    pause,
    event('agent.step.completed', 4, { costMicroUsd: 7 }),
    event('agent.task.started', 2, { budget: { limitCredits: 9, spentCredits: 0 } }),
    event('agent.step.started', 4, { step: stepRef(2) }, { runId: 'another' }),
    event('agent.step.started', 3),
    event('agent.task.paused', 5),
    null,
  ];
  const view = summarizeAssistantRunAgentTask('r', events);
  assert.equal(view?.state, 'active');
  assert.equal(view.pause?.reason, 'inactive');
  assert.deepEqual(view.budget, { limitCredits: 9, spentCredits: 0 });
  assert.equal(view.stepCount, 1);
  assert.deepEqual(view.steps, [
    { ...stepRef(), lifecycle: 'succeeded', durationMs: null, costMicroUsd: 7, failureCode: null },
  ]);
  const ends = [ended('run_succeeded', 45), ended('run_failed', 40), ended('run_cancelled', 3, { runId: 'another' })];
  const over = summarizeAssistantRunAgentTask('r', [...events, ...ends]);
  assert.deepEqual([over?.state, over?.pause], ['failed', null]);
});

test('facts with one order follow each other as they came', () => {
  const at = (seq: number, stepId: string) => stepEvent(agentFact(stepId, { order: 1 }), { seq });
  const events = [at(3, 'agent.step.completed'), at(2, 'agent.step.started'), at(1, 'agent.task.started')];
  assert.equal(summarizeAssistantRunAgentTask('r', events)?.steps[0]?.lifecycle, 'succeeded');
});

test('a fact that comes again changes nothing', () => {
  const extended = payload('agent.task.budget_extended', 6);
  const view = after(started, running, done, payload('agent.task.budget_confirmation_required', 5), extended);
  assert.equal(view.state, 'active');
  const repeated = [started, running, done, payload('agent.task.budget_confirmation_required', 5), extended];
  for (const fact of repeated) assert.equal(applyAssistantAgentTaskPayload(view, 'r', fact), view, fact.stepId);
  const annotation = payload('agent.task.reflected', 9, { taskId: `agent_run_${'b'.repeat(32)}` });
  assert.equal(applyAssistantAgentTaskPayload(view, 'r', annotation), view, 'of another task');
  assert.notEqual(applyAssistantAgentTaskPayload(view, 'r', payload('agent.task.verification', 7)), view);
});

test('a task waits for what its user has to do', () => {
  const clarification = { question: 'Which?', questionDigest: 'a'.repeat(64), expectedAnswer: 'text', choices: [] };
  const asked = after(started, payload('agent.task.paused', 2, { reason: 'clarification_required', clarification }));
  assert.deepEqual(asked.pause, { reason: 'clarification_required', clarification, detail: null });
  assert.ok(agentTaskAwaitsAnswer(asked));
  const answered = applyAssistantAgentTaskPayload(asked, 'r', payload('agent.task.clarification_answered', 3));
  assert.ok(!agentTaskAwaitsAnswer(answered));

  const retrying = (more: object) => {
    const modelRetry = { retry: 1, maxRetries: 2, retryInMs: 10, cause: 'timeout', exhausted: false, ...more };
    return after(started, payload('agent.task.paused', 2, { reason: 'model_unreachable', modelRetry })).pause;
  };
  assert.equal(retrying({}), null, 'it tries again by itself');
  assert.equal(retrying({ retryInMs: null, exhausted: true })?.modelRetry?.exhausted, true);

  const confirmation = { toolCallId: `agent_tool_call_${'c'.repeat(32)}` };
  const stopped = after(started, running, payload('agent.step.failed', 3, { confirmation }));
  assert.deepEqual([stopped.state, stopped.steps[0]?.lifecycle], ['awaiting_confirmation', 'interrupted']);
  assert.equal(
    after(started, payload('agent.task.budget_confirmation_required', 2)).state,
    'awaiting_budget_confirmation',
  );
});

test('a finished task says how it ended, and never more than Core did', () => {
  const finished = (facts: object) => after(started, running, done, payload('agent.task.finished', 4, facts));
  assert.equal(finished({}).state, 'active');
  assert.equal(finished({ state: 'active' }).state, 'active');
  const failed = finished({
    state: 'failed',
    summary: 'Nearly',
    terminalCode: 'agent_task_verification_failed',
    verificationGaps: ['no tests'],
  });
  assert.ok(isAssistantAgentTaskTerminal(failed));
  assert.deepEqual(
    [failed.summary, failed.verification?.gaps, failed.nextActions],
    ['Nearly', ['no tests'], undefined],
  );
});

const entry = (attempt: number, more: Partial<AssistantAgentTaskStep> = {}): AssistantAgentTaskStep => ({
  ...stepRef(1, attempt),
  kind: 'execute',
  lifecycle: 'running',
  durationMs: null,
  costMicroUsd: null,
  failureCode: null,
  ...more,
});
const CONTINUED = { lifecycle: 'interrupted', failureCode: 'agent_task_step_continued' } as const;

test('a step stands once, with its latest attempt', () => {
  const steps = [entry(2)];
  assert.equal(upsertStep(steps, entry(1)), steps);
  assert.deepEqual(upsertStep(steps, entry(2, { durationMs: 3 })), [entry(2, { durationMs: 3 })]);
  assert.deepEqual(upsertStep([entry(1, CONTINUED)], entry(2)), [entry(2, { continuedStretch: 2 })]);
  assert.deepEqual(upsertStep([entry(1, CONTINUED)], entry(3)), [entry(3)]);
  assert.deepEqual(upsertStep([entry(1, { lifecycle: 'failed' })], entry(2)), [entry(2)]);
  const stretch = upsertStep([entry(2, { continuedStretch: 2 })], entry(2, { lifecycle: 'succeeded' }));
  assert.equal(stretch[0]?.continuedStretch, 2);
  const goesOn = after(
    started,
    payload('agent.step.failed', 2, { failureCode: CONTINUED.failureCode }),
    payload('agent.step.started', 3, { step: stepRef(1, 2) }),
  );
  assert.equal(goesOn.steps[0]?.continuedStretch, 2);
});

const time = '2026-01-01T00:00:00Z';
const projectedStep = (attempt: number, more: object = {}) => ({
  ...stepRef(1, attempt),
  lifecycle: 'succeeded',
  inputSummary: 'in',
  outputRefs: [],
  costMicroUsd: 1,
  usageKnown: true,
  failureCode: null,
  startedAt: time,
  completedAt: null,
  durationMs: 2,
  ...more,
});
const projection = (more: object = {}) => ({
  type: 'assistant_run.agent_task.v1',
  taskId: TASK,
  parentRunId: 'r',
  conversationId: 'c',
  projectId: 'p',
  state: 'active',
  planId: 'plan',
  policyVersion: 'v1',
  budget: { limitCredits: 9, spentCredits: 1 },
  remainingExtensionCredits: 5,
  usageUnknownAttempts: 0,
  deadlineAt: time,
  startedAt: time,
  pausedAt: null,
  terminalAt: null,
  terminalCode: null,
  continuesTaskId: null,
  continuable: true,
  steps: [projectedStep(1)],
  ...more,
});

test('Core’s own account of a task', () => {
  const view = parseAssistantAgentTaskProjection(projection());
  assert.equal(view?.source, 'projection');
  assert.deepEqual(view.steps, [entry(1, { lifecycle: 'succeeded', durationMs: 2, costMicroUsd: 1 })]);
  assert.ok(!('pause' in view));
  const same = [
    { ok: true, agentTask: projection() },
    projection({
      newer: 1,
      budget: { limitCredits: 9, spentCredits: 1, newer: 1 },
      steps: [projectedStep(1, { newer: 1 })],
      plan: 'none',
    }),
  ];
  for (const body of same) assert.deepEqual(parseAssistantAgentTaskProjection(body), view, JSON.stringify(body));
  const plan = { plannedSteps: 1, completedSteps: 0, remainingSteps: 1 };
  assert.deepEqual(parseAssistantAgentTaskProjection(projection({ plan: { ...plan, newer: 1 } }))?.plan, plan);
  const refused = [
    { ok: false, agentTask: projection() },
    projection({ steps: Array(513).fill(projectedStep(1)) }),
    projection({ steps: [projectedStep(1, { lifecycle: 'resting' })] }),
    projection({ state: 'resting' }),
    projection({ deadlineAt: null }),
  ];
  for (const body of refused) assert.equal(parseAssistantAgentTaskProjection(body), null, JSON.stringify(body));
});

test('the account joins what the facts told', () => {
  const project = (more: object = {}) => parseAssistantAgentTaskProjection(projection(more))!;
  const localizedDetail = { zh: '没有', en: 'Nothing' };
  const failed = payload('agent.step.failed', 3, { failureCode: 'none', localizedDetail });
  const current = after(started, running, failed, payload('agent.task.paused', 4), payload('preview.ready', 5));
  const other = project({ taskId: `agent_run_${'b'.repeat(32)}` });
  assert.equal(mergeAssistantAgentTaskProjection(current, other), other);
  assert.equal(mergeAssistantAgentTaskProjection(null, other), other);

  const failedStep = { lifecycle: 'failed', failureCode: 'none' };
  const merged = mergeAssistantAgentTaskProjection(current, project({ steps: [projectedStep(1, failedStep)] }));
  assert.deepEqual(merged.steps[0]?.failureDetail, localizedDetail);
  assert.deepEqual(
    [merged.source, merged.stepCount, merged.maxDurationSeconds, merged.lastOrder, merged.pause?.reason],
    ['merged', 2, 60, 5, 'inactive'],
  );
  assert.ok(merged.readyPreview);
  const differently = projectedStep(1, { ...failedStep, failureCode: 'other' });
  const over = mergeAssistantAgentTaskProjection(current, project({ state: 'failed', steps: [differently] }));
  assert.deepEqual([over.pause, over.steps[0]?.failureDetail], [null, undefined]);
});

test('the end of a run is read whatever a newer Core adds to it', () => {
  const reply = { messageId: 'm', length: 3, replyShape: 'text' };
  const event = stepEvent(
    { reply, closure: 7, delivery: { execution: 'completed' } },
    { type: 'run_timed_out', newer: 1 },
  );
  const delivery = { execution: 'completed', deliverables: [], verification: [], unresolved: [] };
  assert.deepEqual(parseAssistantAgentTaskParentTerminal(event), {
    runId: 'r',
    seq: 1,
    state: 'timed_out',
    reply,
    delivery,
  });
  assert.equal(parseAssistantAgentTaskParentTerminal({ ...event, seq: 0 }), null);
  assert.equal(parseAssistantAgentTaskParentTerminal({ ...event, type: 'run_created' }), null);
});

test('an answer to the question about the budget', () => {
  const answers = [
    [{ action: 'extend', credits: 1_000_000 }],
    [{ action: 'cancel' }],
    [
      { action: 'cancel', reason: ' too much ' },
      { action: 'cancel', reason: 'too much' },
    ],
  ];
  for (const [input, sent = input] of answers)
    assert.deepEqual(assistantAgentTaskBudgetRequest(input), sent, JSON.stringify(input));
  const refused = [
    ...[0, 1_000_001, 1.5, '5'].map(credits => ({ action: 'extend', credits })),
    { action: 'extend', credits: 1, reason: 'more' },
    { action: 'cancel', reason: '  ' },
    null,
  ];
  for (const input of refused) {
    assert.throws(
      () => assistantAgentTaskBudgetRequest(input),
      new TypeError('Agent task budget request is invalid.'),
      JSON.stringify(input),
    );
  }
});
