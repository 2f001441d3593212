/** Steps that say which model worked for a run, what its calls used, and what a stopped run spent. */
import {
  ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID,
  ASSISTANT_RUN_MODEL_CALL_STEP_ID,
  ASSISTANT_RUN_MODEL_ROUTED_STEP_ID,
  ASSISTANT_RUN_TERMINAL_COST_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import { defaulted, from, orNull, type Read, record, self, variants } from '../../../shared/reading/read.ts';
import { bool, canonical, code, count, int, microUsd, oneOf } from '../../../shared/reading/values.ts';
import { duration, flag, ofStep, stepKey, taskId, tolerant } from '../../fact-forms/forms.ts';
import { observation } from '../../fact-forms/observation.ts';
import { stepInTimeline, stepOrder, stepTitle } from '../timeline/runTimelineFacts.ts';
import { stepAttempt } from './assistantRunModelFacts.ts';
import { modelCallId, readCostFactsV1 } from './costFacts.ts';

const DAY_MS = 86_400_000;
const tokens = orNull(count);

const call = record({
  callId: modelCallId,
  provider: orNull(code(80)),
  model: orNull(canonical(200)),
  outcome: orNull(code(64)),
  inputTokens: tokens,
  outputTokens: tokens,
  reasoningTokens: tokens,
  cachedInputTokens: tokens,
  costMicroUsd: orNull(microUsd),
  usageKnown: orNull(bool),
  durationMs: orNull(duration),
  firstByteMs: orNull(duration),
  providerAttempts: orNull(int(0, 16)),
  rateLimited: flag,
  retryAfterMs: orNull(int(0, DAY_MS)),
  failureCode: orNull(code(120)),
  costFacts: readCostFactsV1,
});

const modelCall = ofStep(
  ASSISTANT_RUN_MODEL_CALL_STEP_ID,
  record({
    status: oneOf(['completed', 'failed']),
    phase: oneOf(['agent', 'chat_answer']),
    taskId: defaulted(taskId, () => null),
    stepKey: orNull(stepKey),
    stepAttempt: orNull(stepAttempt),
    toolRound: orNull(int(1, 64)),
    order: orNull(stepOrder),
    call,
    localizedTitle: stepTitle,
    ...stepInTimeline,
  }),
);
export type AssistantRunModelCall = Read<typeof modelCall>;

const delegatedModel = canonical(160);
const delegation = variants('stepId', {
  [ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID]: record({
    kind: self((): 'image' => 'image'),
    model: from('delegate', delegatedModel),
  }),
  [ASSISTANT_RUN_MODEL_ROUTED_STEP_ID]: record({
    kind: self((): 'routed' => 'routed'),
    model: from('routed', delegatedModel),
  }),
});
export type AssistantRunModelDelegation = Read<typeof delegation>;

const terminalCost = ofStep(
  ASSISTANT_RUN_TERMINAL_COST_STEP_ID,
  record({
    reason: orNull(code(64)),
    spentMicroUsd: microUsd,
    inputTokens: tokens,
    outputTokens: tokens,
    usageKnown: orNull(bool),
    source: orNull(oneOf(['agent_task', 'device_run'])),
    ...stepInTimeline,
  }),
  'billing',
);
export type AssistantRunTerminalCost = Read<typeof terminalCost>;

export const readAssistantRunModelCall = tolerant(modelCall);
export const readAssistantRunModelDelegation = tolerant(delegation);
export const readAssistantRunTerminalCost = tolerant(terminalCost);

export const parseAssistantRunModelCallEvent = observation({
  stepIds: [ASSISTANT_RUN_MODEL_CALL_STEP_ID],
  payload: modelCall,
  result: 'same',
});
export const parseAssistantRunTerminalCostEvent = observation({
  stepIds: [ASSISTANT_RUN_TERMINAL_COST_STEP_ID],
  payload: terminalCost,
  result: 'same',
});
export const parseAssistantRunModelDelegationEvent = observation({
  stepIds: [ASSISTANT_RUN_MODEL_ROUTED_STEP_ID, ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID],
  payload: delegation,
  result: 'same',
});
