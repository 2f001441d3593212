import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import { PINNED_PROVIDER_STEP_IDS, ROUTE_STARTED_STEP_ID } from '../../core-contracts/assistant-run/events.ts';
import {
  ASSISTANT_RUN_STATUSES,
  ASSISTANT_RUN_TERMINAL_EVENTS,
  type AssistantRunStatus,
  type AssistantRunTerminalEventType,
} from '../../core-contracts/assistant-run/values.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { AssistantRunStateConflictError } from './assistantRunErrors.ts';

const terminalStatuses: ReadonlySet<unknown> = new Set(Object.values(ASSISTANT_RUN_TERMINAL_EVENTS));
const providerSteps: ReadonlySet<unknown> = new Set(PINNED_PROVIDER_STEP_IDS);

export const isAssistantRunTerminalStatusV1 = (status: unknown): boolean => terminalStatuses.has(status);

export const isAssistantRunTerminalEventType = (type: unknown): type is AssistantRunTerminalEventType =>
  typeof type === 'string' && Object.hasOwn(ASSISTANT_RUN_TERMINAL_EVENTS, type);

/** True when the event is one of the four that end a run. */
export const isTerminalEvent = (event: unknown): boolean =>
  isRecord(event) && isAssistantRunTerminalEventType(event.type);

/**
 * A fact as the status rules take it. They know only the routes of the pinned contract: a fact of a newer route is
 * given in its canonical form, and observations are not given at all.
 */
export interface StatusFact {
  type: string;
  payload: Readonly<JsonRecord>;
}

/** The status that a fact brings about, null when it brings none. */
export function assistantRunStatusOf({ type, payload }: StatusFact): AssistantRunStatus | null {
  if (isAssistantRunTerminalEventType(type)) return ASSISTANT_RUN_TERMINAL_EVENTS[type];
  if (type === 'run_created') return 'queued';
  if (type === 'route_decision') return 'routed';
  if (type !== PROGRESS_STEP_EVENT) return null;
  const stepId = own(payload, 'stepId');
  if (stepId === ROUTE_STARTED_STEP_ID) return 'route_deciding';
  return providerSteps.has(stepId) ? 'executing' : null;
}

const place = (status: AssistantRunStatus | null) => (status === null ? -1 : ASSISTANT_RUN_STATUSES.indexOf(status));

/** The status after a fact of a whole replay, where each step has to follow the one before it. */
export function reduceAssistantRunStatusV1(
  status: AssistantRunStatus | null,
  fact: StatusFact,
): AssistantRunStatus | null {
  if (isAssistantRunTerminalStatusV1(status)) return status;
  const next = assistantRunStatusOf(fact);
  const follows =
    next === null
      ? fact.type !== PROGRESS_STEP_EVENT && (!fact.type.startsWith('artifact_') || status === 'executing')
      : place(next) === place(status) + 1 || (status !== null && isAssistantRunTerminalStatusV1(next));
  if (!follows) throw new AssistantRunStateConflictError('Assistant run fact does not follow the status of its run.');
  return next ?? status;
}

/** The status after a fact of a live stream, which may repeat what a snapshot said before: it only moves forward. */
export function advanceAssistantRunStatus(
  status: AssistantRunStatus | null,
  fact: StatusFact,
): AssistantRunStatus | null {
  const next = assistantRunStatusOf(fact);
  return next === null || isAssistantRunTerminalStatusV1(status) || place(next) <= place(status) ? status : next;
}
