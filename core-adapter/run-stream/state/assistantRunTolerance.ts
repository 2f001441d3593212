/** What a run does with facts that nobody here can read: it keeps their place and passes over what they say. */

import { ADDITIVE_PROVIDER_STEP_IDS } from '../../../core-contracts/assistant-run/additiveRoutes.ts';
import { type DurableEnvelope, PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import {
  ASSISTANT_RUN_EVENT_TYPES,
  PINNED_PROVIDER_STEP_IDS,
  ROUTE_STARTED_STEP_ID,
} from '../../../core-contracts/assistant-run/events.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { isRecord, type JsonRecord, own, record } from '../../../shared/reading/read.ts';
import { canonical } from '../../../shared/reading/values.ts';
import { reportIgnoredFact } from '../../fact-forms/assistantRunDiagnostics.ts';
import { assistantRunDurableEnvelopeOf } from '../../fact-forms/assistantRunEnvelope.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { reportTimelineDiagnostic } from '../../fact-forms/timelineDiagnostics.ts';
import {
  isAssistantRunAgentTaskStepId,
  looksLikeAssistantRunAgentTaskStep,
} from '../../run-step-facts/agent-task/agentTaskFacts.ts';
import { assistantRunSurfaceEditStepId } from '../../run-step-facts/surfaceEditFacts.ts';
import { readersOf } from './eventReaders.ts';

export const ASSISTANT_RUN_IGNORED_EVENT_TYPE = 'brell_ignored_event';

/** An event of such a type is left to the pinned contract, which refuses it: a frame has no place in the ledger. */
export const KNOWN_TRANSPORT_TYPES: ReadonlySet<string> = new Set(Object.values(RUN_FRAME_TYPES));

/** Steps that move a run's status. One that does not read must fail the run instead of being passed over. */
export const KNOWN_PROGRESS_STEP_IDS: ReadonlySet<unknown> = new Set([
  ROUTE_STARTED_STEP_ID,
  ...PINNED_PROVIDER_STEP_IDS,
  ...ADDITIVE_PROVIDER_STEP_IDS,
]);

/** Why an event with a valid envelope is passed over; null when it is read here or by the pinned contract. */
export function ignoredReason(event: DurableEnvelope): string | null {
  const { type, payload } = event;
  if (type !== PROGRESS_STEP_EVENT) {
    const known = ASSISTANT_RUN_EVENT_TYPES.has(type) || KNOWN_TRANSPORT_TYPES.has(type);
    return known || readersOf(event).some(read => read(event)) ? null : 'unknown_event_type';
  }
  if (KNOWN_PROGRESS_STEP_IDS.has(own(payload, 'stepId'))) return null;
  const readers = readersOf(event);
  if (readers.some(read => read(event))) return null;
  // Other steps than those of an agent's task say that they are the agent's, too: they have readers of their own.
  const isOfOthers = readers.length > 0 && !isAssistantRunAgentTaskStepId(payload.stepId);
  if (!isOfOthers && looksLikeAssistantRunAgentTaskStep(event)) return 'unsupported_agent_step';
  return isOfOthers && assistantRunSurfaceEditStepId(event) === null
    ? 'unsupported_observation_step'
    : 'unknown_progress_step';
}

const words = record({ zh: canonical(400), en: canonical(400) });

/** What to show for a step that is new to this build. */
function displayOf({ fallbackText, localizedTitle }: JsonRecord): { zh: string; en: string } | null {
  const text = words(fallbackText);
  if (text) return text;
  const title = words(localizedTitle);
  return title ? { zh: `执行中 · ${title.zh}`, en: `Working · ${title.en}` } : null;
}

/** The neutral event in the place of a fact that nobody reads; null when the pinned contract has to read it. */
export function toleratedAssistantRunEvent(input: unknown): AssistantRunEvent | null {
  if (!isRecord(input) || typeof input.type !== 'string') return null;
  const event = assistantRunDurableEnvelopeOf(input, input.type);
  if (!event || event.type === ASSISTANT_RUN_IGNORED_EVENT_TYPE) return event;
  const reason = ignoredReason(event);
  if (reason === null) return null;
  const { runId, seq, payload } = event;
  const sentId = own(payload, 'stepId');
  const stepId = typeof sentId === 'string' ? sentId : null;
  reportIgnoredFact(event, reason);
  reportTimelineDiagnostic({
    event: stepId ?? event.type,
    reason,
    droppedKeys: Object.keys(payload),
    runId,
    stepId,
    seq,
  });
  const display = reason === 'unknown_progress_step' ? displayOf(payload) : null;
  return {
    ...event,
    type: ASSISTANT_RUN_IGNORED_EVENT_TYPE,
    payload: { originalType: event.type, stepId, reason, ...(display && { display }) },
  };
}
