import assert from 'node:assert/strict';
import test from 'node:test';
import { readAssistantRunTurnLiveUpdate } from '../conversation-facts/progress/assistantRunTurnLive.ts';
import { readAssistantRunUiComponentLiveUpdate } from '../ui-components/componentDrafts.ts';
import { foldLiveFrame, readLiveFrame } from './liveFrames.ts';
import { pruneLivePreviews } from './livePrunes.ts';
import type { AssistantRunState } from './state/runState.ts';
import { liveState, MESSAGE, RUN, runEvent, withRun } from './testing/runState.ts';
import { assistantRunTurnLiveUpdates, assistantRunUiComponentLiveUpdates } from './turnLiveUpdates.ts';

const at = '2026-03-01T08:00:00.000Z';
const clocks = { lastContactAt: at, lastModelOutputAt: null, lastMeaningfulProgressAt: null };
const after = (state: AssistantRunState, frame: object) =>
  foldLiveFrame(state, readLiveFrame({ runId: RUN, ...frame })!);
const commentary = { type: 'assistant_commentary_delta', segmentId: 's1', textOffset: 0, text: 'Look', afterSeq: 1 };
const draft = { segmentId: 's1', purpose: null, stepId: null, afterSeq: 1, text: 'Look' };

test('a change of one part of the live line brings the whole line of its run', () => {
  const quiet = liveState();
  const spoken = after(quiet, commentary);
  const active = after(spoken, { type: 'run_activity', activity: clocks, afterSeq: 1 });
  assert.deepEqual(assistantRunTurnLiveUpdates(null, quiet), []);
  assert.deepEqual(assistantRunTurnLiveUpdates(active, active), []);
  const update = { sessionId: 'c1', runId: RUN, drafts: [draft], activity: clocks };
  assert.deepEqual(assistantRunTurnLiveUpdates(spoken, active), [update]);
  assert.deepEqual(readAssistantRunTurnLiveUpdate(update), update, 'the window reads it');

  const committed = withRun(active, { events: [runEvent(2, 'assistant_commentary', { segmentId: 's1' })] });
  const pruned = pruneLivePreviews(active, committed);
  assert.deepEqual(assistantRunTurnLiveUpdates(active, pruned, 'other'), [
    { ...update, sessionId: 'other', drafts: [] },
  ]);
});

test('not waiting and nothing known of a wait are two things', () => {
  const state = liveState();
  const waiting = { ...state, waitingUserByRunId: new Map([[RUN, null]]) };
  const line = { sessionId: 'c1', runId: RUN, drafts: [], activity: null };
  assert.deepEqual(assistantRunTurnLiveUpdates(state, waiting), [{ ...line, waitingUser: null }]);
  assert.deepEqual(assistantRunTurnLiveUpdates(waiting, state), [line]);

  const drafts = new Map([['r2', new Map([['s1', draft]])]]);
  const both: AssistantRunState = {
    ...waiting,
    commentaryDraftsByRunId: drafts,
    documentCoverageByRunId: new Map([['r2', []]]),
  };
  assert.deepEqual(
    assistantRunTurnLiveUpdates(state, both).map(({ runId, documentCoverage }) => [runId, documentCoverage]),
    [
      ['r2', []],
      [RUN, undefined],
    ],
  );
});

test('the window hears of unfinished components until there are none', () => {
  const open = {
    type: 'ui_component.open',
    messageId: MESSAGE,
    componentId: 'c1',
    ordinal: 0,
    attemptGeneration: 1,
    source: 'chat_answer',
    component: { tier: 'spec', component: 'table' },
    placement: { afterParagraph: 0 },
    textOffset: 0,
    afterSeq: 1,
  };
  const none = liveState();
  const opened = after(none, open);
  const [update, ...others] = assistantRunUiComponentLiveUpdates(none, opened);
  assert.equal(others.length, 0);
  assert.equal(update?.drafts[0]?.componentId, 'c1');
  assert.deepEqual(readAssistantRunUiComponentLiveUpdate(update), update);

  const ended = pruneLivePreviews(opened, withRun(opened, { pending: false }));
  assert.deepEqual(assistantRunUiComponentLiveUpdates(opened, ended), [{ sessionId: 'c1', runId: RUN, drafts: [] }]);
  assert.deepEqual(assistantRunUiComponentLiveUpdates(none, ended), []);
  assert.deepEqual(assistantRunUiComponentLiveUpdates(opened, opened), []);
});
