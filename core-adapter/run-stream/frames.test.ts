import assert from 'node:assert/strict';
import test from 'node:test';
import {
  clearTimelineDiagnostics,
  listTimelineDiagnostics,
  setTimelineDiagnosticsEnabled,
} from '../fact-forms/timelineDiagnostics.ts';
import { applyAssistantRunDraftDeltaFrame, readAssistantRunDraftDeltaFrame } from './frames/assistantRunDraftDelta.ts';
import {
  type AssistantRunReplySegment,
  applyAssistantRunReplySegmentFrame,
  readAssistantRunReplySegmentFrame,
} from './frames/assistantRunReplySegments.ts';
import { applyAssistantRunDeltaAfterSegments } from './frames/assistantRunTextDelta.ts';
import {
  countSkippedStreamFrames,
  hasDurableFrameIdentity,
  skipAssistantRunStreamFrame,
  streamFrameIssueCount,
} from './frames/frameSkip.ts';
import { readAssistantRunToolOutputFrame } from './frames/toolOutput.ts';

test('output of a command reads whole or not at all', () => {
  const frame = {
    type: 'run_tool_output',
    runId: 'r1',
    toolCallId: 'call:1',
    chunks: [{ seq: 0, text: 'x'.repeat(5_000) }],
    nextSeq: 1,
    done: 'true',
    afterSeq: 3,
  };
  const read = { ...frame, tool: null, done: false, chunks: [{ seq: 0, text: 'x'.repeat(2_000) }] };
  assert.deepEqual(readAssistantRunToolOutputFrame(frame), read);
  for (const change of [
    { chunks: Array.from({ length: 201 }, () => frame.chunks[0]) },
    { chunks: [...frame.chunks, { text: 'no number' }] },
    { toolCallId: 'a b' },
    { tool: 5 },
  ]) {
    assert.equal(readAssistantRunToolOutputFrame({ ...frame, ...change }), null, JSON.stringify(change));
  }
});

test('a frame that is passed over is told by name and numbers', () => {
  assert.equal(hasDurableFrameIdentity({ type: 'x', seq: 5 }), false);
  assert.equal(hasDurableFrameIdentity({ payload: null }), true);
  assert.equal(hasDurableFrameIdentity(null), false);
  assert.equal(streamFrameIssueCount({ issues: [1, 2] }), 2);
  assert.equal(streamFrameIssueCount(new Error('no list')), 0);

  setTimelineDiagnosticsEnabled(true);
  try {
    clearTimelineDiagnostics();
    const ignored = skipAssistantRunStreamFrame({ type: 'browser.cursor', runId: 'r1', seq: 'x', afterSeq: 4 }, 2);
    assert.deepEqual(ignored, { kind: 'ignored' });
    skipAssistantRunStreamFrame({ type: 'my secret', runId: 'my run' }, 0);
    skipAssistantRunStreamFrame(null, 0);
    const reason = 'stream.frame_skipped';
    const unnamed = { event: 'invalid', reason, issueCount: 0 };
    assert.deepEqual(listTimelineDiagnostics(), [
      { event: 'browser.cursor', reason, runId: 'r1', seq: 4, issueCount: 2 },
      unnamed,
      unnamed,
    ]);
    assert.equal(countSkippedStreamFrames([...listTimelineDiagnostics(), { reason: 'other' }]), 3);
  } finally {
    setTimelineDiagnosticsEnabled(false);
  }
});

test('marks of a reply belong to its newest attempt, and an ended call stays ended', () => {
  const open = readAssistantRunReplySegmentFrame({
    type: 'assistant_reply_segment',
    runId: 'r1',
    messageId: 'm1',
    attemptGeneration: 1,
    callIndex: 1,
    state: 'open',
    purpose: 'final',
    textStart: 5,
  })!;
  const { type: _, runId: _run, messageId: _message, ...segment } = open;
  assert.deepEqual([segment.purpose, segment.textLength, segment.toolCalls], [null, 0, null]);

  const one = applyAssistantRunReplySegmentFrame([], open);
  assert.deepEqual(one, [segment]);
  assert.equal(applyAssistantRunReplySegmentFrame(one, open), one);
  const closed = applyAssistantRunReplySegmentFrame(one, { ...open, state: 'closed', purpose: 'final', textLength: 9 });
  assert.equal(applyAssistantRunReplySegmentFrame(closed, open), closed);
  const states = (segments: readonly AssistantRunReplySegment[]) =>
    segments.map(({ attemptGeneration, callIndex, state }) => `${attemptGeneration}/${callIndex} ${state}`);
  assert.deepEqual(states(applyAssistantRunReplySegmentFrame(closed, { ...open, state: 'failed' })), ['1/1 failed']);
  assert.deepEqual(states(applyAssistantRunReplySegmentFrame(closed, { ...open, callIndex: 0 })), [
    '1/0 open',
    '1/1 closed',
  ]);
  const second = applyAssistantRunReplySegmentFrame(closed, { ...open, attemptGeneration: 2 });
  assert.deepEqual(states(second), ['2/1 open']);
  assert.equal(applyAssistantRunReplySegmentFrame(second, { ...open, callIndex: 7 }), second);
});

test('a page in the making is known by its newest frame', () => {
  const live = {
    runId: 'r1',
    draftId: 'd1',
    attemptGeneration: 2,
    seq: 5,
    byteLength: 512_000,
    updatedAt: '2026-03-01T08:00:00Z',
  };
  const frame = readAssistantRunDraftDeltaFrame({ type: 'artifact_draft_delta', html: '<b>', ...live })!;
  assert.equal(readAssistantRunDraftDeltaFrame({ ...frame, byteLength: 512_001 }), null);
  const held = applyAssistantRunDraftDeltaFrame(undefined, frame);
  assert.deepEqual(held, live);
  for (const [change, isNewer] of [
    [{ seq: 5 }, false],
    [{ seq: 6 }, true],
    [{ attemptGeneration: 1, seq: 9 }, false],
    [{ attemptGeneration: 3, seq: 1 }, true],
    [{ draftId: 'd2', attemptGeneration: 1, seq: 1 }, true],
  ] as const) {
    const next = applyAssistantRunDraftDeltaFrame(held, { ...frame, ...change });
    assert.deepEqual(next, isNewer ? { ...live, ...change } : live);
    assert.equal(next === held, !isNewer);
  }
});

test('plain text that a new connection repeats is not written twice', () => {
  for (const [held, deltas, whole] of [
    ['Hello world', ['Hello', ' world!'], 'Hello world!'],
    ['abc', ['xyz', '!'], 'abcxyz!'],
    ['abc', ['', 'abc'], 'abcabc'],
    ['', ['a', 'b'], 'ab'],
  ] as const) {
    let text: string = held;
    let stream = { mode: 'text-v1', deltaBase: null as number | null, deltaChars: 0 };
    for (const delta of deltas) ({ text, stream } = applyAssistantRunDeltaAfterSegments(text, delta, stream));
    assert.equal(text, whole);
    assert.equal(stream.deltaChars, deltas.join('').length);
  }
});
