/** Reads the receipts of a retried model call and of a control action on a background task. */
import {
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_ACTIONS,
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_OUTCOMES,
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_TASK_STATES,
  ASSISTANT_RUN_MODEL_CALL_RETRIED_LIMITS,
  ASSISTANT_RUN_MODEL_CALL_RETRY_REASONS,
} from '../../../core-contracts/conversation-facts/progressReceipts.ts';
import {
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import { nullable, orNull, type Read, record, to, where } from '../../../shared/reading/read.ts';
import { int, object, oneOf } from '../../../shared/reading/values.ts';
import { bilingual, ofStep, safeCode, stepKey, taskId, tolerant } from '../../fact-forms/forms.ts';

export * from '../../../core-contracts/conversation-facts/progressReceipts.ts';
export { ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID, ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID };

const limits = ASSISTANT_RUN_MODEL_CALL_RETRIED_LIMITS;
const retried = record({
  taskId,
  stepKey,
  stepAttempt: int(1, limits.stepAttempt),
  toolRound: nullable(int(1, limits.toolRound)),
  /** The attempt that followed the retry: the first one is none. */
  attempt: int(2, limits.attempt),
  reasonCode: oneOf(ASSISTANT_RUN_MODEL_CALL_RETRY_REASONS),
  waitedMs: int(0, limits.waitedMs),
  localizedDetail: orNull(bilingual(200)),
});
export type AssistantRunModelCallRetried = Read<typeof retried>;
const settled = where(object, ({ status }) => status === undefined || status === 'completed');

const control = record({
  action: oneOf(ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_ACTIONS),
  taskId,
  outcome: oneOf(ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_OUTCOMES),
  status: oneOf(['completed', 'failed']),
  resultCode: nullable(safeCode),
  taskState: orNull(oneOf(ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_TASK_STATES)),
  attemptGeneration: orNull(int(1)),
  localizedDetail: orNull(bilingual(500)),
});
export type AssistantRunBackgroundTaskControl = Read<typeof control>;

export const readAssistantRunModelCallRetriedPayload = tolerant(
  ofStep(ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID, to(settled, retried), 'agent'),
);
export const readAssistantRunBackgroundTaskControlPayload = tolerant(
  ofStep(ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID, control, 'context'),
);
