/** What the agent concluded about a step that did not go well, and how often it may. */
import {
  ifReads,
  isRecord,
  type JsonRecord,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
  self,
} from '../../../shared/reading/read.ts';
import { int, is, object, oneOf, text } from '../../../shared/reading/values.ts';
import {
  ASSISTANT_RUN_AGENT_REFLECTION_DECISIONS,
  ASSISTANT_RUN_AGENT_REFLECTION_REASON_CODES,
  ASSISTANT_RUN_AGENT_REFLECTION_TRIGGERS,
} from '../../run-step-facts/agent-task/agentTask.ts';
import {
  ASSISTANT_RUN_AGENT_REFLECTION_LIMITS,
  ASSISTANT_RUN_AGENT_REFLECTION_ORDINAL_MAX,
  ASSISTANT_RUN_AGENT_REFLECTION_STALL_KINDS,
} from '../../run-step-facts/agent-task/agentTaskSteps.ts';
import { counted, runnerCode, shownLine } from '../forms.ts';
import { stepKey } from './agentRunFacts.ts';

export const AGENT_REFLECTION_V1_TRIGGERS = ASSISTANT_RUN_AGENT_REFLECTION_TRIGGERS;
export const AGENT_REFLECTION_V1_DECISIONS = ASSISTANT_RUN_AGENT_REFLECTION_DECISIONS;
export const AGENT_REFLECTION_V1_REASON_CODES = ASSISTANT_RUN_AGENT_REFLECTION_REASON_CODES;
export const AGENT_REFLECTION_V1_STALL_KINDS = ASSISTANT_RUN_AGENT_REFLECTION_STALL_KINDS;
export const AGENT_REFLECTION_V1_ORDINAL_MAX = ASSISTANT_RUN_AGENT_REFLECTION_ORDINAL_MAX;
/** `reasonChars` and `newSteps` are assumed. */
export const AGENT_REFLECTION_V1_LIMITS = {
  ...ASSISTANT_RUN_AGENT_REFLECTION_LIMITS,
  reasonChars: 1_000,
  newSteps: 16,
  answerChars: 4_000,
} as const;
export const AGENT_RUN_CLARIFICATION_V1_EXPECTED_ANSWERS = ['text', 'choice'] as const;
const limits = AGENT_REFLECTION_V1_LIMITS;

// Words that Core adds later still tell of the reflection, as in the events of a chat.
const base = record({
  stepKey,
  attempt: counted(1, 9_999),
  trigger: runnerCode,
  decision: runnerCode,
  reasonCode: runnerCode,
  failureCode: orNull(runnerCode),
});
export const reflectionBase = orNull(base);

const noQuota = record({
  ordinal: ifReads(counted(1, AGENT_REFLECTION_V1_ORDINAL_MAX)),
  unlimited: ifReads(is(true)),
  budgetNotice: ifReads(is(true)),
  stall: ifReads(oneOf(AGENT_REFLECTION_V1_STALL_KINDS)),
});
/** For a run that may reflect as often as it needs. */
export const reflectionNoQuotaFields = (value: unknown): Read<typeof noQuota> => noQuota(object(value) ?? {}) ?? {};

const command = record({
  command: self(check => text(400, 0)(own(check, 'command'))?.replace(/[\u0000-\u001f\u007f]/g, ' ') ?? null),
});
const checks = readable((check: unknown) => command(object(check) ?? {}), { look: 16 });

export interface ChecksReplaced {
  from: { command: string | null }[];
  to: { command: string | null }[];
}
export function reflectedChecksReplaced(value: unknown): ChecksReplaced | null {
  if (!isRecord(value)) return null;
  const to = checks(own(value, 'to')) ?? [];
  return to.length > 0 ? { from: checks(own(value, 'from')) ?? [], to } : null;
}

const choiceList = readable(shownLine(limits.choiceChars), { keep: limits.choices });
const question = shownLine(limits.questionChars);
type ExpectedAnswer = (typeof AGENT_RUN_CLARIFICATION_V1_EXPECTED_ANSWERS)[number];

