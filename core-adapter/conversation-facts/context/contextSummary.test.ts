import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { contextBudget, contextCompaction } from '../testing/contextBudget.ts';
import { looksLikeAssistantRunContextStep, summarizeAssistantRunContext } from './contextSummary.ts';

const common = {
  phase: 'context',
  status: 'completed',
  modelProfileId: 'general',
  provider: 'vesk_core',
  order: 0,
  eventSeq: 0,
};
const assembled = (seq: number, attemptGeneration: number, callPhase: string, runId = 'r') =>
  stepEvent(
    {
      stepId: 'context.assembled',
      ...common,
      publicTitle: 'Context assembled',
      attemptGeneration,
      publicDetail: 'VeskBrell assembled the model context within its budget.',
      safeCode: 'context_assembled',
      budget: { ...contextBudget(), callPhase, model: `call/${seq}` },
    },
    { seq, runId },
  );
const compacted = (seq: number, attemptGeneration: number) =>
  stepEvent(
    {
      stepId: 'context.compacted',
      ...common,
      publicTitle: 'Earlier messages compacted',
      attemptGeneration,
      publicDetail: 'VeskBrell summarized earlier conversation messages into a durable compaction fact.',
      safeCode: 'context_compacted',
      callPhase: 'workflow',
      compaction: { ...contextCompaction, compactionId: `compaction_${seq}` },
    },
    { seq },
  );

test('the contexts of a run are those of its newest attempt', () => {
  const events = [
    ...[assembled(7, 2, 'workflow'), assembled(5, 2, 'workflow'), assembled(4, 2, 'route_decide')],
    ...[compacted(6, 2), compacted(2, 1), assembled(3, 1, 'workflow'), assembled(9, 3, 'workflow', 'other'), null],
  ];
  const read = summarizeAssistantRunContext('r', events);
  assert.deepEqual(
    [read?.calls.map(({ model }) => model), read?.answer?.model, read?.route?.model, read?.budget.model],
    [['call/4', 'call/5', 'call/7'], 'call/7', 'call/4', 'call/7'],
  );
  assert.deepEqual(
    read?.compactionsCreated.map(({ compactionId }) => compactionId),
    ['compaction_2', 'compaction_6'],
  );

  const routed = summarizeAssistantRunContext('r', [assembled(1, 1, 'workflow'), assembled(2, 2, 'route_decide')]);
  assert.deepEqual([routed?.answer, routed?.budget.model], [null, 'call/2']);
  assert.equal(summarizeAssistantRunContext('r', [assembled(1, 1, 'workflow'), compacted(2, 2)]), null);
  assert.equal(summarizeAssistantRunContext('r', []), null);
});

test('a broken step about the context still looks like one', () => {
  assert.equal(looksLikeAssistantRunContextStep(stepEvent({ stepId: 'context.compacted' })), true);
  assert.equal(looksLikeAssistantRunContextStep(stepEvent({ stepId: 'context.skills' })), false);
  assert.equal(looksLikeAssistantRunContextStep({ payload: { stepId: 'context.compacted' } }), false);
});
