import assert from 'node:assert/strict';
import test from 'node:test';
import {
  ASSISTANT_RUN_DELIVERY_LIMITS,
  readAssistantRunActivityClocks,
  readAssistantRunActivityFrame,
  readAssistantRunDeliveryFacts,
} from './assistantRunDelivery.ts';
import { readAssistantRunTurnLiveUpdate } from './assistantRunTurnLive.ts';

const at = '2026-03-01T08:00:00.000Z';

test('delivery facts lose what does not read and keep the rest', () => {
  const { checks } = ASSISTANT_RUN_DELIVERY_LIMITS;
  const check = { check: 'Tests pass', state: 'passed', scope: 7 };
  const facts = readAssistantRunDeliveryFacts({
    execution: 'completed',
    deliverables: [{ kind: 'file', ref: 'src/a b.ts', label: '' }, { kind: 'file', ref: ' x' }, 5],
    verification: [{ ...check, state: 'maybe' }, ...Array.from({ length: checks + 3 }, () => check)],
    unresolved: [
      { code: 'open', text: { zh: '未决' } },
      { code: 'open', text: { zh: '未决', en: 'Open' } },
    ],
  });
  assert.deepEqual(facts?.deliverables, [{ kind: 'file', ref: 'src/a b.ts', label: null }]);
  assert.equal(facts.verification.length, checks);
  assert.deepEqual(facts.verification[0], { check: 'Tests pass', scope: null, state: 'passed', receiptRef: null });
  assert.deepEqual(facts.unresolved, [{ code: 'open', text: { zh: '未决', en: 'Open' } }]);
  assert.deepEqual(readAssistantRunDeliveryFacts({ execution: 'completed', verification: {} })?.verification, []);
  assert.equal(readAssistantRunDeliveryFacts({ execution: 'done?' }), null);
});

test('clocks are told from a record without any', () => {
  const none = { lastContactAt: null, lastModelOutputAt: null, lastMeaningfulProgressAt: null };
  assert.equal(readAssistantRunActivityClocks({}), null);
  assert.deepEqual(readAssistantRunActivityClocks({ lastContactAt: null }), none);
  const frame = { type: 'run_activity', runId: 'r1', activity: { lastContactAt: at }, afterSeq: 0 };
  assert.deepEqual(readAssistantRunActivityFrame(frame), { ...frame, activity: { ...none, lastContactAt: at } });
  assert.equal(readAssistantRunActivityFrame({ ...frame, activity: {} }), null);
  assert.equal(readAssistantRunActivityFrame({ ...frame, afterSeq: -1 }), null);
});

test('a live update carries only the keys that say something', () => {
  const draft = { segmentId: 's1', purpose: null, stepId: null, afterSeq: 1, text: 'So far' };
  const policy = { source: 'core_auto', modelId: null, mode: 'fixed', newer: true };
  const read = { sessionId: null, runId: 'r1', drafts: [draft], activity: null };
  const wait = { reason: 'browser_takeover', since: at };
  for (const [sent, more] of [
    [{ waitingUser: null }, { waitingUser: null }],
    [{ waitingUser: { reason: 'bored' } }, {}],
    [{ waitingUser: 5, documentCoverage: {}, modelPolicy: { source: 'core_auto' } }, {}],
    [
      { documentCoverage: [], modelPolicy: policy },
      { documentCoverage: [], modelPolicy: policy },
    ],
  ]) {
    const update = readAssistantRunTurnLiveUpdate({ runId: 'r1', sessionId: 4, drafts: [draft, 'x'], ...sent });
    assert.deepEqual(update, { ...read, ...more });
  }
  assert.equal(readAssistantRunTurnLiveUpdate({ runId: 'r1', waitingUser: wait })?.waitingUser?.reason, wait.reason);
  assert.equal(readAssistantRunTurnLiveUpdate({ runId: '' }), null);
});
