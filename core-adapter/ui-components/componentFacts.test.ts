import assert from 'node:assert/strict';
import test from 'node:test';
import {
  committedUiComponentId,
  parseAssistantRunUiComponentEvent,
  readUiComponentFactPayload,
  readUiComponentRejectedPayload,
  readUiComponentSnapshotList,
  uiComponentEventKind,
} from './componentFacts.ts';

const component = { version: 1, tier: 'spec', component: 'chart', componentId: 'c1', fallbackText: 'A chart' };
const shown = { stepId: 'turn.ui_component', componentId: 'c1', ordinal: 0, source: 'elsewhere', component };
const refused = {
  stepId: 'ui_component.rejected',
  componentId: 'c1',
  ordinal: 63,
  source: 'chat_answer',
  reasonCode: 'schema_invalid',
  fallbackText: 'No chart',
};
const eventOf = (payload: unknown, more = {}) => ({
  eventId: 'e1',
  seq: 4,
  conversationId: 'c',
  runId: 'r',
  messageId: 'm',
  type: 'run_progress_step',
  createdAt: '2026-03-01T08:00:00+08:00',
  payload,
  ...more,
});

test('a readable fact comes back as Core sent it', () => {
  for (const payload of [shown, refused]) {
    const event = eventOf(payload, { newer: true });
    assert.equal(parseAssistantRunUiComponentEvent(event), event);
    assert.equal(committedUiComponentId(event), 'c1');
  }
  assert.equal(uiComponentEventKind(eventOf(refused)), 'rejected');
  assert.equal(committedUiComponentId(eventOf({ stepId: 'route.started', componentId: 'c1' })), null);
  for (const event of [
    eventOf({ ...shown, component: { ...component, componentId: 'c2' } }),
    eventOf({ ...shown, ordinal: 64 }),
    eventOf(shown, { createdAt: '2026-03-01T08:00:00' }),
    eventOf(shown, { type: 'run_succeeded' }),
    eventOf({ ...refused, reasonCode: 'Schema' }),
    eventOf({ ...refused, reasonCode: 'x'.repeat(65) }),
  ]) {
    assert.equal(parseAssistantRunUiComponentEvent(event), null, JSON.stringify(event));
  }
});

test('what only the developer sees never decides', () => {
  const from = { reasonCode: 'too_large', schemaIssues: Array.from({ length: 20 }), tier: 'x' };
  const read = readUiComponentFactPayload({ ...shown, downgradedFrom: from, stepKey: 'a b' });
  assert.deepEqual(read?.downgradedFrom, { tier: null, component: null, reasonCode: 'too_large', issues: 8 });
  assert.deepEqual([read.source, read.stepKey], ['chat_answer', null]);
  assert.equal(readUiComponentFactPayload({ ...shown, downgradedFrom: { reasonCode: 'mood' } })?.downgradedFrom, null);
  const failed = { attempted: true, outcome: 'failed', replacementReasonCode: 'No' };
  assert.deepEqual(readUiComponentRejectedPayload({ ...refused, downgrade: failed })?.downgrade, {
    outcome: 'failed',
    replacementReasonCode: null,
  });
});

test('a snapshot gives its components in the shape of their events', () => {
  const { stepId: _, ...entry } = { ...shown, eventId: 'e1', seq: 0, status: 'rendered', taskId: null, extra: 1 };
  const { stepId: _id, ...other } = { ...refused, eventId: 'e2', seq: 3, status: 'rejected' };
  const { stepId, componentId, ordinal, source } = shown;
  const read = readUiComponentSnapshotList([
    entry,
    { ...entry, status: 'drawn' },
    { ...entry, ordinal: 64 },
    'x',
    other,
  ]);
  assert.deepEqual(read, [
    {
      eventId: 'e1',
      seq: 0,
      payload: { stepId, status: 'completed', componentId, ordinal, source, taskId: null, component },
      type: 'run_progress_step',
    },
    { eventId: 'e2', seq: 3, payload: { ...refused, status: 'completed' }, type: 'run_progress_step' },
  ]);
  assert.equal(readUiComponentSnapshotList(Array.from({ length: 70 }, () => entry))?.length, 64);
  assert.equal(readUiComponentSnapshotList({}), null);
});
