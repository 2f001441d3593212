/** A run of the agent on this computer as a page sees it, from the Runner and from Core. */
import { firstValue } from '../../../shared/reading/loose.ts';
import {
  defaulted,
  isRecord,
  type JsonRecord,
  nullable,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  readable,
  record,
} from '../../../shared/reading/read.ts';
import { bool, object } from '../../../shared/reading/values.ts';
import {
  counted,
  deviceNodeId,
  rootId,
  runnerCode,
  runnerId,
  runnerTime,
  shownLine,
  workspaceBindingId,
} from '../forms.ts';
import { type AgentCheckSemantics, localAgentCheckSemanticsFacts } from './agentChecks.ts';
import {
  LEDGER_ROWS,
  localAgentScreenshotOutcomes,
  type ScreenshotOutcome,
  sanitizeLocalAgentLeaseHold,
  stepKey,
} from './agentRunFacts.ts';
import { type ChatRef, chatRefOf } from './chatReference.ts';
import { type AgentRunClarification, openClarification, sanitizeAgentRunClarification } from './clarification.ts';
import { type LocalRunProcessView, sanitizeLocalRunProcessView } from './processOutput.ts';
import {
  type AgentReflection,
  type ReflectionBudget,
  reflectionNoQuotaFields,
  sanitizeLocalAgentReflectionRow,
} from './reflections.ts';
import { budgetFacts, decisionQuote } from './runDecision.ts';

export interface LocalAgentStep {
  stepKey: string;
  title: string | null;
  attempt: number | null;
  state: string | null;
  failureCode: string | null;
}

export interface LocalAgentRun extends Partial<ChatRef> {
  runId: string;
  rootId: string | null;
  /** "active", "paused", or how the run ended. */
  state: string;
  pauseReason: string | null;
  terminalCode: string | null;
  /** What the person asked for. */
  goal: string | null;
  startedAt: number | null;
  updatedAt: number;
  steps: LocalAgentStep[];
  reflections: AgentReflection[];
  reflectionBudget: ReflectionBudget | null;
  clarification: AgentRunClarification | null;
  leaseHold?: ReturnType<typeof sanitizeLocalAgentLeaseHold>;
  screenshots: ScreenshotOutcome[];
  checks: AgentCheckSemantics | null;
  /** Only for the person whose run it is: whoever reads this asks Core first. */
  processView: LocalRunProcessView | null;
}

/** Milliseconds, also of a written time. */
const instant: Reader<number> = value =>
  counted()(value) ?? (runnerTime(value) === undefined ? undefined : Date.parse(value as string));
const goal = shownLine(2_000);
const reflections = readable((row: unknown) => sanitizeLocalAgentReflectionRow(row) ?? undefined, {
  look: LEDGER_ROWS,
});
const stepRow: Reader<LocalAgentStep> = value => {
  if (!isRecord(value)) return undefined;
  const key = firstValue(value, 'stepKey', stepKey);
  return key === undefined
    ? undefined
    : {
        stepKey: key,
        title: firstValue(value, 'title', shownLine(200)) ?? null,
        attempt: firstValue(value, 'attempt', counted(1)) ?? null,
        state: firstValue(value, 'state lifecycle', runnerCode) ?? null,
        failureCode: firstValue(value, 'failureCode', runnerCode) ?? null,
      };
};

/** Of a row of `agent.list`, or of the answer to `agent.get`, whose run is written with underscores. */
export function sanitizeLocalAgentRun(value: unknown): LocalAgentRun | null {
  const answer = object(value) ?? {};
  const run = object(own(answer, 'run')) ?? answer;
  const given = <T>(names: string, read: Reader<T>): T | null => firstValue(run, names, read) ?? null;
  const runId = given('runId', runnerId);
  const state = given('state', runnerCode);
  if (runId === null || state === null) return null;
  const besides = (key: string) => own(answer, key) ?? own(run, key);
  const leaseHold = sanitizeLocalAgentLeaseHold(besides('leaseHold'));
  const asked = given('clarification', object);
  return {
    runId,
    rootId: given('rootId', rootId),
    state,
    pauseReason: given('pauseReason', runnerCode),
    terminalCode: given('terminalCode', runnerCode),
    goal: given('goal title', goal),
    startedAt: given('startedAt createdAt', instant),
    updatedAt: given('updatedAt', instant) ?? 0,
    ...chatRefOf(run),
    steps: readable(stepRow, { look: LEDGER_ROWS })(besides('steps')) ?? [],
    reflections: reflections(besides('reflections')) ?? [],
    reflectionBudget: budgetOf(given('reflectionBudget', object)),
    // The step may stand beside the question, as in the row that tells of the pause.
    clarification:
      asked && sanitizeAgentRunClarification(asked, firstValue(asked, 'stepKey', stepKey) ?? given('stepKey', stepKey)),
    ...(leaseHold !== undefined && { leaseHold }),
    screenshots: localAgentScreenshotOutcomes(besides('toolCalls')),
    checks: localAgentCheckSemanticsFacts(besides('steps'), besides('toolCalls')),
    processView: sanitizeLocalRunProcessView(besides('processView')),
  };
}

function budgetOf(sent: JsonRecord | null): ReflectionBudget | null {
  const usedForRun = sent && firstValue(sent, 'usedForRun', counted(0, 64));
  const maxPerRun = sent && firstValue(sent, 'maxPerRun', counted(0, 64));
  if (typeof usedForRun !== 'number' || typeof maxPerRun !== 'number') return null;
  const { unlimited, ordinal } = reflectionNoQuotaFields(sent);
  return { usedForRun, maxPerRun, ...(unlimited && ordinal !== undefined && { unlimited, ordinal }) };
}

export const isOpenRun = ({ state }: Pick<LocalAgentRun, 'state'>): boolean => state === 'active' || state === 'paused';

const maybe = <T>(read: Reader<T>): Reader<T | null> => defaulted(nullable(read), () => null);
const status = record({
  runId: runnerId,
  nodeId: deviceNodeId,
  workspaceBindingId: maybe(workspaceBindingId),
  /** How far Core has it: dispatched, running, paused, finished and the like. */
  phase: runnerCode,
  /** Whether the computer is connected to Core. */
  connected: or(bool, false),
  pauseReason: orNull(runnerCode),
  terminalCode: orNull(runnerCode),
  clarification: maybe(openClarification),
  budget: maybe(budgetFacts),
  decisionQuote: maybe(decisionQuote),
});
/** Core's own word on a run. An open question or a price that can't be read makes it unreadable as a whole. */
export type DeviceAgentRunStatus = Read<typeof status>;
/** Of Core's answer, which may hold the status under a key of its own. */
export const sanitizeDeviceAgentRunStatus = (value: unknown): DeviceAgentRunStatus | null => {
  const answer = object(value) ?? {};
  return status(object(own(answer, 'run')) ?? answer) ?? null; // assumed
};
