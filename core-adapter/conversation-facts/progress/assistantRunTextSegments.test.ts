import assert from 'node:assert/strict';
import test from 'node:test';
import {
  ASSISTANT_RUN_TEXT_SEGMENT_LIMITS,
  type AssistantRunTextSegment,
  applyAssistantRunTextSegmentFrame,
  applyAssistantRunTextSegmentsUpdate,
  assistantRunAnswerText,
  assistantRunTextSegmentsPagePath,
  mergeAssistantRunTextSegments,
  readAssistantRunTextSegmentFrame,
  readAssistantRunTextSegmentsPage,
  readAssistantRunTextSegmentsResponse,
  readAssistantRunTextSegmentsUpdate,
  readAssistantRunThinkingSummary,
} from './assistantRunTextSegments.ts';

const startedAt = '2026-03-01T08:00:00.000Z';
const later = '2026-03-01T08:00:05+08:00';
const frame = {
  type: 'assistant_text_segment',
  runId: 'run:1',
  messageId: 'm1',
  segmentSeq: 1,
  kind: 'answer',
  afterSeq: 3,
  offset: 0,
  delta: 'Hello ',
  startedAt,
  endedAt: null,
} as const;
const held = (text: string | null, more: Partial<AssistantRunTextSegment> = {}): AssistantRunTextSegment => ({
  segmentSeq: 1,
  kind: 'answer',
  afterSeq: 3,
  startedAt,
  endedAt: null,
  text,
  contentBytes: null,
  ...more,
});
const { deltaChars } = ASSISTANT_RUN_TEXT_SEGMENT_LIMITS;

test('a piece of text reads by its bounds', () => {
  assert.deepEqual(readAssistantRunTextSegmentFrame({ ...frame, more: 1, endedAt: 'soon' }), frame);
  for (const [change, reads] of [
    [{ segmentSeq: 512 }, true],
    [{ segmentSeq: 513 }, false],
    [{ segmentSeq: 0 }, false],
    [{ delta: '' }, false],
    [{ delta: 'x'.repeat(deltaChars) }, true],
    [{ delta: 'x'.repeat(deltaChars + 1) }, false],
    [{ kind: 'aside' }, false],
    [{ runId: ' run' }, false],
    [{ startedAt: '2026-03-01' }, false],
    [{ offset: -1 }, false],
  ] as const) {
    const read = readAssistantRunTextSegmentFrame({ ...frame, ...change });
    assert.equal(read !== null, reads, JSON.stringify(change).slice(0, 80));
  }
});

test('a piece is put where it belongs, and one that changes nothing gives the same list', () => {
  const first = applyAssistantRunTextSegmentFrame([], frame);
  assert.deepEqual(first, [held('Hello ')]);
  assert.equal(applyAssistantRunTextSegmentFrame(first, frame), first);
  assert.equal(applyAssistantRunTextSegmentFrame(first, { ...frame, offset: 10 }), first);
  assert.equal(applyAssistantRunTextSegmentFrame(first, { ...frame, offset: 3, delta: 'X' })[0]?.text, 'HelX');

  const ended = applyAssistantRunTextSegmentFrame(first, { ...frame, offset: 6, delta: 'you', endedAt: later });
  const again = applyAssistantRunTextSegmentFrame(ended, { ...frame, offset: 9, delta: '!', startedAt: later });
  assert.deepEqual(again, [held('Hello you!', { endedAt: later })]);

  const third = applyAssistantRunTextSegmentFrame(first, { ...frame, segmentSeq: 3, delta: 'again' });
  const second = applyAssistantRunTextSegmentFrame(third, { ...frame, segmentSeq: 2, kind: 'thinking', delta: 'hm' });
  assert.deepEqual(
    second.map(({ segmentSeq }) => segmentSeq),
    [1, 2, 3],
  );
  assert.equal(assistantRunAnswerText(second), 'Hello again');
  assert.deepEqual(first, [held('Hello ')], 'the earlier list stays as it was');
});

