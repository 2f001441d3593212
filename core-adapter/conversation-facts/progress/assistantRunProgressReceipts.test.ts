import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_ACTIONS,
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_OUTCOMES,
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_RETRY_REASONS,
  readAssistantRunBackgroundTaskControlPayload,
  readAssistantRunModelCallRetriedPayload,
} from './assistantRunProgressReceipts.ts';

const taskId = `agent_run_${'a'.repeat(32)}`;
const retried = {
  taskId,
  stepKey: 's1',
  stepAttempt: 1,
  toolRound: null,
  attempt: 2,
  reasonCode: ASSISTANT_RUN_MODEL_CALL_RETRY_REASONS[0],
  waitedMs: 0,
  localizedDetail: null,
};
const retriedStep = { ...retried, stepId: ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID, phase: 'agent' };
const control = {
  action: ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_ACTIONS[0],
  taskId: `stask_${'b'.repeat(32)}`,
  outcome: ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_OUTCOMES[0],
  status: 'failed',
  resultCode: null,
  taskState: null,
  attemptGeneration: null,
  localizedDetail: null,
};
const controlStep = { ...control, stepId: ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID, phase: 'context' };

const without = (payload: object, key: string) =>
  Object.fromEntries(Object.entries(payload).filter(([name]) => name !== key));

test('a retried model call', () => {
  const read = readAssistantRunModelCallRetriedPayload;
  assert.deepEqual(read(retriedStep), retried);
  const detail = { zh: '重试', en: 'Retried' };
  assert.deepEqual(read({ ...retriedStep, status: 'completed', localizedDetail: { ...detail, fr: '' } }), {
    ...retried,
    localizedDetail: detail,
  });
  const refused = [
    { ...retriedStep, attempt: 1 },
    { ...retriedStep, status: 'failed' },
    { ...retriedStep, phase: 'context' },
    { ...retriedStep, stepId: controlStep.stepId },
    without(retriedStep, 'toolRound'),
    null,
  ];
  for (const payload of refused) assert.equal(read(payload), null, JSON.stringify(payload));
});

test('a control action on a background task', () => {
  const read = readAssistantRunBackgroundTaskControlPayload;
  assert.deepEqual(read({ ...controlStep, taskState: 'asleep', attemptGeneration: 0 }), control);
  assert.equal(read({ ...controlStep, resultCode: 'task_gone' })?.resultCode, 'task_gone');
  const refused = [
    { ...controlStep, phase: 'agent' },
    { ...controlStep, resultCode: 'two words' },
    without(controlStep, 'status'),
    without(controlStep, 'resultCode'),
  ];
  for (const payload of refused) assert.equal(read(payload), null, JSON.stringify(payload));
});
