/**
 * The parts of which the facts of an agent's task are made. The checks that answer yes or no decide over a whole fact;
 * what the readers refuse is missing alone.
 */
import {
  ASSISTANT_AGENT_CHECKS_REPLACED_LIMITS,
  ASSISTANT_AGENT_MODEL_RETRY_CAUSES,
  ASSISTANT_AGENT_MODEL_RETRY_LIMITS,
  ASSISTANT_AGENT_STEP_KINDS,
  ASSISTANT_AGENT_STEP_LIMITS,
  ASSISTANT_AGENT_STEP_TOOL_STATS_LIMITS,
  ASSISTANT_AGENT_TASK_VERIFICATION_FAILED,
  ASSISTANT_AGENT_TOOL_TRANSPORTS,
  ASSISTANT_RUN_AGENT_PLAN_POSITION_MAX,
  ASSISTANT_RUN_AGENT_PLAN_PROGRESS_MAX,
  ASSISTANT_RUN_AGENT_REFLECTION_EXHAUSTED_BY,
  ASSISTANT_RUN_AGENT_REFLECTION_LIMITS,
  ASSISTANT_RUN_AGENT_REFLECTION_OBSERVATION_COUNT_MAX,
  ASSISTANT_RUN_AGENT_REFLECTION_OBSERVE_LIMITS,
  ASSISTANT_RUN_AGENT_REFLECTION_ORDINAL_MAX,
  ASSISTANT_RUN_AGENT_REFLECTION_STALL_KINDS,
} from '../../../core-contracts/run-step-facts/agent-task/agentTaskSteps.ts';
import {
  exact,
  ifReads,
  isRecord,
  list,
  nullable,
  optional,
  orNull,
  own,
  type Read,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, canonical, code, int, is, oneOf, text } from '../../../shared/reading/values.ts';
import { type Bilingual, CONTROL, digestOrLocalRevision, items, passes, stepKey } from '../../fact-forms/forms.ts';
import { readAssistantAgentVerificationGaps } from './agentNextActions.ts';

/** The trimmed text of one line; the empty text for anything else. */
function lineOf(value: unknown, max: number): string {
  const line = typeof value === 'string' ? value.trim() : '';
  return line.length <= max && !CONTROL.test(line) ? line : '';
}

/** One unreadable side drops the pair: half of it would leave a language without words. */
export function readLocalizedPairLenient(value: unknown, max: number): Bilingual | null {
  if (!isRecord(value)) return null;
  const pair = { zh: lineOf(value.zh, max), en: lineOf(value.en, max) };
  return pair.zh && pair.en ? pair : null;
}

const { ordinal, attempt, title } = ASSISTANT_AGENT_STEP_LIMITS;
export const STEP_REF = {
  stepKey,
  kind: oneOf(ASSISTANT_AGENT_STEP_KINDS),
  ordinal: int(0, ordinal),
  attempt: int(1, attempt),
  title: canonical(title),
  titleDigest: optional(digestOrLocalRevision),
};
export const stepRef = exact(STEP_REF);
export type AssistantAgentStepRef = Read<typeof stepRef>;
export const isStepRef = passes(stepRef);

const { questionChars, choices, choiceChars } = ASSISTANT_RUN_AGENT_REFLECTION_LIMITS;
export const CLARIFICATION = {
  question: nullable(text(questionChars)),
  questionDigest: digestOrLocalRevision,
  expectedAnswer: oneOf(['text', 'choice']),
  choices: list(text(choiceChars), choices),
};
export const clarification = exact(CLARIFICATION);
export type AssistantAgentClarification = Read<typeof clarification>;
export const isClarification = passes(clarification);

const noQuota = {
  ordinal: int(1, ASSISTANT_RUN_AGENT_REFLECTION_ORDINAL_MAX),
  unlimited: is(true),
  budgetNotice: is(true),
  stall: oneOf(ASSISTANT_RUN_AGENT_REFLECTION_STALL_KINDS),
};
export const validNoQuotaField = (key: string, value: unknown): boolean =>
  Object.hasOwn(noQuota, key) && passes(noQuota[key as keyof typeof noQuota])(value);

const observe = ASSISTANT_RUN_AGENT_REFLECTION_OBSERVE_LIMITS;
export const OBSERVATION_BUDGET = {
  used: int(0, observe.callsPerReflection),
  maxPerReflection: int(0, observe.callsPerReflection),
  bytes: int(0, observe.bytesPerReflection),
  maxBytes: int(0, observe.bytesPerReflection),
  usedForRun: int(0, observe.callsPerRun),
  maxPerRun: int(0, observe.callsPerRun),
};
const observationBudget = exact(OBSERVATION_BUDGET);
export const isReflectionObservationBudget = passes(observationBudget);