const entry = { segmentSeq: 2, kind: 'answer', afterSeq: 0, startedAt, content: 'two', contentBytes: 3 };

test('a page reads its entries one by one, in their order', () => {
  const body = {
    ok: true,
    runId: 'run:1',
    terminal: 'yes',
    nextAfter: 0,
    segments: [
      { ...entry, summary: { text: 'not for an answer' } },
      { ...entry, segmentSeq: 1, kind: 'thinking', content: 7, summary: { text: '  ' } },
      { ...entry, segmentSeq: 513 },
      'text',
    ],
  };
  const two = held('two', { segmentSeq: 2, afterSeq: 0, contentBytes: 3 });
  const one = { ...two, segmentSeq: 1, kind: 'thinking', text: null, summary: null };
  const page = { runId: 'run:1', terminal: false, segments: [one, two], nextAfter: null };
  assert.deepEqual(readAssistantRunTextSegmentsPage(body), page);
  assert.equal(readAssistantRunTextSegmentsPage({ ...body, ok: 1 }), null);
  const { nextAfter: _, ...unpaged } = body;
  assert.equal(readAssistantRunTextSegmentsPage(unpaged), null);
  assert.equal(readAssistantRunTextSegmentsResponse(unpaged)?.segments.length, 2);
  assert.equal(
    readAssistantRunTextSegmentsResponse({ ...unpaged, segments: [{ ...entry, segmentSeq: 65 }] })?.segments.length,
    0,
  );
  assert.deepEqual(readAssistantRunThinkingSummary({ text: ' a \n b ', source: 'x' }), { text: 'a b', source: null });
});

test('the window folds what it is told of a run', () => {
  const told = readAssistantRunTextSegmentsUpdate({
    sessionId: 5,
    runId: 'run:1',
    segments: [{ ...entry, segmentSeq: 1, text: 'lo', offset: 3 }, { ...entry, text: 7 }, null],
  });
  assert.equal(told?.sessionId, null);
  assert.deepEqual(
    told?.segments.map(({ text }) => text),
    ['lo', null],
  );
  const next = applyAssistantRunTextSegmentsUpdate([held('Hel')], told!);
  assert.deepEqual(
    next.map(({ text }) => text),
    ['Hello', null],
  );
  assert.equal(applyAssistantRunTextSegmentsUpdate(next, { segments: told!.segments.slice(0, 1) }), next);
});

test('live and saved segments complete each other', () => {
  const saved = [held('Hello you', { contentBytes: 9 }), held('b', { segmentSeq: 3, endedAt: later })];
  for (const [live, text] of [
    [null, 'Hello you'],
    ['Hello', 'Hello you'],
    ['Hello you and me', 'Hello you and me'],
    ['Help', 'Help'],
  ] as const) {
    const [first] = mergeAssistantRunTextSegments([held(live, { endedAt: later })], saved);
    assert.deepEqual(first, held(text, { contentBytes: 9, endedAt: later }));
  }
  const merged = mergeAssistantRunTextSegments([held('new', { segmentSeq: 2 })], saved);
  assert.deepEqual(
    merged.map(({ segmentSeq }) => segmentSeq),
    [1, 2, 3],
  );
});

test('the path of a page', () => {
  const path = '/api/chat/runs/run%3A1/text-segments?after=64&limit=64';
  assert.equal(assistantRunTextSegmentsPagePath('run:1', 64, 64), path);
  assert.equal(assistantRunTextSegmentsPagePath('run:1', 64), path);
  for (const [run, after, limit, surface] of [
    ['run:1', 513, 64],
    ['run:1', 0, 0],
    ['run:1', '1', 64],
    ['run\ud800', 0, 64],
    ['..', 0, 64],
    ['run:1', 0, 64, 'toString'],
  ] as const) {
    assert.equal(assistantRunTextSegmentsPagePath(run, after, limit, surface), null, run);
  }
});
