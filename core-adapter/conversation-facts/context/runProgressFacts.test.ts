import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { contextBudget, contextCompaction } from '../testing/contextBudget.ts';
import {
  assistantResearchPublicUrl,
  costFactsCompleteness,
  parseAssistantRunContextStepEvent,
  parseAssistantRunProviderHeartbeatEvent,
} from './runProgressFacts.ts';

/** Which changes a step bears, and which cost it whole. */
function check(read: (event: unknown) => unknown, payload: object, readable: object[], refused: object[]) {
  for (const more of [{}, ...readable]) {
    const event = stepEvent({ ...payload, ...more });
    assert.equal(read(event), event, JSON.stringify(more));
  }
  for (const more of [...refused, { more: 1 }]) {
    assert.equal(read(stepEvent({ ...payload, ...more })), null, JSON.stringify(more));
  }
  assert.equal(read({ ...stepEvent(payload), ninth: 1 }), null);
}

const model = { modelProfileId: 'p', provider: 'v', eventSeq: 0, attemptGeneration: 1 };

test('a heartbeat of the model reads whole, in old and new words', () => {
  const stream = { phase: 'reasoning', bytesSinceLastFrame: 0, sinceMs: 86_400_000 };
  check(
    parseAssistantRunProviderHeartbeatEvent,
    {
      stepId: 'provider.generation.heartbeat',
      phase: 'provider',
      status: 'in_progress',
      publicTitle: 'Model still working',
      publicDetail: 'VeskBrell is still receiving the selected model response.',
      safeCode: 'provider_reasoning',
      ...model,
      order: 1,
      elapsedMs: 0,
      receivedBytes: 0,
      contentBytes: 0,
      reasoningBytes: null,
      idleMs: 0,
    },
    [{ stream }, { publicDetail: 'Vesk Core is still receiving the selected model response.' }],
    [
      { stream: null },
      { stream: { ...stream, more: 1 } },
      { order: 0 },
      { idleMs: 86_400_001 },
      { reasoningBytes: undefined },
      { publicDetail: 'Still working.' },
    ],
  );
});

test('a context step holds what its own texts say', () => {
  const common = { phase: 'context', status: 'completed', ...model, order: 0 };
  check(
    parseAssistantRunContextStepEvent,
    {
      stepId: 'context.assembled',
      ...common,
      publicTitle: 'Context assembled',
      publicDetail: 'VeskBrell assembled the model context within its budget.',
      safeCode: 'context_assembled',
      budget: contextBudget(),
    },
    [{ publicDetail: 'Vesk Core assembled the model context within its budget.' }],
    [{ budget: { ...contextBudget(), usedInputTokens: 1 } }, { order: 1 }, { safeCode: 'context_compacted' }],
  );
  check(
    parseAssistantRunContextStepEvent,
    {
      stepId: 'context.compacted',
      ...common,
      publicTitle: 'Earlier messages compacted',
      publicDetail: 'VeskBrell summarized earlier conversation messages into a durable compaction fact.',
      safeCode: 'context_compacted',
      callPhase: 'workflow',
      compaction: contextCompaction,
    },
    [{ callPhase: 'route_decide' }],
    [{ callPhase: 'answer' }, { compaction: { ...contextCompaction, created: false } }],
  );
});

test('a public address is given back as it came', () => {
  for (const url of ['http://a', 'https://Example.com/a b?q=ü#x', 'https://example.com/@user']) {
    assert.equal(assistantResearchPublicUrl(url), url, JSON.stringify(url));
  }
  const refused = [
    'http://',
    'HTTPS://example.com',
    'ftp://example.com',
    'https://user@example.com',
    'https://:secret@example.com',
    'https://[bad',
    ` https://example.com`,
    `https://example.com/${'x'.repeat(4_096)}`,
    7,
  ];
  for (const url of refused) assert.equal(assistantResearchPublicUrl(url), null, String(url));
});

test('cost facts are complete with all four counts and the name of the provider', () => {
  const none = { inputTokens: null, outputTokens: null, cacheReadTokens: null, cacheWriteTokens: null };
  const all = { inputTokens: 1, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };
  assert.equal(costFactsCompleteness({ ...none, upstreamProvider: 'v' }), 'unknown');
  assert.equal(costFactsCompleteness({ ...none, cacheWriteTokens: 0, upstreamProvider: 'v' }), 'partial');
  assert.equal(costFactsCompleteness({ ...all, upstreamProvider: null }), 'partial');
  assert.equal(costFactsCompleteness({ ...all, upstreamProvider: 'v' }), 'complete');
});