/** What may stand beside the counts. A value that is new to this build costs only itself. */
export const REFLECTION_EXTRAS = {
  exhaustedBy: optional(oneOf(ASSISTANT_RUN_AGENT_REFLECTION_EXHAUSTED_BY)),
  ordinal: optional(noQuota.ordinal),
  unlimited: optional(noQuota.unlimited),
  budgetNotice: optional(noQuota.budgetNotice),
  stall: optional(noQuota.stall),
};
export const REFLECTION_COUNTERS = {
  usedForStep: int(0, 16),
  maxPerStep: int(0, 16),
  usedForRun: int(0, 64),
  maxPerRun: int(0, 64),
  observations: optional(observationBudget),
  ...REFLECTION_EXTRAS,
};
export const reflectionCounters = exact(REFLECTION_COUNTERS);
export type AssistantAgentReflectionCounters = Read<typeof reflectionCounters>;
export const isReflectionCounters = passes(reflectionCounters);

export const REFLECTION_OBSERVATION = {
  tool: code(128),
  bytes: int(0, observe.bytesPerReflection),
  resultCode: code(128),
  count: ifReads(int(0, ASSISTANT_RUN_AGENT_REFLECTION_OBSERVATION_COUNT_MAX)),
};
export const reflectionObservation = record(REFLECTION_OBSERVATION);
export type AssistantAgentReflectionObservation = Read<typeof reflectionObservation>;
export const readAssistantAgentReflectionObservation = orNull(reflectionObservation);

const { checks, commandChars, cwdChars } = ASSISTANT_AGENT_CHECKS_REPLACED_LIMITS;
const checkRef = record({
  command: nullable(text(commandChars)),
  cwd: ifReads(text(cwdChars)),
  expectExit: int(0, 255),
});
export type AssistantAgentStepCheckRef = Read<typeof checkRef>;
export const readAssistantAgentStepCheckRef = orNull(checkRef);

const checkRefs = items(checkRef, { look: 16, keep: checks });
export const checksReplaced = where(record({ from: checkRefs, to: checkRefs }), side => side.to.length > 0);
export type AssistantAgentChecksReplaced = Read<typeof checksReplaced>;
export const readAssistantAgentChecksReplaced = orNull(checksReplaced);

const planned = int(0, ASSISTANT_RUN_AGENT_PLAN_PROGRESS_MAX);
const position = int(1, ASSISTANT_RUN_AGENT_PLAN_POSITION_MAX);
const planCounts = { plannedSteps: nullable(planned), completedSteps: planned, remainingSteps: nullable(planned) };
const isWithinPlan = ({ currentStep = 0, totalSteps = currentStep }: { currentStep?: number; totalSteps?: number }) =>
  currentStep <= totalSteps;

export const planProgress = to(
  exact({ ...planCounts, currentStep: ifReads(position), totalSteps: ifReads(position) }),
  plan => {
    if (isWithinPlan(plan)) return plan;
    const { currentStep: _, totalSteps: __, ...counts } = plan;
    return counts;
  },
);
export type AssistantAgentPlanProgress = Read<typeof planProgress>;
export const readAssistantAgentPlanProgress = orNull(planProgress);
export const isAssistantAgentPlanProgress = passes(
  where(exact({ ...planCounts, currentStep: optional(position), totalSteps: optional(position) }), isWithinPlan),
);

const rounds = int(0, ASSISTANT_AGENT_STEP_TOOL_STATS_LIMITS.rounds);
const calls = int(0, ASSISTANT_AGENT_STEP_TOOL_STATS_LIMITS.calls);
export const stepToolStats = record({
  toolTransport: oneOf(ASSISTANT_AGENT_TOOL_TRANSPORTS),
  modelRounds: rounds,
  nativeRounds: rounds,
  textRounds: rounds,
  toolCalls: calls,
  argumentErrors: calls,
});
export type AssistantAgentStepToolStats = Read<typeof stepToolStats>;
export const readAssistantAgentStepToolStats = orNull(stepToolStats);

const retries = int(1, ASSISTANT_AGENT_MODEL_RETRY_LIMITS.maxRetries);
export const modelRetry = where(
  exact({
    retry: retries,
    maxRetries: retries,
    retryInMs: nullable(int(0, ASSISTANT_AGENT_MODEL_RETRY_LIMITS.retryInMs)),
    cause: oneOf(ASSISTANT_AGENT_MODEL_RETRY_CAUSES),
    exhausted: bool,
  }),
  ({ retry, maxRetries, retryInMs, exhausted }) => retry <= maxRetries && exhausted === (retryInMs === null),
);
export type AssistantAgentModelRetry = Read<typeof modelRetry>;
export const readAssistantAgentModelRetry = orNull(modelRetry);

export interface AssistantAgentTaskVerification {
  failed: true;
  gaps: string[];
  title: Bilingual | null;
  detail: Bilingual | null;
}

/** What a task that ran did not prove; null for a task that did not end so. */
export function readAssistantAgentTaskVerification(value: unknown): AssistantAgentTaskVerification | null {
  if (!isRecord(value)) return null;
  const codes = [own(value, 'terminalCode'), own(value, 'safeCode')];
  if (!codes.includes(ASSISTANT_AGENT_TASK_VERIFICATION_FAILED)) return null;
  return {
    failed: true,
    gaps: readAssistantAgentVerificationGaps(value.verificationGaps),
    title: readLocalizedPairLenient(value.localizedTitle, 120),
    detail: readLocalizedPairLenient(value.localizedDetail, 400),
  };
}
