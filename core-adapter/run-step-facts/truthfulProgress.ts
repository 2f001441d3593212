/** Reads the steps in which Core says honestly where a run stands, and rebuilds each from what was read. */
import {
  ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID,
  ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID,
  ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID,
  ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID,
  ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID,
  ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_STEP_ID,
} from '../../core-contracts/conversation-facts/stepIds.ts';
import {
  ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID,
  ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID,
} from '../../core-contracts/run-step-facts/previewService.ts';
import { ifReads, isRecord, type JsonRecord, record } from '../../shared/reading/read.ts';
import { code, is } from '../../shared/reading/values.ts';
import {
  ASSISTANT_RUN_AT2_STEP_IDS,
  keptAssistantRunAt2Payload,
} from '../conversation-facts/context/assistantRunAttachmentTaskFacts.ts';
import { readAssistantRunCloudParseConsentRequired } from '../conversation-facts/context/cloudParseConsent.ts';
import {
  readAssistantRunBackgroundTaskControlPayload,
  readAssistantRunModelCallRetriedPayload,
} from '../conversation-facts/progress/assistantRunProgressReceipts.ts';
import {
  readAssistantRunModelSubstitutedPayload,
  readAssistantRunProgressStalledPayload,
  readAssistantRunRecoveryLinkedPayload,
} from '../conversation-facts/progress/progressFacts.ts';
import {
  readAssistantRunWaitingUserClearedPayload,
  readAssistantRunWaitingUserPayload,
  waitingPhase,
} from '../conversation-facts/progress/waitingUser.ts';
import { stepOrder, timelineOrder } from '../conversation-facts/timeline/runTimelineFacts.ts';
import { fullTime, taskId } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';
import { keptAssistantRunPreviewServicePayload } from './previewServiceFacts.ts';

export * from '../../core-contracts/conversation-facts/truthfulProgress.ts';
export * from '../conversation-facts/progress/progressFacts.ts';
export * from '../conversation-facts/progress/waitingUser.ts';
export { envelopeOf } from '../fact-forms/forms.ts';

const base = record({
  modelProfileId: ifReads(code(120)),
  provider: ifReads(code(80)),
  order: ifReads(stepOrder),
  eventSeq: ifReads(is(0)),
  taskId: ifReads(taskId),
  timeline: ifReads(timelineOrder),
});

/** What these steps carry besides their own facts. */
export const truthfulProgressBase = (payload: JsonRecord, phase = 'agent') => ({ phase, ...base(payload) });

type Rebuild = (payload: JsonRecord) => JsonRecord | null;

/** The step's fixed keys, then what was read of its fact; a later key takes the place of an earlier one. */
const rebuilt =
  <Fact extends object>(
    safeCode: string,
    read: (payload: JsonRecord) => Fact | null,
    status?: 'waiting' | 'completed',
    phase: (fact: Fact, payload: JsonRecord) => string = () => 'agent',
  ): Rebuild =>
  payload => {
    const fact = read(payload);
    const { stepId } = payload;
    return (
      fact && {
        ...truthfulProgressBase(payload, phase(fact, payload)),
        stepId,
        ...(status && { status }),
        safeCode,
        ...fact,
      }
    );
  };

const control: Rebuild = payload => {
  const fact = readAssistantRunBackgroundTaskControlPayload(payload);
  const { stepId, order, eventSeq } = payload;
  return (
    fact && {
      phase: 'context',
      stepId,
      safeCode: 'background_task_control',
      ...(order === 0 && { order }),
      ...(eventSeq === 0 && { eventSeq }),
      ...fact,
    }
  );
};

const attachmentTask: Rebuild = payload => {
  const kept = keptAssistantRunAt2Payload(payload);
  const { stepId, phase, status } = payload;
  // The phase alone tells the model of the chat's own answer from that of a step, so it must outlast this reading.
  const own = phase === 'tool' || (phase === 'provider' && stepId === ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID);
  return (
    kept && {
      ...kept,
      ...truthfulProgressBase(payload, own ? phase : 'agent'),
      status: status === 'failed' || status === 'waiting' ? status : 'completed',
    }
  );
};

const previewService: Rebuild = payload => {
  const kept = keptAssistantRunPreviewServicePayload(payload);
  return kept && { ...kept, ...truthfulProgressBase(payload, 'tool'), status: 'completed' };
};

const STEPS = {
  [ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID]: rebuilt(
    'run_progress_stalled',
    readAssistantRunProgressStalledPayload,
    'waiting',
  ),
  [ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID]: rebuilt(
    'recovery_linked',
    readAssistantRunRecoveryLinkedPayload,
    'completed',
  ),
  [ASSISTANT_RUN_WAITING_USER_STEP_ID]: rebuilt(
    'run_waiting_user',
    readAssistantRunWaitingUserPayload,
    'waiting',
    waitingPhase,
  ),
  [ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID]: rebuilt(
    'run_waiting_user_cleared',
    readAssistantRunWaitingUserClearedPayload,
    'completed',
    waitingPhase,
  ),
  [ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID]: rebuilt(
    'attachment_cloud_parse_consent_required',
    readAssistantRunCloudParseConsentRequired,
    'waiting',
    () => 'tool',
  ),
  [ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID]: rebuilt(
    'run_model_substituted',
    readAssistantRunModelSubstitutedPayload,
    undefined,
    (_, { phase }) => (phase === 'provider' ? phase : 'agent'),
  ),
  [ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID]: rebuilt(
    'model_call_retried',
    readAssistantRunModelCallRetriedPayload,
    'completed',
  ),
  [ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID]: control,
  [ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID]: previewService,
  [ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID]: previewService,
};
const rebuilds = new Map<unknown, Rebuild>([
  ...Object.entries(STEPS),
  ...ASSISTANT_RUN_AT2_STEP_IDS.map((stepId): [string, Rebuild] => [stepId, attachmentTask]),
]);

/** Such an event that does not read is ignored, and never costs the run. */
export const parseAssistantRunTruthfulProgressEvent = observation({
  stepIds: [...(Object.keys(STEPS) as (keyof typeof STEPS)[]), ...ASSISTANT_RUN_AT2_STEP_IDS],
  keys: 'open',
  time: fullTime,
  payload: (payload): JsonRecord | undefined =>
    (isRecord(payload) && rebuilds.get(payload.stepId)?.(payload)) || undefined,
  result: 'rebuilt',
});
