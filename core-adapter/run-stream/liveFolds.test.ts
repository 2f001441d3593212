import assert from 'node:assert/strict';
import test from 'node:test';
import { GrowingList } from '../../shared/growingList.ts';
import type { AssistantRunEvent } from '../fact-forms/observation.ts';
import { applyReadTextSegments, applyStreamStart } from './liveFolds.ts';
import { foldLiveFrame, readLiveFrame } from './liveFrames.ts';
import { pruneLivePreviews, stepProgressSettled } from './livePrunes.ts';
import type { AssistantRunState } from './state/runState.ts';
import { liveState, MESSAGE, RUN, runEvent, stepAt, withRun } from './testing/runState.ts';

const at = '2026-03-01T08:00:00.000Z';
const attemptGeneration = 2;
const text = {
  type: 'assistant_text_segment',
  segmentSeq: 1,
  kind: 'answer',
  afterSeq: 1,
  offset: 0,
  delta: 'Hello',
  startedAt: at,
};
const mark = { type: 'assistant_reply_segment', attemptGeneration, callIndex: 0, state: 'open', textStart: 0 };
const heartbeat = {
  type: 'agent_task_step_progress',
  stepId: 'agent.step:build',
  phase: 'generating',
  elapsedMs: 1,
  outputBytes: 1,
  label: 'Build',
  progressSeq: 1,
  afterSeq: 4,
  updatedAt: at,
};
const commentary = { type: 'assistant_commentary_delta', segmentId: 's1', textOffset: 0, text: 'Look', afterSeq: 1 };
const page = { type: 'artifact_draft_delta', draftId: 'd1', attemptGeneration, seq: 1, byteLength: 9, updatedAt: at };
const skeleton = {
  type: 'ui_component.open',
  componentId: 'c1',
  ordinal: 0,
  attemptGeneration,
  source: 'chat_answer',
  component: { tier: 'spec', component: 'table' },
  placement: { afterParagraph: 0 },
  textOffset: 0,
  afterSeq: 1,
};
const activity = { type: 'run_activity', activity: { lastContactAt: at }, afterSeq: 1 };
const delta = { type: 'assistant_delta', delta: 'Hello' };

/** Only frames of the reply name its message. */
const OF_MESSAGE = new Set([text.type, mark.type, skeleton.type, delta.type]);
type Sent = { type: string; [key: string]: unknown };
function after(state: AssistantRunState, ...frames: Sent[]): AssistantRunState {
  return frames.reduce((held, sent) => {
    const frame = readLiveFrame({ runId: RUN, ...(OF_MESSAGE.has(sent.type) && { messageId: MESSAGE }), ...sent });
    assert.ok(frame, JSON.stringify(sent));
    return pruneLivePreviews(held, foldLiveFrame(held, frame));
  }, state);
}

const replied = runEvent(9, 'assistant_content_done', { content: 'Hello' });
const CASES: { frame: Sent; key: keyof AssistantRunState; commit?: AssistantRunEvent }[] = [
  { frame: text, key: 'textSegmentsByRunId', commit: replied },
  { frame: mark, key: 'replySegmentsByRunId', commit: replied },
  { frame: delta, key: 'liveTextStreamByRunId', commit: replied },
  { frame: heartbeat, key: 'stepProgressByRunId' },
  {
    frame: commentary,
    key: 'commentaryDraftsByRunId',
    commit: runEvent(9, 'assistant_commentary', { segmentId: 's1' }),
  },
  { frame: page, key: 'webpageDraftLiveByRunId', commit: runEvent(9, 'artifact_version_committed') },
  {
    frame: skeleton,
    key: 'uiComponentDraftsByRunId',
    commit: stepAt(9, 'ui_component.rejected', { componentId: 'c1' }),
  },
  { frame: activity, key: 'activityByRunId' },
];

test('only a run that goes on takes live frames, and what was committed wins over them', () => {
  for (const { frame, key, commit } of CASES) {
    const live = after(liveState(), frame);
    assert.ok((live[key] as ReadonlyMap<string, unknown>).has(RUN), key);
    if (frame !== delta) assert.equal(after(live, frame), live, `${frame.type} again`);
    const ended = [
      { pending: false },
      { status: 'cancelled' as const },
      { terminalEventType: 'run_failed' as const },
      { events: [runEvent(2, 'run_succeeded')] },
      ...(commit ? [{ events: [commit] }] : []),
    ];
    for (const change of ended) {
      const state = liveState(change);
      assert.equal(after(state, frame), state, `${frame.type} after ${JSON.stringify(change)}`);
    }
    const other = liveState({ runId: 'r2' });
    assert.equal(after(other, frame), other, `${frame.type} of a run that is not held`);
  }
  for (const frame of [text, mark, skeleton, delta]) {
    const state = liveState({ assistantMessageId: 'm2' });
    assert.equal(after(state, frame), state, frame.type);
  }
});

