/** What the user asks of a continuous task. A request that breaks a rule is null and never sent. */

import { ID_FORMS } from '../../core-contracts/ids.ts';
import {
  CONTINUOUS_TASK_CONTROL_ACTIONS,
  CONTINUOUS_TASK_CRITERION_KEY,
  CONTINUOUS_TASK_IDEMPOTENCY_KEY,
  CONTINUOUS_TASK_LIMITS,
} from '../../core-contracts/tasks/continuousTask.ts';
import { optional, orNull, record, where } from '../../shared/reading/read.ts';
import { int, like, oneOf, text } from '../../shared/reading/values.ts';

const control = where(
  record({
    action: oneOf(CONTINUOUS_TASK_CONTROL_ACTIONS),
    /** The revision of the task that the user saw. */
    expectedRevision: int(1),
    criterionKey: optional(like(CONTINUOUS_TASK_CRITERION_KEY)),
    idempotencyKey: optional(like(CONTINUOUS_TASK_IDEMPOTENCY_KEY)),
  }),
  ({ action, criterionKey }) => (action === 'mark_manual_met') === (criterionKey !== undefined),
);
export const buildContinuousTaskControlRequest = orNull(control);

const interjection = record({
  text: where(text(CONTINUOUS_TASK_LIMITS.interjectionChars), said => said.trim() !== ''),
  clientMessageId: like(ID_FORMS.runId),
});
export const buildContinuousTaskInterjectRequest = orNull(interjection);
