import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deepHas, missingTimelineFacts, reconcileRunTimelineCapabilities } from './timelineCapabilities.ts';

const step = (seq: number, stepId: string, more: object = {}) => ({
  type: 'run_progress_step',
  seq,
  payload: { stepId, ...more },
});

test('a capability is hit, expected or not triggered', () => {
  const states = (events: unknown[]) =>
    new Map(reconcileRunTimelineCapabilities(events).map(row => [row.id, [row.state, ...row.facts].join(' ')]));
  const used = states([
    step(1, 'agent.step.started'),
    { eventType: 'run_progress_step', sequence: 2, payload: { stepId: 'agent.step.failed' } },
    { type: 'assistant_commentary' },
    { seq: 9, payload: { stepId: 'model.call' } },
    null,
  ]);
  assert.equal(used.get('agent_steps'), 'hit agent.step.started#1 agent.step.failed#2');
  assert.equal(used.get('commentary'), 'hit assistant_commentary');
  assert.equal(used.get('model_call'), 'expected_missing');
  assert.equal(used.get('web_search'), 'not_triggered');
  assert.equal(states([]).get('model_call'), 'not_triggered');
});

test('at most eight facts are named, and a test that throws matches nothing', () => {
  const row = { id: 'r', capability: 'c', inTimeline: true };
  const events = Array.from({ length: 10 }, (_, at) => step(at, 's'));
  const [all, broken] = reconcileRunTimelineCapabilities(events, [
    { ...row, matches: () => true },
    {
      ...row,
      matches: () => {
        throw new Error('bug');
      },
    },
  ]);
  assert.deepEqual([all?.facts.length, broken?.state], [8, 'not_triggered']);
});

test('a key is found down to the fourth level', () => {
  const nested = (depth: number): unknown => (depth === 0 ? { key: 1 } : [nested(depth - 1)]);
  assert.deepEqual([deepHas(nested(4), 'key'), deepHas(nested(5), 'key')], [true, false]);
  assert.deepEqual([deepHas({ key: null }, 'key'), deepHas({ key: null }, 'key', null)], [false, true]);
  assert.deepEqual([deepHas({ key: 1, a: { key: 2 } }, 'key', 2), deepHas({}, 'constructor')], [true, false]);
});

test('a finished entry lacks the facts that are null or missing', () => {
  const fields = (...entry: Parameters<typeof missingTimelineFacts>) =>
    missingTimelineFacts(...entry).map(({ field }) => field);
  assert.deepEqual(fields('command', { durationMs: null, exitCode: 0 }, true), ['durationMs']);
  assert.deepEqual(fields('observe', {}, true), ['count', 'bytes']);
  assert.deepEqual([...fields('command', {}, false), ...fields('constructor', {}, true)], []);
});