test('previews go with what they were about', () => {
  const live = after(liveState(), ...CASES.map(({ frame }) => frame));
  const commits = CASES.flatMap(({ commit }) => (commit ? [commit] : []));
  const committed = pruneLivePreviews(live, withRun(live, { events: commits }));
  const sizes = (state: AssistantRunState) => CASES.map(({ key }) => (state[key] as ReadonlyMap<string, unknown>).size);
  // The run goes on: its text, its clocks and its running step stay, and of its drafts the empty list.
  assert.deepEqual(sizes(committed), [1, 1, 1, 1, 1, 0, 0, 1]);
  assert.equal(committed.commentaryDraftsByRunId?.get(RUN)?.size, 0);
  const ended = pruneLivePreviews(committed, withRun(committed, { pending: false }));
  assert.deepEqual(sizes(ended), [0, 0, 0, 0, 0, 0, 0, 1]);
  const unrelated = withRun(live, { updatedAt: at });
  assert.equal(pruneLivePreviews(live, unrelated), unrelated);
});

const answerOf = (state: AssistantRunState) => state.ephemeralDeltasByMessageId.get(MESSAGE);

test('the reply is made of its answer segments, and never shrinks by what a stream repeats', () => {
  const thinking = { ...text, segmentSeq: 2, kind: 'thinking', delta: 'hm' };
  const held = after(liveState(), text, thinking, { ...text, segmentSeq: 3, delta: ' you' });
  assert.equal(answerOf(held), 'Hello you');
  assert.equal(after(held, { ...text, delta: 'Hel' }), held);
  assert.equal(after(held, { ...text, offset: 9 }), held);
  const ended = after(held, { ...text, delta: 'Hel', endedAt: at });
  assert.deepEqual([answerOf(ended), ended.textSegmentsByRunId?.get(RUN)?.[0]?.endedAt], ['Hello you', at]);
  assert.equal(answerOf(after(held, { ...text, delta: 'Bye' })), 'Bye you');

  // Pieces at the end are added to the reply as long as nothing else changed it.
  const more = { ...text, segmentSeq: 3, offset: 4, delta: '!' };
  assert.equal(answerOf(after(held, more)), 'Hello you!');
  assert.equal(answerOf(after(held, { ...delta, delta: '?' }, more)), 'Hello you!');
  assert.equal(
    answerOf(after(held, { ...thinking, segmentSeq: 3, offset: 4 }, { ...text, segmentSeq: 4 })),
    'HelloHello',
  );
});

test('a run may leave many drafts behind while it writes the next', () => {
  const drafts = Array.from({ length: 20 }, (_, at) => ({ ...commentary, segmentId: `s${at}`, text: `${at}` }));
  const many = after(liveState(), ...drafts);
  const held = many.commentaryDraftsByRunId?.get(RUN);
  const again = after(
    many,
    { ...commentary, segmentId: 's4', textOffset: 9, text: '!' },
    { ...drafts[19]!, text: '?' },
  );
  const texts = (map = held) => [...(map?.values() ?? [])].map(draft => draft.text);
  const plain = drafts.map(draft => draft.text);
  assert.deepEqual([held?.size, texts()], [20, plain]);
  const changed = plain.with(4, '4!').with(19, '?');
  assert.deepEqual(texts(again.commentaryDraftsByRunId?.get(RUN)), changed);
  assert.deepEqual(texts(), plain);

  const commits = [runEvent(9, 'assistant_commentary', { segmentId: 's19' })];
  const committed = pruneLivePreviews(again, withRun(again, { events: commits }));
  assert.deepEqual(texts(committed.commentaryDraftsByRunId?.get(RUN)), changed.slice(0, -1));
});

