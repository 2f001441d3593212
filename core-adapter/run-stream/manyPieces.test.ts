import assert from 'node:assert/strict';
import test from 'node:test';
import { countWork } from '../../shared/testing/countWork.ts';
import { foldLiveFrame, readLiveFrame } from './liveFrames.ts';
import { pruneLivePreviews } from './livePrunes.ts';
import { liveState, MESSAGE, RUN } from './testing/runState.ts';

const startedAt = '2026-03-01T08:00:00.000Z';
const PIECE = 'a few words of it, ';
const KINDS: Record<string, (place: number) => object> = {
  'the plain reply': () => ({ type: 'assistant_delta', messageId: MESSAGE, delta: PIECE }),
  'a segment of text': place => ({
    type: 'assistant_text_segment',
    messageId: MESSAGE,
    segmentSeq: 1,
    kind: 'answer',
    afterSeq: 1,
    offset: place * PIECE.length,
    delta: PIECE,
    startedAt,
  }),
  commentary: place => ({
    type: 'assistant_commentary_delta',
    segmentId: 's1',
    textOffset: place * PIECE.length,
    text: PIECE,
    afterSeq: 1,
  }),
  'output of a step': place => ({
    type: 'agent_task_step_progress',
    stepId: 'agent.step:build',
    phase: 'generating',
    elapsedMs: 1,
    outputBytes: 1,
    label: 'Build',
    progressSeq: place + 1,
    afterSeq: 4,
    updatedAt: startedAt,
    partial: { text: PIECE },
  }),
};

test('text that comes in tens of thousands of pieces at once is taken in at once', () => {
  for (const [name, frameAt] of Object.entries(KINDS)) {
    const worked = countWork();
    let state = liveState();
    for (let place = 0; place < 40_000; place++) {
      const frame = readLiveFrame({ runId: RUN, ...frameAt(place) });
      assert.ok(frame, name);
      state = pruneLivePreviews(state, foldLiveFrame(state, frame));
    }
    const took = worked();
    assert.ok(took < 4_000, `${name} took ${Math.round(took)} ms`);
  }
});
