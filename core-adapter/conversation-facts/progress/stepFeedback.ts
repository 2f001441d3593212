/** Reads a device's quick check of the files that a step wrote. What Core itself would refuse is dropped as a whole. */
import {
  STEP_FEEDBACK_CHECK_STATES,
  STEP_FEEDBACK_COUNT_KEYS,
  STEP_FEEDBACK_FILE_STATUSES,
  STEP_FEEDBACK_LANGUAGES,
  STEP_FEEDBACK_LIMITS,
  STEP_FEEDBACK_REASONS,
  STEP_FEEDBACK_TOOL_STEP_IDS,
} from '../../../core-contracts/conversation-facts/stepFeedback.ts';
import { exact, list, nullable, optional, type Read, type Reader, where } from '../../../shared/reading/read.ts';
import { bool, int, oneOf, text } from '../../../shared/reading/values.ts';
import { passes, tolerant } from '../../fact-forms/forms.ts';

export { ASSISTANT_RUN_TOOL_STEP_FEEDBACK_KEYS } from '../../../core-contracts/conversation-facts/stepFeedback.ts';

const limits = STEP_FEEDBACK_LIMITS;
const count = int(0, limits.count);
const lines = int(0, limits.lines);
const position = int(0, limits.position);
const check = oneOf(STEP_FEEDBACK_CHECK_STATES);

const file = exact({
  /** Null where the folder's paths stay on the device. */
  label: nullable(text(limits.label)),
  language: nullable(oneOf(STEP_FEEDBACK_LANGUAGES)),
  status: oneOf(STEP_FEEDBACK_FILE_STATUSES),
  errors: count,
  warnings: count,
  linesAdded: lines,
  linesRemoved: lines,
  firstError: nullable(exact({ line: position, column: position })),
  referencedBy: optional(count),
});

type Counts = Record<(typeof STEP_FEEDBACK_COUNT_KEYS)[number], Reader<number>>;
const feedback = where(
  exact({
    available: bool,
    reason: nullable(oneOf(STEP_FEEDBACK_REASONS)),
    counts: exact(Object.fromEntries(STEP_FEEDBACK_COUNT_KEYS.map(key => [key, count])) as Counts),
    checks: exact({ syntax: check, typecheck: check, lint: check }),
    files: list(file, limits.files),
  }),
  ({ available, reason }) => available || reason !== null,
);
export type StepFeedbackFact = Read<typeof feedback>;
export const readStepFeedbackFact = tolerant(feedback);

const writeStepId = oneOf(STEP_FEEDBACK_TOOL_STEP_IDS);
/** Whether this step writes files, and may carry feedback on them. */
export const isAssistantRunStepFeedbackToolStepId = passes(writeStepId);
