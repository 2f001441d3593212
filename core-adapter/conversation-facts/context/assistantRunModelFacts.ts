/** Reads which models a run may use, which one a step used, and which step the model policy blocked. */
import {
  ASSISTANT_RUN_AUXILIARY_KINDS,
  ASSISTANT_RUN_MODEL_CALL_ROLES,
  ASSISTANT_RUN_MODEL_CAPABILITY_STATES,
  ASSISTANT_RUN_MODEL_EFFORT_TIERS,
  ASSISTANT_RUN_MODEL_POLICY_MODES,
  ASSISTANT_RUN_MODEL_SNAPSHOT_SOURCES,
  ASSISTANT_RUN_MODEL_STEP_BLOCKED_SUBSTITUTION,
  type AssistantRunModelCallRole,
  MODEL_POLICY_REF,
} from '../../../core-contracts/conversation-facts/attachmentTask.ts';
import {
  ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID,
  ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import {
  from,
  nullable,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, int, like, number, object, oneOf } from '../../../shared/reading/values.ts';
import { bilingual, items, modelRef, ofStep, safeCode, stepKey, tolerant } from '../../fact-forms/forms.ts';

const mode = oneOf(ASSISTANT_RUN_MODEL_POLICY_MODES);
const effortTier = orNull(oneOf(ASSISTANT_RUN_MODEL_EFFORT_TIERS));
const capability = oneOf(ASSISTANT_RUN_MODEL_CAPABILITY_STATES);
export const modelPolicyRef = like(MODEL_POLICY_REF);

const role = oneOf(ASSISTANT_RUN_MODEL_CALL_ROLES);
export const stepAttempt = int(1, 9_999);

/** What the model is called for at this step: the steps that every plan has are named by their keys. */
export const assistantRunModelCallRoleOf = (key: string | null): AssistantRunModelCallRole | null =>
  key === null ? null : (role(key) ?? 'execute');

export const assistantRunModelCallRoleFromPayload = (
  value: unknown,
  key: string | null,
): AssistantRunModelCallRole | null => role(value) ?? assistantRunModelCallRoleOf(key);

const policy = to(
  record({
    mode,
    policyRef: orNull(modelPolicyRef),
    candidates: items(modelRef, { keep: 8 }),
    maxPricePerMillionUsd: orNull(where(number(0), price => price > 0)),
    data: orNull(record({ denyDataCollection: bool, zeroDataRetention: bool })),
  }),
  // Where the model is fixed, no other may stand in.
  it => (it.mode === 'fixed' ? { ...it, candidates: [] } : it),
);

const auxiliary = record({
  kind: oneOf(ASSISTANT_RUN_AUXILIARY_KINDS),
  runsOn: oneOf(['device', 'core']),
  model: orNull(modelRef),
});

const policySnapshot = where(
  record({
    source: oneOf(ASSISTANT_RUN_MODEL_SNAPSHOT_SOURCES),
    modelId: nullable(modelRef),
    effortTier,
    effortSupported: orNull(self(it => (effortTier(it.effortTier) === null ? undefined : bool(it.effortSupported)))),
    policy: self(it => policy(it)),
    capability: orNull(capability),
    inheritedFromRunId: orNull(like(ID_FORMS.runId)),
    auxiliary: items(auxiliary, { keep: 8 }),
  }),
  it => (it.modelId === null) === (it.source === 'core_auto'),
);
export type AssistantRunModelPolicySnapshot = Read<typeof policySnapshot>;

const snapshotStep = to(record({ snapshot: policySnapshot, localizedDetail: orNull(bilingual(240)) }), it => ({
  ...it.snapshot,
  localizedDetail: it.localizedDetail,
}));

const isAnswerCall = (payload: Record<string, unknown>) => payload.phase === 'provider';
const keyOf = (payload: Record<string, unknown>) => stepKey(payload.stepKey) ?? null;
/** The chat's own answer is no step of a task; every other call is one. */
const calledRightly = where(object, payload =>
  isAnswerCall(payload) ? (payload.taskId ?? null) === null : payload.taskId !== null && keyOf(payload) !== null,
);
const modelUsed = where(
  record({
    stepKey: orNull(stepKey),
    role: self<AssistantRunModelCallRole>(payload =>
      isAnswerCall(payload)
        ? 'answer'
        : (assistantRunModelCallRoleFromPayload(payload.role, keyOf(payload)) ?? undefined),
    ),
    stepAttempt: orNull(stepAttempt),
    requested: nullable(modelRef),
    used: modelRef,
    usedProvider: orNull(safeCode),
    effortApplied: effortTier,
    substituted: bool,
    policyRef: orNull(modelPolicyRef),
    capability,
  }),
  it => !it.substituted || it.policyRef !== null,
);

/** What a step needs of a model, or what a model has. */
const needs = (contextKey: string) =>
  record({
    inputModalities: orNull(readable(like(/^[a-z]{1,16}$/), { keep: 8 })),
    contextTokens: orNull(from(contextKey, int(0, 100_000_000))),
    tools: orNull(bool),
    structuredOutput: orNull(bool),
  });

/** The role of the step that the payload names. */
export const roleOfStep: Reader<AssistantRunModelCallRole | null> = orNull(
  self(payload => assistantRunModelCallRoleOf(keyOf(payload)) ?? undefined),
);

const stepBlocked = where(
  record({
    stepKey: orNull(stepKey),
    role: roleOfStep,
    purpose: orNull(safeCode),
    model: modelRef,
    mode,
    substitution: oneOf(ASSISTANT_RUN_MODEL_STEP_BLOCKED_SUBSTITUTION),
    reasonCode: safeCode,
    required: orNull(needs('contextTokens')),
    actual: orNull(needs('contextWindowTokens')),
    localizedDetail: orNull(bilingual(240)),
  }),
  it => (it.substitution === 'not_allowed') === (it.mode === 'fixed'),
);

export const readAssistantRunModelPolicySnapshot = tolerant(policySnapshot);
export const readAssistantRunModelSnapshotPayload = tolerant(
  ofStep(ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID, snapshotStep),
);
export const readAssistantRunStepModelUsedPayload = tolerant(
  ofStep(ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID, to(calledRightly, modelUsed)),
);
export const readAssistantRunModelStepBlockedPayload = tolerant(
  ofStep(ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID, stepBlocked),
);
