/**
 * Parts that a newer Core adds to the facts that end a reply or a run. Each function takes its own keys off and reads
 * them, so that the pinned contract reads the rest and the caller can put back what read.
 */
import { ASSISTANT_RUN_ERROR_KEYS } from '../../core-contracts/assistant-run/terminal.ts';
import { RUN_CANCEL_SOURCE } from '../../core-contracts/run-stream/values.ts';
import { withhold } from '../../shared/reading/pinned.ts';
import {
  either,
  exact,
  ifReads,
  isRecord,
  type JsonRecord,
  map,
  optional,
  orNull,
  type Read,
  type Reader,
  record,
} from '../../shared/reading/read.ts';
import { bool, canonical, code, count, is, like, object, text } from '../../shared/reading/values.ts';
import { reportIgnoredFact } from './assistantRunDiagnostics.ts';
import { isTerminalEvent } from './assistantRunStatus.ts';

type Facts = Readonly<Record<string, Reader<unknown>>>;

/** The payload of a fact that ends a run; null for any other event. */
export const terminalPayload = (event: unknown): JsonRecord | null =>
  isTerminalEvent(event) && isRecord((event as JsonRecord).payload)
    ? ((event as JsonRecord).payload as JsonRecord)
    : null;

export const withPayload = <Event>(event: Event, payload: object): Event => ({ ...event, payload });

const payloadOf = (event: unknown, type: string): JsonRecord | null =>
  isRecord(event) && event.type === type && isRecord(event.payload) ? event.payload : null;

const hasAny = (payload: JsonRecord | null, facts: Facts): boolean =>
  payload !== null && Object.keys(facts).some(key => Object.hasOwn(payload, key));

// What went wrong with a run.

const pinnedErrorKeys: ReadonlySet<string> = new Set(ASSISTANT_RUN_ERROR_KEYS);

const failureKeys = (event: unknown): string[] => {
  const error = terminalPayload(event)?.error;
  return isRecord(error) ? Object.keys(error).filter(key => !pinnedErrorKeys.has(key)) : [];
};

export const hasAssistantRunFailureFacts = (event: unknown): boolean => failureKeys(event).length > 0;

export function withholdAssistantRunFailureFacts<Event>(event: Event): { event: Event; failure?: JsonRecord } {
  const keys = failureKeys(event);
  if (keys.length === 0) return { event };
  const payload = terminalPayload(event)!;
  const rest = { ...(payload.error as JsonRecord) };
  const failure = Object.fromEntries(keys.map(key => [key, rest[key]]));
  for (const key of keys) delete rest[key];
  return { event: withPayload(event, { ...payload, error: rest }), failure };
}

export function restoreAssistantRunFailureFacts<Event>(parsed: Event, failure: JsonRecord | undefined): Event {
  const payload = terminalPayload(parsed);
  if (!payload || !failure) return parsed;
  return withPayload(parsed, { ...payload, error: { ...(payload.error as JsonRecord), ...failure } });
}

// Who stopped a run.

const cancelled = { source: like(RUN_CANCEL_SOURCE), cancelSource: code(64) };
export type AssistantRunCancelledExtras = { source?: string; cancelSource?: string };

export const hasAssistantRunCancelledExtras = (event: unknown): boolean =>
  hasAny(payloadOf(event, 'run_cancelled'), cancelled);

export function withholdAssistantRunCancelledExtras<Event>(event: Event): {
  event: Event;
  extras: AssistantRunCancelledExtras | null;
} {
  const payload = payloadOf(event, 'run_cancelled');
  if (!payload || !hasAny(payload, cancelled)) return { event, extras: null };
  const { rest, held } = withhold(payload, cancelled);
  return { event: withPayload(event, rest), extras: held };
}

// How far the work of a run got.

const readCoverage = map(code(64), either(count, bool, code(120), is(null)), 16);
/** How much of what a run was given it read. */
export const readAssistantRunReadCoverage = orNull(readCoverage);

const completionFacts = record({
  execution: code(120),
  delivery: code(120),
  verification: code(120),
  coverage: ifReads(readCoverage),
});
export type AssistantAgentCompletionFacts = Read<typeof completionFacts>;
export const readAssistantAgentCompletionFacts = orNull(completionFacts);

/** What decided the state that a run ended in. */
export const readAssistantRunStateInputs = orNull(
  exact({ modelOutcome: optional(code(120)), verificationUnavailable: optional(is(true)) }),
);

const completion = { completionFacts, completionCounts: map(code(64), count, 32), runState: object };

export const hasAssistantRunTerminalCompletion = (event: unknown): boolean =>
  hasAny(terminalPayload(event), completion);

export function withholdAssistantRunTerminalCompletion<Event>(event: Event): {
  event: Event;
  completionFacts?: AssistantAgentCompletionFacts;
  completionCounts?: Record<string, number>;
  runState?: JsonRecord;
  dropped?: true;
} {
  const payload = terminalPayload(event);
  if (!payload || !hasAny(payload, completion)) return { event };
  const { rest, held, dropped } = withhold(payload, completion);
  return { event: withPayload(event, rest), ...held, ...(dropped.length > 0 ? { dropped: true } : {}) };
}

// What the user may do next.

const bindFolder = record({
  projectId: orNull(canonical(120)),
  name: orNull(text(200)),
  reason: orNull(code(120)),
  resumeRunId: orNull(canonical(512)),
});
export type AssistantRunBindFolderNeed = Read<typeof bindFolder>;
/** A run's need to have a folder of this computer bound. */
export const readAssistantRunBindFolderNeed = orNull(bindFolder);

const FOLLOW_UPS = 'followUps'; // assumed
const followUp = record({ id: code(120), text: text(2_000) });
export type AssistantRunFollowUp = Read<typeof followUp>;

const contentDone = (event: unknown): JsonRecord | null => {
  const payload = payloadOf(event, 'assistant_content_done');
  return payload && Object.hasOwn(payload, FOLLOW_UPS) ? payload : null;
};

export const hasAssistantContentDoneFollowUps = (event: unknown): boolean => contentDone(event) !== null;

export function withholdAssistantContentDoneFollowUps<Event>(event: Event): {
  event: Event;
  followUps?: AssistantRunFollowUp[];
} {
  const payload = contentDone(event);
  if (!payload) return { event };
  const { [FOLLOW_UPS]: sent, ...rest } = payload;
  const items = Array.isArray(sent) ? sent : [sent];
  const followUps = items.map(item => followUp(item)).filter(item => item !== undefined);
  if (followUps.length < items.length) reportIgnoredFact(event, 'unknown_follow_up');
  return { event: withPayload(event, rest), ...(followUps.length > 0 ? { followUps } : {}) };
}