export interface AskedQuestion {
  question: string | null;
  expectedAnswer: ExpectedAnswer | null;
  choices: string[];
}
/** Without a readable choice the person answers in their own words. */
export function askedQuestion(asked: JsonRecord): AskedQuestion & { expectedAnswer: ExpectedAnswer } {
  const choices = own(asked, 'expectedAnswer') === 'choice' ? (choiceList(own(asked, 'choices')) ?? []) : [];
  return {
    question: question(own(asked, 'question')) ?? null,
    expectedAnswer: choices.length > 0 ? 'choice' : 'text',
    choices,
  };
}
const NO_QUESTION: AskedQuestion = { question: null, expectedAnswer: null, choices: [] };

export interface AgentReflection extends Read<typeof base>, AskedQuestion, Partial<Read<typeof noQuota>> {
  seq: number | null;
  reason: string | null;
  newSteps: { stepKey: string | null; title: string }[];
  answered: boolean;
  checksReplaced?: ChecksReplaced;
  exhausted?: {
    usedForStep: number;
    maxPerStep: number;
    usedForRun: number;
    maxPerRun: number;
    exhaustedBy: 'step' | 'run';
  };
}
export interface ReflectionBudget {
  usedForRun: number;
  maxPerRun: number;
  unlimited?: true;
  ordinal?: number;
}

const reason = shownLine(limits.reasonChars);
const title = shownLine(200);
const newSteps = (steps: unknown, key: Reader<string>) =>
  readable(record({ stepKey: orNull(key), title }), { keep: limits.newSteps })(steps) ?? [];
const noKey: Reader<string> = () => undefined;

/** Of the list in the Runner's answer about a run. */
export function sanitizeLocalAgentReflectionRow(value: unknown): AgentReflection | null {
  const facts = base(value);
  if (!facts || !isRecord(value)) return null;
  const asks = facts.decision === 'ask_user';
  const { stall, budgetNotice } = reflectionNoQuotaFields(value);
  return {
    ...facts,
    seq: counted(1)(own(value, 'seq')) ?? null,
    reason: reason(own(value, 'reason')) ?? null,
    newSteps: newSteps(own(value, 'newSteps'), noKey),
    ...(asks ? askedQuestion(value) : NO_QUESTION),
    answered: asks && [own(value, 'answeredAt'), own(value, 'answer')].some(sent => text()(sent) !== undefined),
    ...(stall && { stall }),
    ...(budgetNotice && { budgetNotice }),
  };
}

const used = int(0, 64);

/** Of a row of the ledger: Core's half has the facts and counts, the other the words that stay on this device. */
export function sanitizeAgentStepReflectedEvent(
  core: unknown,
  local: unknown,
): { reflection: AgentReflection; budget: ReflectionBudget | null } | null {
  const facts = base(core);
  if (!facts || !isRecord(core)) return null;
  const kept = object(local) ?? {};
  const counters = object(own(core, 'reflections')) ?? {};
  const free = reflectionNoQuotaFields(counters);
  const [usedForRun, maxPerRun, usedForStep, maxPerStep] = ['usedForRun', 'maxPerRun', 'usedForStep', 'maxPerStep'].map(
    key => used(own(counters, key)),
  );
  const exhaustedBy = oneOf(['step', 'run'])(own(counters, 'exhaustedBy'));
  const hasRun = usedForRun !== undefined && maxPerRun !== undefined;
  const hasStep = usedForStep !== undefined && maxPerStep !== undefined;
  const checksReplaced = reflectedChecksReplaced(own(core, 'checksReplaced'));
  const { unlimited, ordinal } = free;
  return {
    reflection: {
      ...facts,
      seq: null,
      reason: reason(own(core, 'reason')) ?? reason(own(kept, 'reason')) ?? null,
      newSteps: newSteps(own(core, 'newSteps'), stepKey),
      ...(facts.decision === 'ask_user' ? askedQuestion(kept) : NO_QUESTION),
      answered: false,
      ...(checksReplaced && { checksReplaced }),
      ...(exhaustedBy &&
        hasRun &&
        hasStep && { exhausted: { usedForStep, maxPerStep, usedForRun, maxPerRun, exhaustedBy } }),
      ...free,
    },
    budget: hasRun
      ? { usedForRun, maxPerRun, ...(unlimited && ordinal !== undefined && { unlimited, ordinal }) }
      : null,
  };
}
