/** Small facts that Core adds to a run while it works. */

import { CONTEXT_CALL_PHASES } from '../../../core-contracts/conversation-facts/contextBudget.ts';
import {
  ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID,
  ASSISTANT_RUN_CONTEXT_COMPACTED_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  ASSISTANT_RUN_HEARTBEAT_ACTIVITIES,
  ASSISTANT_RUN_HEARTBEAT_STREAM_PHASES,
  ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID,
} from '../../../core-contracts/run-step-facts/runProgress.ts';
import { exact, nullable, optional, orNull, variants, where } from '../../../shared/reading/read.ts';
import { code, count, int, is, oneOf } from '../../../shared/reading/values.ts';
import { brandText } from '../../fact-forms/brandText.ts';
import { passes } from '../../fact-forms/forms.ts';
import { observation } from '../../fact-forms/observation.ts';
import { compaction, contextBudget, contextStepShape } from './contextBudget.ts';

const withinDay = int(0, 86_400_000);
const heartbeatStream = exact({
  phase: oneOf(ASSISTANT_RUN_HEARTBEAT_STREAM_PHASES),
  bytesSinceLastFrame: count,
  sinceMs: withinDay,
});
const heartbeat = exact({
  stepId: is(ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID),
  phase: is('provider'),
  status: is('in_progress'),
  publicTitle: is('Model still working'),
  publicDetail: brandText('VeskBrell is still receiving the selected model response.'),
  safeCode: oneOf(ASSISTANT_RUN_HEARTBEAT_ACTIVITIES),
  modelProfileId: code(120),
  provider: code(80),
  order: int(1, 100_000),
  eventSeq: is(0),
  attemptGeneration: int(1),
  elapsedMs: withinDay,
  receivedBytes: count,
  contentBytes: count,
  reasoningBytes: nullable(count),
  idleMs: withinDay,
  stream: optional(heartbeatStream),
});

export const readAssistantRunProviderHeartbeatStream = orNull(heartbeatStream);
export const isAssistantRunProviderHeartbeatPayload = passes(heartbeat);
export const parseAssistantRunProviderHeartbeatEvent = observation({
  stepIds: [ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID],
  payload: heartbeat,
  result: 'same',
});

/** A model call's context was put together, or earlier messages were summed up to make room in it. */
const contextStep = variants('stepId', {
  [ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID]: exact({
    stepId: is(ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID),
    ...contextStepShape,
    publicTitle: is('Context assembled'),
    publicDetail: brandText('VeskBrell assembled the model context within its budget.'),
    safeCode: is('context_assembled'),
    budget: contextBudget,
  }),
  [ASSISTANT_RUN_CONTEXT_COMPACTED_STEP_ID]: exact({
    stepId: is(ASSISTANT_RUN_CONTEXT_COMPACTED_STEP_ID),
    ...contextStepShape,
    publicTitle: is('Earlier messages compacted'),
    publicDetail: brandText('VeskBrell summarized earlier conversation messages into a durable compaction fact.'),
    safeCode: is('context_compacted'),
    callPhase: oneOf(CONTEXT_CALL_PHASES),
    compaction: where(compaction, ({ created }) => created),
  }),
});
export const isAssistantRunContextStepPayload = passes(contextStep);
export const parseAssistantRunContextStepEvent = observation({
  stepIds: [ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID, ASSISTANT_RUN_CONTEXT_COMPACTED_STEP_ID],
  payload: contextStep,
  result: 'same',
});

/** A web address that anyone may open, exactly as it was sent: it is the address that a source is known by. */
export function assistantResearchPublicUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length < 8 || value.length > 4_096 || !/^https?:\/\//.test(value)) return null;
  const url = URL.parse(value);
  return url && url.host !== '' && url.username === '' && url.password === '' ? value : null;
}

export interface CostFactsUsage {
  inputTokens: number | null;
  outputTokens: number | null;
  cacheReadTokens: number | null;
  cacheWriteTokens: number | null;
  upstreamProvider: string | null;
}

/** How much the cost facts of a model call tell of what was used. */
export function costFactsCompleteness(facts: CostFactsUsage): 'unknown' | 'partial' | 'complete' {
  const usage = [facts.inputTokens, facts.outputTokens, facts.cacheReadTokens, facts.cacheWriteTokens];
  if (usage.every(tokens => tokens === null)) return 'unknown';
  return facts.upstreamProvider !== null && usage.every(tokens => tokens !== null) ? 'complete' : 'partial';
}
