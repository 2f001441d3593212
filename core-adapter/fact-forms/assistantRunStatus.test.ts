import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AssistantRunStatus } from '../../core-contracts/assistant-run/values.ts';
import { advanceAssistantRunStatus, reduceAssistantRunStatusV1 } from './assistantRunStatus.ts';

const fact = (type: string, stepId?: string) => ({ type, payload: { stepId } });
const step = (stepId: string) => fact('run_progress_step', stepId);
const start = [
  fact('run_created'),
  step('route.started'),
  fact('route_decision'),
  step('provider.chat_answer.started'),
];

test('a replay passes through every status in turn, and a terminal one stays', () => {
  let status: AssistantRunStatus | null = null;
  const statuses = [...start, fact('assistant_content_done'), fact('run_succeeded'), fact('run_failed')].map(
    next => (status = reduceAssistantRunStatusV1(status, next)),
  );
  assert.deepEqual(statuses, [
    'queued',
    'route_deciding',
    'routed',
    'executing',
    'executing',
    'succeeded',
    'succeeded',
  ]);
  for (const [status, next] of [
    [null, step('route.started')],
    [null, fact('run_succeeded')],
    ['queued', fact('route_decision')],
    ['routed', step('context.assembled')],
    ['routed', fact('artifact_version_committed')],
    ['executing', fact('run_created')],
  ] as const) {
    assert.throws(
      () => reduceAssistantRunStatusV1(status, next),
      { name: 'AssistantRunStateConflictError' },
      JSON.stringify(status),
    );
  }
});

test('a live fact moves the status forward only', () => {
  assert.equal(advanceAssistantRunStatus('executing', step('route.started')), 'executing');
  assert.equal(advanceAssistantRunStatus('queued', step('provider.web_search.started')), 'executing');
  assert.equal(advanceAssistantRunStatus('cancelled', fact('run_succeeded')), 'cancelled');
  assert.equal(advanceAssistantRunStatus('routed', step('context.assembled')), 'routed');
});
