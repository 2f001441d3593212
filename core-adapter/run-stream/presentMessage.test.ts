import assert from 'node:assert/strict';
import test from 'node:test';
import type { AssistantRunDocumentSummary } from '../run-step-facts/documentRouteFacts.ts';
import { presentAssistantRunMessage, presentAssistantRunMessages } from './presentMessage.ts';
import type { AssistantRunState } from './runState.ts';
import { liveState, MESSAGE, RUN, stepAt } from './testing/runState.ts';

const message = { messageId: MESSAGE, role: 'assistant', content: 'Hi', createdAt: '2026-03-01T08:00:00Z', runId: RUN };
const card = { artifactId: 'a1', artifactVersionId: 'v1' };

test('a message comes with its run and with what is known beside it', () => {
  const summary = { text: 'Late', state: 'stopped', terminalCode: null, reportedAt: message.createdAt };
  const state: AssistantRunState = {
    ...liveState(),
    messages: [message],
    routeDecisionsByRunId: new Map([[RUN, { route: 'chat_answer' }]]),
    provenanceByRunId: new Map([[RUN, []]]),
    deviceSummaryAfterStopByRunId: new Map([[RUN, summary]]),
  };
  const durableRun = { ...state.runs.get(RUN), route: 'chat_answer' };
  assert.deepEqual(presentAssistantRunMessages(state), [{ ...message, durableRun, deviceSummaryAfterStop: summary }]);
  const { runId: _, ...alone } = message;
  assert.deepEqual(presentAssistantRunMessage(state, alone), alone);
  assert.ok(!('route' in presentAssistantRunMessage(liveState(), message).durableRun!));
});

test('a card is shown with the document of its version, and an unknown one hides nothing', () => {
  const rendered = (seq: number, artifactVersionId: string) =>
    stepAt(seq, 'document.render', { phase: 'document', status: 'completed', artifactId: 'a1', artifactVersionId });
  const state = liveState({ events: [rendered(1, 'v1'), rendered(2, 'v2')] });
  const carded = { ...message, artifactCard: card };
  const shown = presentAssistantRunMessage(state, carded, () => ({ title: 'Report' }));
  const { title, document } = shown.assistantArtifact ?? {};
  assert.equal(title, 'Report');
  assert.equal((document as AssistantRunDocumentSummary).render?.artifactVersionId, 'v1');
  assert.ok(!('assistantArtifact' in presentAssistantRunMessage(state, carded)));
  const unknown = Object.assign(new Error('precedes'), { name: 'AssistantArtifactStateConflictError' });
  const hidden = presentAssistantRunMessage(state, carded, () => {
    throw unknown;
  });
  assert.ok(hidden.durableRun && !('assistantArtifact' in hidden));
  const bug = () => {
    throw new TypeError('bug');
  };
  assert.throws(() => presentAssistantRunMessage(state, carded, bug), TypeError);
});
