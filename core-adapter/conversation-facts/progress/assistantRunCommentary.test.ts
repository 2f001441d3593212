import assert from 'node:assert/strict';
import test from 'node:test';
import {
  ASSISTANT_RUN_COMMENTARY_LIMITS,
  applyAssistantRunCommentaryDelta,
  assistantRunCommentaryTextChars,
  committedSegmentId,
  parseAssistantRunCommentaryEvent,
  readAssistantRunCommentaryDeltaFrame,
  readCommentaryPayloadAsStored,
  readDraft,
  readEvidenceRefs,
} from './assistantRunCommentary.ts';

const payload = { segmentId: 'seg_1', purpose: 'mystery', text: 'Found it', afterSeq: 4, stepId: 'a b' };
const event = {
  eventId: 'e1',
  seq: 5,
  conversationId: 'c1',
  runId: 'r1',
  messageId: 'm1',
  type: 'assistant_commentary',
  createdAt: '2026-03-01T08:00:00Z',
  payload,
};

test('a committed commentary is rebuilt from what is known of it', () => {
  assert.deepEqual(parseAssistantRunCommentaryEvent({ ...event, extra: 1, payload: { ...payload, more: 1 } }), {
    ...event,
    payload: {
      segmentId: 'seg_1',
      purpose: 'finding',
      text: 'Found it',
      afterSeq: 4,
      evidenceRefs: [],
      committed: true,
    },
  });
  assert.equal(committedSegmentId(event), 'seg_1');
  assert.equal(committedSegmentId({ ...event, type: 'run_succeeded' }), null);
  for (const change of [{ committed: false }, { committed: null }, { text: ' padded' }, { segmentId: 'a b' }]) {
    assert.equal(readCommentaryPayloadAsStored({ ...payload, ...change }), null, JSON.stringify(change));
  }
  const longest = assistantRunCommentaryTextChars('finding');
  assert.ok(readCommentaryPayloadAsStored({ ...payload, text: 'x'.repeat(longest) }));
  assert.equal(readCommentaryPayloadAsStored({ ...payload, text: 'x'.repeat(longest + 1) }), null);
});

test('evidence that does not read takes no place', () => {
  const { evidenceRefs } = ASSISTANT_RUN_COMMENTARY_LIMITS;
  const good = Array.from({ length: evidenceRefs + 2 }, (_, at) => ({ kind: 'event', ref: `e${at}` }));
  const read = readEvidenceRefs([{ kind: 'event', ref: 'a\nb' }, { kind: 'rumour', ref: 'x' }, ...good]);
  assert.deepEqual(read, good.slice(0, evidenceRefs));
  assert.deepEqual(readEvidenceRefs('none'), []);
});

const frame = readAssistantRunCommentaryDeltaFrame({
  type: 'assistant_commentary_delta',
  runId: 'r1',
  segmentId: 'seg_1',
  textOffset: 0,
  text: 'abc',
  afterSeq: 4,
  purpose: 'mystery',
})!;

test('a draft grows with its pieces', () => {
  assert.ok(frame && !('purpose' in frame));
  const draft = applyAssistantRunCommentaryDelta(null, frame);
  assert.deepEqual(draft, { segmentId: 'seg_1', purpose: null, stepId: null, afterSeq: 4, text: 'abc' });
  for (const [textOffset, text, whole] of [
    [1, 'XY', 'aXY'],
    [10, 'd', 'abcd'],
    [0, 'z', 'z'],
  ] as const) {
    const next = applyAssistantRunCommentaryDelta(draft, { ...frame, textOffset, text, afterSeq: 9 });
    assert.deepEqual(next, { ...draft, text: whole });
  }
  assert.equal(applyAssistantRunCommentaryDelta(draft, { ...frame, afterSeq: 9 }), draft);
  const other = applyAssistantRunCommentaryDelta(draft, { ...frame, segmentId: 'seg_2', textOffset: 3, afterSeq: 9 });
  assert.deepEqual(other, { ...draft, segmentId: 'seg_2', afterSeq: 9 });
});

test('a piece may not be too long, and what is joined is cut', () => {
  const { textChars } = ASSISTANT_RUN_COMMENTARY_LIMITS;
  assert.equal(readAssistantRunCommentaryDeltaFrame({ ...frame, text: 'x'.repeat(textChars + 1) }), null);
  const longest = assistantRunCommentaryTextChars(null);
  const draft = applyAssistantRunCommentaryDelta(null, { ...frame, text: 'x'.repeat(longest) });
  const next = applyAssistantRunCommentaryDelta(draft, { ...frame, textOffset: longest, text: 'y' });
  assert.equal(next, draft);
  assert.deepEqual(readDraft({ ...draft, purpose: 'mystery', stepId: 7 }), draft);
  assert.equal(readDraft({ ...draft, text: `${draft.text}y` }), null);
});