test('text that Core read out fills what the stream left open', () => {
  const segment = {
    segmentSeq: 1,
    kind: 'answer',
    afterSeq: 1,
    startedAt: at,
    endedAt: null,
    contentBytes: 11,
  } as const;
  const read = { runId: RUN, segments: [{ ...segment, text: 'Hello world' }] };
  const filled = applyReadTextSegments(after(liveState(), text), read);
  assert.equal(answerOf(filled), 'Hello world');
  assert.equal(applyReadTextSegments(filled, read), filled);
  assert.equal(
    answerOf(after(filled, { ...text, offset: 5, delta: ' wor' }, { ...text, offset: 9, delta: 'ld!' })),
    'Hello world!',
  );
  const ended = liveState({ pending: false });
  assert.equal(applyReadTextSegments(ended, read), ended);
});

test('a new connection repeats the plain reply from its beginning', () => {
  const held = after(liveState(), delta, { ...delta, delta: ' world' }, mark);
  const again = applyStreamStart(held, RUN, 'text-v1');
  assert.deepEqual(again.replySegmentsByRunId?.get(RUN), []);
  assert.equal(answerOf(after(again, delta)), 'Hello world');
  assert.equal(answerOf(after(again, delta, { ...delta, delta: ' world!' })), 'Hello world!');
  assert.equal(answerOf(after(again, { ...delta, delta: '' }, delta)), 'Hello world');
  assert.deepEqual(after(again, delta).liveTextStreamByRunId?.get(RUN), {
    mode: 'text-v1',
    deltaBase: 0,
    deltaChars: 5,
  });
});

test('components of an older attempt go with the first frame of a newer one', () => {
  const held = after(liveState(), skeleton, { ...skeleton, componentId: 'c2' });
  const row = {
    type: 'ui_component.delta',
    componentId: 'c9',
    attemptGeneration: 3,
    deltaSeq: 1,
    afterSeq: 1,
    path: 'rows',
    index: 0,
    value: {},
  };
  assert.equal(after(held, row).uiComponentDraftsByRunId?.get(RUN)?.size, 0);
  assert.equal(after(held, { ...row, attemptGeneration: 1 }), held);
  assert.equal(
    after(held, { ...row, componentId: 'c1', attemptGeneration }).uiComponentDraftsByRunId?.get(RUN)?.size,
    2,
  );
});

test('the cursor of the browser is that of the newest action', () => {
  const tabRef = 'tab';
  const cursorAt = (seq: number, x: number) => ({ runId: RUN, tabRef, seq, to: { x, y: 1 } }) as never;
  const fold = (state: AssistantRunState, frame: never) =>
    foldLiveFrame(state, { type: 'browser.action.cursor', frame });
  const held = fold(liveState(), cursorAt(5, 1));
  assert.equal(fold(held, cursorAt(5, 1)), held);
  assert.equal(fold(held, cursorAt(4, 2)), held);
  assert.deepEqual(fold(held, cursorAt(5, 2)).browserCursorByRunId?.get(RUN), cursorAt(5, 2));
  const ended = pruneLivePreviews(held, withRun(held, { pending: false }));
  assert.ok(!('browserCursorByRunId' in ended));
});

test('a step is over when its newest fact says so', () => {
  const step = { stepKey: 'build', attempt: 1 };
  const of = (seq: number, what: string, more = {}) =>
    stepAt(seq, `agent.step.${what}`, { step: { ...step, ...more } });
  const agent = { stepId: 'agent.step:build', stepKey: null, attempt: 1, afterSeq: 40 };
  const stage = { stepId: 'project.edit.stage', stepKey: null, attempt: null, afterSeq: 40 };
  for (const [entry, events, settled] of [
    [agent, [], false],
    [agent, [of(39, 'completed')], false],
    [agent, [of(41, 'completed')], true],
    [agent, [of(41, 'completed'), of(42, 'started')], false],
    [agent, [of(41, 'failed', { attempt: 2 })], false],
    [{ ...agent, attempt: null }, [of(41, 'failed', { attempt: 2 })], true],
    [agent, [of(41, 'completed', { stepKey: 'test' })], false],
    [{ ...agent, stepId: 'odd', stepKey: 'build' }, [of(41, 'completed')], true],
    [stage, [stepAt(40, 'project.edit.stage', { status: 'running' })], false],
    [stage, [stepAt(40, 'project.edit.stage', { status: 'completed' })], true],
    [stage, [stepAt(40, 'project.edit.plan', { status: 'completed' })], false],
  ] as const) {
    assert.equal(stepProgressSettled(new GrowingList([...events]), entry), settled, JSON.stringify(events));
  }
  const state = liveState({ events: [of(4, 'completed')] });
  assert.equal(after(state, heartbeat).stepProgressByRunId?.size, 0);
});
