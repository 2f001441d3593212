/** Reads that a step repeats itself, that a failure was made good, and that another model took over. */
import {
  ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID,
  ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID,
  ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  ASSISTANT_RUN_MODEL_SUBSTITUTION_PURPOSES,
  ASSISTANT_RUN_PROGRESS_STALL_LIMITS,
  ASSISTANT_RUN_PROGRESS_STALL_READ_REASONS,
  ASSISTANT_RUN_PROTECTED_PATH_REPEATS,
  ASSISTANT_RUN_RECOVERY_LINK_BASES,
  ASSISTANT_RUN_TOOL_NEXT_ACTION_KINDS,
  NEXT_ACTION_REASON,
  PROGRESS_VERSION,
  STALL_TOOL,
} from '../../../core-contracts/conversation-facts/truthfulProgress.ts';
import { ifReads, nullable, orNull, type Read, record, where } from '../../../shared/reading/read.ts';
import { canonical, int, like, oneOf, text } from '../../../shared/reading/values.ts';
import {
  bilingual,
  eventId,
  items,
  modelRef,
  ofStep,
  proposalId,
  safeCode,
  stepKey,
  tolerant,
  writePath,
} from '../../fact-forms/forms.ts';
import { toolCallId } from '../../fact-forms/stepIds.ts';
import { modelPolicyRef, stepAttempt } from '../context/assistantRunModelFacts.ts';

const limits = ASSISTANT_RUN_PROGRESS_STALL_LIMITS;
const words = orNull(bilingual(200));

const nextAction = record({
  kind: oneOf(ASSISTANT_RUN_TOOL_NEXT_ACTION_KINDS),
  proposalId: orNull(proposalId),
  path: orNull(writePath),
  reason: orNull(like(NEXT_ACTION_REASON)),
});
export type AssistantRunToolNextAction = Read<typeof nextAction>;

const stalled = where(
  record({
    stepKey,
    attempt: stepAttempt,
    reason: oneOf(ASSISTANT_RUN_PROGRESS_STALL_READ_REASONS),
    resource: record({
      tool: like(STALL_TOOL, 64),
      label: orNull(text(limits.label, 0)),
      version: orNull(like(PROGRESS_VERSION)),
      scope: orNull(text(limits.scope, 0)),
    }),
    attempts: int(0, limits.attempts),
    resultCode: orNull(safeCode),
    toolCallIds: items(toolCallId, { keep: limits.toolCallIds }),
    localizedTitle: words,
    localizedDetail: words,
    publicDetail: orNull(canonical(200)),
    nextAction: orNull(nextAction),
  }),
  ({ reason, attempts }) =>
    attempts >= (reason === 'protected_path_repeat' ? ASSISTANT_RUN_PROTECTED_PATH_REPEATS : limits.repeats),
);
export type AssistantRunProgressStalled = Read<typeof stalled>;

const recovery = where(
  record({
    failedEventId: eventId,
    recoveredByEventId: eventId,
    basis: oneOf(ASSISTANT_RUN_RECOVERY_LINK_BASES),
    stepKey,
    localizedDetail: words,
  }),
  it => it.failedEventId !== it.recoveredByEventId,
);
export type AssistantRunRecoveryLinked = Read<typeof recovery>;

const substitution = where(
  record({
    requested: modelRef,
    used: nullable(modelRef),
    status: oneOf(['completed', 'failed']),
    reasonCode: safeCode,
    purpose: orNull(oneOf(ASSISTANT_RUN_MODEL_SUBSTITUTION_PURPOSES)),
    stepKey: orNull(stepKey),
    localizedDetail: words,
    policyRef: ifReads(modelPolicyRef),
  }),
  ({ requested, used, status }) => used !== requested && (used === null) === (status === 'failed'),
);
export type AssistantRunModelSubstituted = Read<typeof substitution>;

/** What Core proposes to do after a tool call. */
export const readAssistantRunToolNextAction = tolerant(nextAction);
export const readAssistantRunProgressStalledPayload = tolerant(
  ofStep(ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID, stalled, 'agent'),
);
export const readAssistantRunRecoveryLinkedPayload = tolerant(
  ofStep(ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID, recovery, 'agent'),
);
export const readAssistantRunModelSubstitutedPayload = tolerant(
  ofStep(ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID, substitution),
);
