import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  hasBillingSummaryEffort,
  latestAssistantBillingEffort,
  parseAssistantRunBillingCommittedEvent,
  restoreBillingSummaryEffort,
  withholdBillingSummaryEffort,
} from './billingEffort.ts';

const event = (billingSummary: object, more: object = {}) => ({
  eventId: 'e',
  seq: 7,
  conversationId: 'c',
  runId: 'r',
  messageId: 'm',
  type: 'billing_usage_committed',
  createdAt: '2026-01-01T00:00:00Z',
  payload: { billingSummary },
  ...more,
});

test('the effort facts leave the summary, and those that read come back', () => {
  const bad = event({ cost: 1, reasoningTokens: -1, effortTier: 'deep' });
  const { event: pinned, effort } = withholdBillingSummaryEffort(bad);
  assert.deepEqual(pinned, event({ cost: 1 }));
  assert.deepEqual(restoreBillingSummaryEffort(pinned, effort), event({ cost: 1, effortTier: 'deep' }));

  assert.deepEqual(withholdBillingSummaryEffort(event({ effortTier: 'max' })), { event: event({}) });
  for (const other of [event({ cost: 1 }), event({ effortTier: 'deep' }, { type: 'run_succeeded' }), null]) {
    assert.equal(withholdBillingSummaryEffort(other).event, other, JSON.stringify(other));
    assert.equal(hasBillingSummaryEffort(other), false, JSON.stringify(other));
  }
});

test('the newest charge of the run counts', () => {
  const events = [
    event({ effortTier: 'deep' }, { seq: 9 }),
    event({ effortTier: 'standard' }, { seq: 9 }),
    event({ reasoningTokens: 3 }),
    event({ reasoningTokens: 4 }, { seq: 12, runId: 'other' }),
    event({ reasoningTokens: 5 }, { seq: 13, messageId: null }),
  ];
  assert.deepEqual(latestAssistantBillingEffort('r', events), { effortTier: 'deep' });
  assert.equal(latestAssistantBillingEffort('r', [event({}, { type: 'run_created' })]), null);
  assert.deepEqual(latestAssistantBillingEffort('r', [event({})]), {});
  assert.equal(parseAssistantRunBillingCommittedEvent(event({}, { seq: 0 })), null);
});
