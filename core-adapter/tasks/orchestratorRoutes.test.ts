import assert from 'node:assert/strict';
import test from 'node:test';
import { normalizeOrchestratorRequest } from './orchestratorRoutes.ts';

const of = '/v2/assistant/conversations/c.1';
const task = `/v2/assistant/subtasks/stask_${'a'.repeat(32)}`;
const said = { text: ' and boots ', clientMessageId: 'm-1' };

test('six requests pass, each with a body and a query made anew', () => {
  const cases: [string, object | undefined, string][] = [
    [`${of}/interject`, { method: 'post', body: said }, `${of}/interject`],
    [`${of}/interjections?limit=50`, undefined, `${of}/interjections?limit=50`],
    [`${of}/orchestrator-wakes`, {}, `${of}/orchestrator-wakes`],
    [`${task}/peek?detail=steps`, {}, `${task}/peek?detail=steps`],
    [task, {}, task],
    [`${task}/stop`, { method: 'POST', body: { expectedRevision: 1, idempotencyKey: 'k' } }, `${task}/stop`],
  ];
  for (const [path, init, sent] of cases)
    assert.equal(normalizeOrchestratorRequest(path, init).path, sent, JSON.stringify(path));
  assert.deepEqual(normalizeOrchestratorRequest(`${of}/interject`, { method: 'POST', body: said }).body, said);
});

test('anything else is refused with its reason', () => {
  const post = (body: unknown) => ({ method: 'POST', body });
  const cases: [string, unknown, string][] = [
    [`${of}/interject?x=1`, {}, 'method_not_allowed'],
    [`${of}/interject?x=1`, post(said), 'query_invalid'],
    [`${of}/interject`, post({ ...said, more: 1 }), 'body_invalid'],
    [`${of}/interject`, post({ ...said, text: ' ' }), 'body_invalid'],
    [`${of}/interject`, post({ ...said, text: 'x'.repeat(16_001) }), 'body_invalid'],
    [`${of}/interjections?limit=51`, {}, 'query_invalid'],
    [`${of}/interjections?limit=05`, {}, 'query_invalid'],
    [`${of}/interjections?limit=1&limit=1`, {}, 'query_invalid'],
    [`${task}/peek`, {}, 'query_invalid'],
    [`${task}/stop`, post({ expectedRevision: 0, idempotencyKey: 'k' }), 'body_invalid'],
    [task.toUpperCase(), {}, 'path_not_allowed'],
    ['/v2/assistant/conversations/../interject', post(said), 'path_not_allowed'],
    [`${of}/interjections${'?'.padEnd(1_200, 'x')}`, {}, 'path_not_allowed'],
    [task, { body: {} }, 'body_invalid'],
    [`${task}?x=1`, { body: {} }, 'query_invalid'],
    [`${task}/peek`, { body: {} }, 'body_invalid'],
  ];
  for (const [path, init, reason] of cases) {
    assert.throws(() => normalizeOrchestratorRequest(path, init), { message: `orchestrator_${reason}` }, path);
  }
});
