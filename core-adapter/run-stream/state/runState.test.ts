import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GrowingList } from '../../../shared/growingList.ts';
import type { AssistantRunRecord } from './runState.ts';
import { createAssistantRunState, emptyRun, readAssistantConversationContextFold, runEnded } from './runState.ts';

test('a run has ended by its state, its status, its terminal fact, or when nobody knows it', () => {
  const ended = (change: Partial<AssistantRunRecord>) => {
    const run = { ...emptyRun('r', 'c'), ...change };
    return runEnded({ ...createAssistantRunState('c'), runs: new Map([['r', run]]) }, 'r');
  };
  const event = { eventId: 'e', seq: 1, conversationId: 'c', runId: 'r', messageId: 'm', createdAt: '', payload: {} };
  assert.equal(runEnded(createAssistantRunState('c'), 'r'), true);
  assert.equal(ended({}), false);
  assert.equal(
    ended({ status: 'executing', events: new GrowingList([{ ...event, type: 'assistant_content_done' }]) }),
    false,
  );
  assert.equal(ended({ pending: false }), true);
  assert.equal(ended({ status: 'timed_out' }), true);
  assert.equal(ended({ terminalEventType: 'run_failed' }), true);
  assert.equal(ended({ events: new GrowingList([{ ...event, type: 'run_cancelled' }]) }), true);
});

test('the context fold is read with its four keys only', () => {
  const fold = { foldedTurns: 1, throughConversationSeq: null, foldedAt: '2026-01-01', deterministic: false };
  assert.deepEqual(readAssistantConversationContextFold(fold), fold);
  const { deterministic: _, ...short } = fold;
  for (const bad of [
    { ...fold, more: 1 },
    { ...fold, foldedTurns: 0 },
    { ...fold, throughConversationSeq: 0 },
    { ...fold, foldedAt: 'soon' },
    short,
    null,
  ]) {
    assert.equal(readAssistantConversationContextFold(bad), null, JSON.stringify(bad));
  }
});
