import assert from 'node:assert/strict';
import test from 'node:test';
import { mergeAssistantArtifactBffSnapshot } from '../artifacts/assistantArtifactState.ts';
import { snapshotOf } from '../artifacts/testing/snapshots.ts';
import { presentAssistantRunMessage, presentAssistantRunMessages } from './presentMessage.ts';
import type { AssistantRunState } from './state/runState.ts';
import { liveState, MESSAGE, RUN, stepAt } from './testing/runState.ts';

const message = { messageId: MESSAGE, role: 'assistant', content: 'Hi', createdAt: '2026-03-01T08:00:00Z', runId: RUN };

test('a message comes with its run and with what is known beside it', () => {
  const summary = { text: 'Late', state: 'stopped', terminalCode: null, reportedAt: message.createdAt };
  const state: AssistantRunState = {
    ...liveState(),
    messages: [message],
    routeDecisionsByRunId: new Map([[RUN, { route: 'chat_answer' }]]),
    provenanceByRunId: new Map([[RUN, []]]),
    deviceSummaryAfterStopByRunId: new Map([[RUN, summary]]),
  };
  const durableRun = { ...state.runs.get(RUN), events: [], route: 'chat_answer' };
  assert.deepEqual(presentAssistantRunMessages(state), [{ ...message, durableRun, deviceSummaryAfterStop: summary }]);
  const { runId: _, ...alone } = message;
  assert.deepEqual(presentAssistantRunMessage(state, alone), alone);
  assert.ok(!('route' in presentAssistantRunMessage(liveState(), message).durableRun!));
});

test('a card is shown with the document of its version, and an unknown one hides nothing', () => {
  const rendered = (seq: number, artifactVersionId: string) =>
    stepAt(seq, 'document.render', { phase: 'document', status: 'completed', artifactId: 'a1', artifactVersionId });
  const state = liveState({ events: [rendered(1, 'v2'), rendered(2, 'v3')] });
  const artifactState = mergeAssistantArtifactBffSnapshot(state.artifactState, { artifact: snapshotOf('v2') });
  const carded = { ...message, artifactCard: { artifactId: 'a1', artifactVersionId: 'v2' } };
  const shown = presentAssistantRunMessage({ ...state, artifactState }, carded);
  const { title, document, ...rest } = shown.assistantArtifact!;
  assert.deepEqual([title, document?.render?.artifactVersionId], ['Report', 'v2']);
  assert.ok(!('staysInLibrary' in rest));
  const routeRule = { rule: 'single_file_mode', outcome: 'kept', reason: 'document_library' };
  const kept = { ...state, artifactState, routeDecisionsByRunId: new Map([[RUN, { routeRule }]]) };
  assert.equal(presentAssistantRunMessage(kept, carded).assistantArtifact?.staysInLibrary, true);
  for (const artifactCard of [carded.artifactCard, { artifactId: 7 }]) {
    const hidden = presentAssistantRunMessage(state, { ...message, artifactCard });
    assert.ok(hidden.durableRun && !('assistantArtifact' in hidden));
  }
});
