import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readLocalFact } from '../../run-stream/state/eventReaders.ts';
import { type CostFactsV1, costFactsIssue, readCostFactsV1 } from './costFacts.ts';
import {
  parseAssistantRunModelDelegationEvent,
  readAssistantRunModelCall,
  readAssistantRunModelDelegation,
  readAssistantRunTerminalCost,
} from './modelCallSteps.ts';
import { summarizeRunCostFacts } from './runCostFacts.ts';

const callId = (digit: string) => `model_call_${digit.repeat(32)}`;
const facts: CostFactsV1 = {
  v: 1,
  callId: callId('a'),
  accessPath: 'core_gateway',
  upstreamProvider: 'DeepSeek',
  upstreamSource: 'response',
  model: 'deepseek/deepseek-v4.1-flash',
  inputTokens: 100,
  cacheReadTokens: 60,
  cacheWriteTokens: 10,
  cacheWriteTtl: '5m',
  freshInputTokens: 30,
  outputTokens: 20,
  reasoningTokens: 20,
  reportedCostMicroUsd: null,
  priceVersion: '2026-07',
  completeness: 'complete',
  fieldsProvided: ['usage.cache_creation_tokens'],
};

test('cost facts read without what a newer Core adds, and need all that this version has', () => {
  assert.deepEqual(readCostFactsV1({ ...facts, note: 1 }), facts);
  assert.deepEqual(readCostFactsV1({ ...facts, reasoningTokens: null }), { ...facts, reasoningTokens: null });
  const { reasoningTokens: _, ...less } = facts;
  const names = Array.from({ length: 33 }, (_, at) => `cache_write_${at}`);
  for (const [name, value] of [
    ['a member left out', less],
    ['a field named twice', { ...facts, fieldsProvided: ['cache_write', 'cache_write'] }],
    ['too many fields', { ...facts, fieldsProvided: names }],
    ['half a token', { ...facts, inputTokens: 0.5 }],
  ] as const) {
    assert.equal(readCostFactsV1(value), null, name);
  }
  assert.ok(readCostFactsV1({ ...facts, fieldsProvided: names.slice(1) }));
});

test('cost facts that contradict themselves are none', () => {
  const none = { cacheWriteTokens: 0, cacheWriteTtl: null, freshInputTokens: 40 };
  const local: Partial<CostFactsV1> = {
    ...none,
    accessPath: 'runner_local',
    fieldsProvided: ['cache_write_by_spec'],
  };
  const cases: [Partial<CostFactsV1>, string | null][] = [
    [{ cacheReadTokens: 95, freshInputTokens: -5 }, 'cache_exceeds_input'],
    [{ freshInputTokens: null }, 'fresh_input_not_derived'],
    [{ upstreamProvider: null, upstreamSource: null }, 'completeness_not_derived'],
    [{ fieldsProvided: ['usage.input'] }, 'cache_write_unsourced'],
    [{ fieldsProvided: ['cache_write_by_spec'] }, 'by_spec_not_zero'],
    [{ ...none, cacheWriteTtl: '1h' }, 'ttl_without_write'],
    [{ upstreamSource: null }, 'upstream_source'],
    [{ reasoningTokens: 21 }, 'reasoning_exceeds_output'],
    [{ ...local, cacheReadTokens: 1, freshInputTokens: 99 }, 'local_cache'],
    [{ ...local, cacheReadTokens: 0, freshInputTokens: 100 }, null],
  ];
  for (const [changes, issue] of cases) {
    const changed = { ...facts, ...changes };
    assert.equal(costFactsIssue(changed), issue);
    assert.equal(readCostFactsV1(changed) === null, issue !== null);
  }
});

const payload = (id: string, call: object = {}) => ({
  stepId: 'model.call',
  status: 'completed',
  phase: 'chat_answer',
  call: { callId: id, inputTokens: 7, cachedInputTokens: 2, outputTokens: 3, ...call },
});
const event = (of: object) => ({
  eventId: 'e1',
  seq: 1,
  conversationId: 'c1',
  runId: 'r1',
  messageId: 'm1',
  type: 'run_progress_step',
  createdAt: '2026-07-01T00:00:00Z',
  payload: of,
});

test('the steps about models keep their facts when a field does not read', () => {
  const read = readAssistantRunModelCall({
    ...payload(callId('a'), { costFacts: { ...facts, v: 2 }, providerAttempts: 17, rateLimited: 'yes' }),
    toolRound: 65,
  });
  assert.deepEqual(
    [read?.taskId, read?.toolRound, read?.call.costFacts, read?.call.providerAttempts, read?.call.rateLimited],
    [null, null, null, null, false],
  );
  assert.equal(readAssistantRunModelCall({ ...payload(callId('a')), taskId: null }), null);
  assert.equal(readAssistantRunModelCall(payload('call_1')), null);

  const delegation = { routed: 'maker/one', delegate: 'maker/image' };
  const read2 = (stepId: string, more: object = {}) =>
    readAssistantRunModelDelegation({ stepId, ...delegation, ...more });
  assert.deepEqual(read2('run.image.delegated'), { kind: 'image', model: 'maker/image' });
  assert.deepEqual(read2('model.routed'), { kind: 'routed', model: 'maker/one' });
  assert.equal(read2('model.routed', { routed: 'm'.repeat(161) }), null);

  const cost = { stepId: 'billing.terminal_cost', phase: 'billing', spentMicroUsd: 0 };
  assert.equal(readAssistantRunTerminalCost(cost)?.spentMicroUsd, 0);
  assert.equal(readAssistantRunTerminalCost({ ...cost, spentMicroUsd: -1 }), null);
  assert.equal(readAssistantRunTerminalCost({ ...cost, phase: 'agent' }), null);

  const steps = [payload(callId('a'), { later: 1 }), cost, { stepId: 'model.routed', ...delegation }].map(event);
  for (const step of steps) assert.equal(readLocalFact(step), step, JSON.stringify(step));
  assert.equal(parseAssistantRunModelDelegationEvent({ ...steps[2], extra: 1 }), null);
});

test('a run’s cost is that of its calls, each counted once', () => {
  const first = event(payload(callId('a'), { costFacts: facts }));
  const plain = event(payload(callId('b')));
  assert.deepEqual(
    summarizeRunCostFacts([first, event(payload(callId('a'))), { ...first, type: 'run_created' }, null]),
    {
      calls: 1,
      source: 'cost_facts',
      inputTokens: 100,
      cacheReadTokens: 60,
      cacheWriteTokens: 10,
      outputTokens: 20,
      freshInputTokens: 30,
      upstreamProvider: 'DeepSeek',
      priceVersion: '2026-07',
      netSavings: { status: 'not_computable', missing: ['price'] },
    },
  );
  const { type, ...older } = plain;
  const mixed = summarizeRunCostFacts([first, { ...older, eventType: type }]);
  assert.deepEqual(
    [mixed?.source, mixed?.inputTokens, mixed?.cacheWriteTokens, mixed?.upstreamProvider, mixed?.priceVersion],
    ['mixed', 107, null, null, null],
  );
  assert.deepEqual(mixed?.netSavings.missing, ['cache_write', 'upstream_provider', 'price']);
  assert.equal(summarizeRunCostFacts([plain])?.source, 'model_call');
  assert.equal(summarizeRunCostFacts([event({ stepId: 'model.routed' })]), null);
});
