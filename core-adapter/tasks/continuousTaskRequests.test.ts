import assert from 'node:assert/strict';
import { test } from 'node:test';
import { continuousTaskPath } from './continuousTaskList.ts';
import { buildContinuousTaskControlRequest, buildContinuousTaskInterjectRequest } from './continuousTaskRequests.ts';

const met = { action: 'mark_manual_met', expectedRevision: 1, criterionKey: 'c1' };
const pause = { action: 'pause', expectedRevision: 3 };

for (const [name, input, built] of [
  ['a criterion is named by its mark', met, met],
  ['a mark without a criterion', { ...met, criterionKey: undefined }, null],
  ['a criterion with another action', { ...pause, criterionKey: 'c1' }, null],
  ['only known keys go', { ...pause, more: 1 }, pause],
  ['revisions begin at 1', { ...pause, expectedRevision: 0 }, null],
  ['a short key', { ...pause, idempotencyKey: 'k'.repeat(7) }, null],
  ['a long key', { ...pause, idempotencyKey: 'k'.repeat(129) }, null],
  ['an unknown action', { ...pause, action: 'Pause' }, null],
] as const) {
  test(name, () => assert.deepEqual(buildContinuousTaskControlRequest(input), built));
}

test('a task has its path, and an interjection its words', () => {
  const id = `ctask_${'a'.repeat(32)}`;
  assert.equal(continuousTaskPath(id, 'control'), `/api/chat/continuous-tasks/${id}/control`);
  assert.equal(continuousTaskPath(id.toUpperCase()), null);
  assert.equal(buildContinuousTaskInterjectRequest({ text: ' ', clientMessageId: 'm' }), null);
  assert.equal(buildContinuousTaskInterjectRequest({ text: 'Go on', clientMessageId: '' }), null);
});
