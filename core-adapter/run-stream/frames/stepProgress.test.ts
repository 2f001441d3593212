import assert from 'node:assert/strict';
import test from 'node:test';
import {
  ASSISTANT_RUN_STEP_PROGRESS_LIMITS,
  type AssistantRunStepProgress,
  type AssistantRunStepProgressFrame,
  applyAssistantRunStepProgressFrame,
  readAssistantRunStepProgressFrame,
  readAssistantRunStepProgressUpdate,
} from './stepProgress.ts';

const frame: AssistantRunStepProgressFrame = {
  type: 'agent_task_step_progress',
  runId: 'r1',
  stepId: 'agent.step:build',
  phase: 'generating',
  elapsedMs: 1_000,
  outputBytes: 20,
  label: 'Building',
  progressSeq: 1,
  afterSeq: 4,
  updatedAt: '2026-03-01T08:00:00.000Z',
};
const { labelChars } = ASSISTANT_RUN_STEP_PROGRESS_LIMITS;

test('a heartbeat reads by its required fields and loses the others alone', () => {
  const file = { path: 'a.ts', bytesSoFar: 3 };
  for (const [sent, read] of [
    [{}, {}],
    [{ stepKey: 'a b', attempt: 0, outputTokens: -1, more: 1 }, {}],
    [
      { stepKey: 'build', attempt: 2 },
      { stepKey: 'build', attempt: 2 },
    ],
    [
      { partial: { text: 'x', textOffset: 3, files: [file, { bytesSoFar: 3 }] } },
      { partial: { text: 'x', textOffset: 3 } },
    ],
    [{ partial: { textOffset: 3, files: [] } }, { partial: { files: [] } }],
    [{ partial: { text: '', textOffset: 3 } }, {}],
  ]) {
    assert.deepEqual(readAssistantRunStepProgressFrame({ ...frame, ...sent }), { ...frame, ...read });
  }
  for (const change of [
    { progressSeq: 0 },
    { updatedAt: undefined },
    { phase: 'dreaming' },
    { label: '' },
    { type: 'x' },
  ]) {
    assert.equal(readAssistantRunStepProgressFrame({ ...frame, ...change }), null, JSON.stringify(change));
  }
});

const first = applyAssistantRunStepProgressFrame(undefined, {
  ...frame,
  attempt: 1,
  outputTokens: 7,
  partial: { text: 'abcdef', files: [{ path: 'a.ts', bytesSoFar: 3 }] },
});

test('a step grows with its heartbeats and starts over with its next attempt', () => {
  const next = { ...frame, attempt: 1, progressSeq: 2 };
  const textAt = (textOffset?: number) =>
    applyAssistantRunStepProgressFrame(first, {
      ...next,
      partial: { text: 'XY', ...(textOffset !== undefined && { textOffset }) },
    }).text;
  assert.deepEqual([textAt(3), textAt(10), textAt()], ['abcXY', 'abcdefXY', 'abcdefXY']);

  const silent = applyAssistantRunStepProgressFrame(first, next);
  assert.deepEqual(silent, { ...first, progressSeq: 2 });
  assert.deepEqual(applyAssistantRunStepProgressFrame(first, { ...next, partial: { files: [] } }).files, []);
  assert.equal(applyAssistantRunStepProgressFrame(first, { ...next, progressSeq: 1 }), first);

  const again = applyAssistantRunStepProgressFrame(first, { ...next, attempt: 2 });
  assert.deepEqual([again.text, again.files, again.outputTokens], ['', [], null]);
});

test('the held text keeps its newest part', () => {
  let held: AssistantRunStepProgress = first;
  for (let progressSeq = 2; progressSeq < 60; progressSeq++) {
    held = applyAssistantRunStepProgressFrame(held, {
      ...frame,
      attempt: 1,
      progressSeq,
      partial: { text: '😀'.repeat(500) + progressSeq },
    });
  }
  assert.ok(held.text.length <= 32_000);
  assert.ok(held.text.endsWith('😀59'));
  assert.ok(held.text.isWellFormed());
});

test('an update keeps the steps that read', () => {
  const update = readAssistantRunStepProgressUpdate({
    sessionId: 'c1',
    runId: 'r1',
    steps: [
      { ...first, label: 'x'.repeat(labelChars + 5), files: 'none', stepKey: 5 },
      { ...first, progressSeq: 0 },
    ],
  });
  assert.deepEqual(update?.steps, [{ ...first, label: 'x'.repeat(labelChars), files: [], stepKey: null }]);
  assert.equal(readAssistantRunStepProgressUpdate({ runId: 'r1 ', steps: [] }), null);
  assert.equal(readAssistantRunStepProgressUpdate({ runId: 'r1', steps: {} }), null);
});
