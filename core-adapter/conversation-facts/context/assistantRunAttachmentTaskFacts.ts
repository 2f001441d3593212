/** The six facts of a run that works with chosen models and attached documents. */
import {
  ASSISTANT_RUN_CONCLUSION_VERIFIED_KEYS,
  ASSISTANT_RUN_DOCUMENT_PARSED_KEYS,
  ASSISTANT_RUN_MODEL_SNAPSHOT_KEYS,
  ASSISTANT_RUN_MODEL_STEP_BLOCKED_KEYS,
  ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_KEYS,
  ASSISTANT_RUN_STEP_MODEL_USED_KEYS,
} from '../../../core-contracts/conversation-facts/attachmentTask.ts';
import {
  ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID,
  ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID,
  ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID,
  ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID,
  ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { keptKeys } from '../../fact-forms/forms.ts';
import {
  readAssistantRunModelSnapshotPayload,
  readAssistantRunModelStepBlockedPayload,
  readAssistantRunStepModelUsedPayload,
} from './assistantRunModelFacts.ts';
import {
  readAssistantRunConclusionVerifiedPayload,
  readAssistantRunDocumentParsedPayload,
  readAssistantRunRequestIncludedSourcesPayload,
} from './assistantRunSourceFacts.ts';

export * from '../../../core-contracts/conversation-facts/attachmentTask.ts';
export {
  ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID,
  ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID,
  ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID,
  ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID,
  ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
export {
  type AssistantRunModelPolicySnapshot,
  assistantRunModelCallRoleFromPayload,
  assistantRunModelCallRoleOf,
  readAssistantRunModelPolicySnapshot,
  readAssistantRunModelSnapshotPayload,
  readAssistantRunModelStepBlockedPayload,
  readAssistantRunStepModelUsedPayload,
} from './assistantRunModelFacts.ts';
export {
  type AssistantRunParsedSource,
  parseAssistantRunEvidenceId,
  readAssistantRunConclusionVerifiedPayload,
  readAssistantRunDocumentParsedPayload,
  readAssistantRunRequestIncludedSourcesPayload,
} from './assistantRunSourceFacts.ts';

const FACTS = {
  [ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID]: {
    safeCode: 'run_model_snapshot',
    read: readAssistantRunModelSnapshotPayload,
    keys: ASSISTANT_RUN_MODEL_SNAPSHOT_KEYS,
  },
  [ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID]: {
    safeCode: 'step_model_used',
    read: readAssistantRunStepModelUsedPayload,
    keys: ASSISTANT_RUN_STEP_MODEL_USED_KEYS,
  },
  [ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID]: {
    safeCode: 'run_model_step_blocked',
    read: readAssistantRunModelStepBlockedPayload,
    keys: ASSISTANT_RUN_MODEL_STEP_BLOCKED_KEYS,
  },
  [ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID]: {
    safeCode: 'document_parsed',
    read: readAssistantRunDocumentParsedPayload,
    keys: ASSISTANT_RUN_DOCUMENT_PARSED_KEYS,
  },
  [ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID]: {
    safeCode: 'request_included_sources',
    read: readAssistantRunRequestIncludedSourcesPayload,
    keys: ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_KEYS,
  },
  [ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID]: {
    safeCode: 'conclusion_verified_against_source',
    read: readAssistantRunConclusionVerifiedPayload,
    keys: ASSISTANT_RUN_CONCLUSION_VERIFIED_KEYS,
  },
} as const;

type Facts = typeof FACTS;
type StepId = keyof Facts;
export type AssistantRunAt2Fact = {
  [Id in StepId]: { stepId: Id; safeCode: Facts[Id]['safeCode'] } & NonNullable<ReturnType<Facts[Id]['read']>>;
}[StepId];

export const ASSISTANT_RUN_AT2_STEP_IDS = Object.keys(FACTS) as StepId[];

export const isAssistantRunAt2StepId = (stepId: unknown): stepId is StepId =>
  typeof stepId === 'string' && Object.hasOwn(FACTS, stepId);

/** One of the six facts as it is shown. */
export function readAssistantRunAt2Fact(payload: unknown): AssistantRunAt2Fact | null {
  if (!isRecord(payload) || !isAssistantRunAt2StepId(payload.stepId)) return null;
  const { stepId } = payload;
  const { safeCode, read } = FACTS[stepId];
  const fact = read(payload);
  return fact && ({ stepId, safeCode, ...fact } as AssistantRunAt2Fact);
}

/** What a run's state keeps of a fact that reads: Core's own values, not the read ones. */
export const keptAssistantRunAt2Payload = (payload: unknown): JsonRecord | null =>
  isRecord(payload) && readAssistantRunAt2Fact(payload)
    ? keptKeys(payload, FACTS[payload.stepId as StepId].keys)
    : null;
