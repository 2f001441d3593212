import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readLocalFact } from '../../run-stream/state/eventReaders.ts';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { assistantRunFullDuplexTimelineOrder, parseAssistantUserInterjectionEvent } from './assistantRunFullDuplex.ts';
import { readAssistantSubtaskDetail, readAssistantSubtaskScopeRows } from './assistantRunFullDuplexExtras.ts';

const type = 'assistant_user_interjection';
const at = '2026-01-01T00:00:00Z';
const taskId = `stask_${'0a'.repeat(16)}`;
const said = {
  interjectionId: 'i1',
  clientMessageId: 'u2',
  state: 'consumed',
  afterSeq: 0,
  at,
  placement: 'core',
  textChars: 16_000,
  attachmentCount: 0,
};

test('an interjection is rebuilt from the keys that are known', () => {
  const backwards = Object.fromEntries(Object.entries({ ...said, taskId, text: 'secret' }).reverse());
  const read = parseAssistantUserInterjectionEvent(stepEvent(backwards, { type, ninth: 1 }));
  assert.deepEqual(read, stepEvent({ ...said, taskId }, { type }));
  assert.deepEqual(Object.keys(read.payload).slice(0, 3), ['interjectionId', 'clientMessageId', 'state']);
  assert.deepEqual(readLocalFact(stepEvent(said, { type })), stepEvent(said, { type }));
  const refused: object[] = [
    { placementApprox: false },
    { taskId: 'task' },
    { afterSeq: -1 },
    { textChars: 16_001 },
    { at: 'now' },
    { clientMessageId: 'u 2' },
  ];
  for (const more of refused) {
    assert.equal(
      parseAssistantUserInterjectionEvent(stepEvent({ ...said, ...more }, { type })),
      null,
      JSON.stringify(more),
    );
  }
});

test('an answer follows the last of the interjections that it answers', () => {
  const event = (seq: number, ofType: string, payload: Record<string, unknown> = {}) => ({
    ...stepEvent(payload),
    payload,
    type: ofType,
    seq,
    eventId: `e${seq}`,
  });
  const answer = (seq: number, ...refs: string[]) =>
    event(seq, 'assistant_commentary', {
      purpose: 'reply_to_interject',
      evidenceRefs: [null, { kind: 'file', ref: 'e5' }, ...refs.map(ref => ({ kind: 'event', ref }))],
    });
  const finding = { purpose: 'finding', evidenceRefs: [{ kind: 'event', ref: 'e5' }] };
  const events = [
    ...[answer(12, 'e5'), answer(11, 'e9', 'e5'), answer(13, 'e5'), answer(14, 'e6'), answer(15)],
    ...[event(5, type), event(9, type), event(6, 'run_progress_step'), event(10, 'assistant_commentary', finding)],
  ];
  assert.deepEqual(
    assistantRunFullDuplexTimelineOrder(events).map(({ seq }) => seq),
    [5, 12, 13, 6, 9, 11, 10, 14, 15],
  );
  assert.deepEqual(assistantRunFullDuplexTimelineOrder(null as never), []);
});

test('a subtask says what became of each change', () => {
  const event = (kind: string, minute: number, payload: object) => ({
    kind,
    createdAt: `2026-01-01T00:0${minute}:00Z`,
    payload,
  });
  const ids = Array.from({ length: 20 }, (_, index) => `i${index}`);
  const events = [
    event('scope_change', 3, { changeId: 'b', interjectionIds: 'none' }),
    event('scope_ack', 1, { changeId: 'a', outcome: 'cannot' }),
    event('scope_change', 2, { changeId: 'a', interjectionIds: [null, 'i 0', ...ids] }),
    event('scope_change', 4, { changeId: 'a', interjectionIds: [] }),
    event('scope_ack', 5, { changeId: 'a', outcome: 'applied' }),
    event('scope_ack', 5, { changeId: 'c', outcome: 'applied' }),
    event('scope_ack', 4, { changeId: 'b', outcome: 'maybe' }),
    event('scope_ack', 6, { changeId: 'b', outcome: 'applied' }),
    event('started', 0, { changeId: 'd' }),
    { ...event('scope_change', 1, { changeId: 'e' }), createdAt: 'today' },
    null,
  ];
  const rows = [
    { changeId: 'a', at: '2026-01-01T00:02:00Z', state: 'cannot', interjectionIds: ids.slice(0, 16) },
    { changeId: 'b', at: '2026-01-01T00:03:00Z', state: 'adjusted', interjectionIds: [] },
  ];
  assert.deepEqual(readAssistantSubtaskScopeRows(events), rows);
  const answer = { ok: true, subtask: { taskId, revision: 2, more: 1 }, events };
  assert.deepEqual(readAssistantSubtaskDetail(answer), { taskId, revision: 2, scopeRows: rows });
  assert.deepEqual(readAssistantSubtaskDetail({ ...answer, events: undefined })?.scopeRows, []);
  for (const revision of [0, 1.5])
    assert.equal(
      readAssistantSubtaskDetail({ ...answer, subtask: { taskId, revision } }),
      null,
      JSON.stringify(revision),
    );
  assert.equal(readAssistantSubtaskDetail({ ...answer, ok: 1 }), null);
});
