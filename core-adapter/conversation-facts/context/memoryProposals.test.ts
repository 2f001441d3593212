import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import {
  parseAssistantRunMemoryProposalEvent,
  readAssistantMemoryBatchDecision,
  readAssistantMemoryProvenance,
  readAssistantRunMemoryProposals,
} from './memoryProposals.ts';

const memoryId = '0a0a0a0a-0000-4000-8000-0a0a0a0a0a0a';
const proposal = {
  stepId: 'memory.proposal',
  phase: 'context',
  status: 'completed',
  publicTitle: 'Memory proposal',
  publicDetail: 'VeskBrell recorded a long-term memory proposal from this turn.',
  safeCode: 'memory_proposal',
  order: 0,
  eventSeq: 0,
  attemptGeneration: 1,
  outcome: 'saved',
  memoryId,
  memoryStatus: 'active',
  kind: 'fact',
  scope: 'user',
  source: 'user_stated',
  reason: null,
  directive: true,
  conversationId: 'c',
  messageId: 'm',
};
const rejected = { outcome: 'rejected', memoryId: null, memoryStatus: null, source: 'observed_content' };
const pending = { outcome: 'pending_confirmation', memoryStatus: 'pending_confirmation' };

test('a proposal says nothing that Core would not say', () => {
  const rows: [changes: object, reads: boolean][] = [
    [{}, true],
    [{ memoryStatus: 'pending_confirmation' }, false],
    [{ memoryId: null }, false],
    [{ memoryId: undefined }, false],
    [{ source: 'observed_content' }, false],
    [{ source: 'rumour' }, false],
    [pending, true],
    [{ ...pending, source: 'observed_content' }, true],
    [{ ...pending, memoryStatus: 'active' }, false],
    [rejected, true],
    [{ ...rejected, memoryId }, false],
    [{ ...rejected, source: 'user_stated' }, false],
    [{ publicTitle: 'Remember me' }, false],
    [{ attemptGeneration: 0 }, false],
  ];
  for (const [changes, reads] of rows) {
    const read = parseAssistantRunMemoryProposalEvent(stepEvent({ ...proposal, ...changes }));
    assert.equal(read !== null, reads, JSON.stringify(changes));
  }
  const sent = stepEvent({ ...proposal, kind: 'dream', directive: 1, newer: 1 }, { ninth: 1 });
  assert.deepEqual(parseAssistantRunMemoryProposalEvent(sent), stepEvent({ ...proposal, kind: null, directive: null }));
});

test('a run has one proposal for each memory, and one for all that was rejected', () => {
  const told = (seq: number, attemptGeneration: number, messageId: string, more: object = {}, runId = 'r') =>
    stepEvent({ ...proposal, attemptGeneration, messageId, ...more }, { seq, runId });
  const events = [
    told(5, 1, 'older attempt'),
    told(2, 1, 'first'),
    told(3, 2, 'kept'),
    told(4, 1, 'rejected later', rejected),
    told(1, 1, 'rejected', rejected),
    told(6, 1, 'elsewhere', {}, 'other'),
  ];
  const said = (runId: string | null) =>
    readAssistantRunMemoryProposals(runId, events).map(({ messageId }) => messageId);
  assert.deepEqual(said('r'), ['rejected later', 'kept']);
  assert.deepEqual(said('other'), ['elsewhere']);
  assert.deepEqual(said(null), said(''));
  assert.deepEqual(said(null), ['rejected later', 'kept']);
  assert.deepEqual(readAssistantRunMemoryProposals('r', undefined), []);
});

test('a decision on several memories is told for each', () => {
  const results = [
    { id: memoryId, ok: true, memory: { content: 'x' } },
    { id: memoryId, ok: true, memory: 'x' },
    { id: memoryId, ok: false },
    { id: memoryId, ok: false, error: { code: 'gone', message: 'Gone.' } },
    { id: memoryId, ok: 'yes' },
    { id: 'one', ok: true },
  ];
  assert.deepEqual(readAssistantMemoryBatchDecision({ decision: 'confirm', results }), {
    decision: 'confirm',
    results: [
      results[0],
      { id: memoryId, ok: true },
      { id: memoryId, ok: false, error: { code: 'memory_decision_failed', message: '' } },
      results[3],
    ],
  });
  assert.equal(readAssistantMemoryBatchDecision({ decision: 'forget', results }), null);
  assert.deepEqual(readAssistantMemoryProvenance({ trust: 'imported', runId: 7, messageId: 'm1' }), {
    trust: 'imported',
    conversationId: null,
    messageId: 'm1',
    runId: null,
  });
  assert.equal(readAssistantMemoryProvenance({ trust: 'blind' }), null);
});
