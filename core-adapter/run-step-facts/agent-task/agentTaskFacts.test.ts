import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  clearTimelineDiagnostics,
  listTimelineDiagnostics,
  setTimelineDiagnosticsEnabled,
} from '../../fact-forms/timelineDiagnostics.ts';
import { parseDurableEvent } from '../../run-stream/state/assistantRunEventReader.ts';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { agentFact } from '../testing/agentTask.ts';
import {
  assistantRunAgentUnknownKeys,
  isAssistantRunAgentTaskPayload,
  looksLikeAssistantRunAgentTaskStep,
  parseAssistantRunAgentTaskEvent,
} from './agentTaskFacts.ts';

const read = (stepId: string, facts: object = {}) =>
  parseAssistantRunAgentTaskEvent(stepEvent(agentFact(stepId, facts)))?.payload ?? null;
/** What is left of one optional fact. */
const kept = (stepId: string, key: string, value: unknown, more: object = {}) => {
  const payload = read(stepId, { ...more, [key]: value }) as Record<string, unknown> | null;
  assert.ok(payload, `${stepId} ${key}`);
  return payload[key];
};

test('the identity of a step is strict', () => {
  const event = stepEvent(agentFact('agent.step.started'));
  assert.equal(parseAssistantRunAgentTaskEvent(event), event);
  assert.ok(isAssistantRunAgentTaskPayload(event.payload));
  assert.ok(!isAssistantRunAgentTaskPayload({ ...event.payload, newer: 1 }));
  for (const wrong of [
    { eventSeq: 1 },
    { order: 0 },
    { phase: 'chat_answer' },
    { taskId: 'agent_run_1' },
    { step: { stepKey: 'execute.1' } },
    { step: undefined },
  ]) {
    assert.equal(read('agent.step.started', wrong), null, JSON.stringify(wrong));
  }
  assert.equal(read('agent.task.paused', { reason: undefined }), null);
  assert.equal(read('agent.task.paused', { clarification: { question: 'Which?' } }), null);
  assert.equal(read('agent.task.reflected', { reflections: { usedForStep: 99 } }), null);
  assert.equal(read('agent.task.dreamed'), null);
});

test('what does not read beside the identity is missing alone', () => {
  const plan = { plannedSteps: 3, completedSteps: 1, remainingSteps: 2 };
  const completed = 'agent.step.completed';
  assert.equal(kept(completed, 'plan', { ...plan, newer: 1 }), undefined);
  assert.deepEqual(kept(completed, 'plan', { ...plan, currentStep: 0 }), plan);
  assert.equal(kept('agent.task.finished', 'nextActions', [{ kind: 'dance' }]), undefined);
  assert.equal(kept('agent.task.finished', 'summary', null), null);
  assert.equal(kept('preview.ready', 'source', 'agent'), undefined);
  assert.equal(kept('preview.ready', 'source', 'user'), 'user');
  const retry = { retry: 1, maxRetries: 2, retryInMs: 10, cause: 'timeout', exhausted: false };
  assert.deepEqual(kept('agent.task.paused', 'modelRetry', retry, { reason: 'model_unreachable' }), retry);
  assert.equal(kept('agent.task.paused', 'modelRetry', retry, { reason: 'inactive' }), undefined);
  const look = { tool: 'project.read', bytes: 1, resultCode: 'ok' };
  assert.deepEqual(kept('agent.task.reflected', 'observations', [null, { ...look, newer: 1 }]), [look]);
  const checks = kept('agent.task.verification', 'checks', [{ stepKey: 'execute.1', met: true }, { met: true }]);
  assert.equal((checks as unknown[]).length, 1);
});

test('a fact that was read reads the same again', () => {
  const nextActions = [{ kind: 'start_preview', mode: 'static', command: 'index.html', cwd: 'site/' }];
  const finished = parseAssistantRunAgentTaskEvent(stepEvent(agentFact('agent.task.finished', { nextActions })));
  assert.deepEqual(finished?.payload.nextActions, [{ ...nextActions[0], cwd: 'site', title: null }]);
  assert.deepEqual(parseAssistantRunAgentTaskEvent(structuredClone(finished)), finished);
});

test('keys of a newer Core are dropped alone and told once', t => {
  setTimelineDiagnosticsEnabled(true);
  t.after(() => setTimelineDiagnosticsEnabled(false));
  const counts = { usedForStep: 1, maxPerStep: 3, usedForRun: 1, maxPerRun: 8 };
  const fact = agentFact('agent.task.reflected', {
    reflections: { ...counts, exhaustedBy: 'moon', unlimited: false, newer: 1 },
    mood: 'calm',
  });
  const event = { ...stepEvent(fact), eventId: 'newer', region: 'moon' };
  const places = ['region', 'payload.mood', 'payload.reflections.newer'];
  const dropped = [...places, 'payload.reflections.exhaustedBy', 'payload.reflections.unlimited'];
  assert.deepEqual(assistantRunAgentUnknownKeys(event), dropped);
  assert.deepEqual(listTimelineDiagnostics(), []);

  const first = parseAssistantRunAgentTaskEvent(event);
  assert.deepEqual(first, stepEvent(agentFact('agent.task.reflected', { reflections: counts }), { eventId: 'newer' }));
  parseAssistantRunAgentTaskEvent(event);
  parseAssistantRunAgentTaskEvent({ ...event, seq: 0 });
  const { runId, seq } = event;
  const stepId = fact.stepId;
  const diagnostic = { event: stepId, reason: 'unknown_keys_dropped', droppedKeys: dropped, runId, stepId, seq };
  assert.deepEqual(listTimelineDiagnostics(), [diagnostic]);

  // So many others take its place in the memory.
  for (let at = 0; at < 512; at++) parseAssistantRunAgentTaskEvent({ ...event, eventId: `other ${at}` });
  clearTimelineDiagnostics();
  parseAssistantRunAgentTaskEvent(event);
  assert.equal(listTimelineDiagnostics().length, 1);
});

test('a run passes over agent steps that it cannot read', () => {
  const reasonOf = (payload: object) => parseDurableEvent(stepEvent(payload)).payload['reason'];
  assert.equal(reasonOf(agentFact('agent.step.started', { order: 0 })), 'unsupported_agent_step');
  assert.equal(reasonOf(agentFact('preview.ready', { order: 0 })), 'unsupported_agent_step');
  assert.equal(reasonOf(agentFact('agent.dreamed')), 'unsupported_agent_step');
  assert.equal(reasonOf(agentFact('agent.step.started')), undefined);
  assert.ok(!looksLikeAssistantRunAgentTaskStep(stepEvent({ stepId: 'model.call', phase: 'agent' })));
  assert.ok(looksLikeAssistantRunAgentTaskStep(stepEvent({ stepId: 'preview.ready' })));
});
