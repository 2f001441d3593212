/** Which memories and which pieces of the user's knowledge Core put into the context of a turn. */
import {
  ASSISTANT_GROUNDING_CITATION_CHANNELS,
  ASSISTANT_GROUNDING_FALLBACK_REASONS,
  ASSISTANT_GROUNDING_LIMITS,
  ASSISTANT_GROUNDING_MEMORY_CHANNELS,
  ASSISTANT_GROUNDING_RETRIEVAL_MODES,
  GROUNDING_CHANNEL,
  GROUNDING_ID,
} from '../../../core-contracts/conversation-facts/grounding.ts';
import { ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { MEMORY_KINDS, MEMORY_SCOPES } from '../../../core-contracts/knowledge/memory.ts';
import { exact, list, nullable, type Read } from '../../../shared/reading/read.ts';
import { bool, int, is, like, number, oneOf, uuid } from '../../../shared/reading/values.ts';
import { brandText } from '../../fact-forms/brandText.ts';
import { observation, stepsOf } from '../../fact-forms/observation.ts';
import { contextStepShape } from './contextBudget.ts';

const limits = ASSISTANT_GROUNDING_LIMITS;
const score = number(0, limits.score);
const memory = { memoryId: uuid, kind: oneOf(MEMORY_KINDS), scope: oneOf(MEMORY_SCOPES) };
const id = like(GROUNDING_ID);

const grounding = exact({
  stepId: is(ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID),
  ...contextStepShape,
  publicTitle: is('Memory and sources'),
  publicDetail: brandText('VeskBrell recalled memories and retrieved knowledge for this answer.'),
  safeCode: is('context_grounding'),
  memory: exact({
    recallEnabled: bool,
    used: list(exact({ ...memory, channel: oneOf(ASSISTANT_GROUNDING_MEMORY_CHANNELS), score }), limits.used),
    saved: list(exact(memory), limits.saved),
  }),
  retrieval: exact({
    mode: oneOf(ASSISTANT_GROUNDING_RETRIEVAL_MODES),
    fallbackReason: nullable(oneOf(ASSISTANT_GROUNDING_FALLBACK_REASONS)),
    citations: list(
      exact({
        citationId: id,
        sourceId: id,
        chunkId: id,
        ordinal: int(0, limits.ordinal),
        channel: like(GROUNDING_CHANNEL),
        score,
      }),
      limits.citations,
    ),
  }),
});
export type AssistantRunGroundingPayload = Read<typeof grounding>;

const step = observation({
  stepIds: [ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID],
  payload: grounding,
  result: 'same',
});
const knownChannels: ReadonlySet<string> = new Set(ASSISTANT_GROUNDING_CITATION_CHANNELS);

/** The event, without citations that were found in a way that is new to this build. */
export const parseAssistantRunGroundingEvent: typeof step = Object.assign(
  (input: unknown) => {
    const event = step(input);
    if (!event) return null;
    const { payload } = event;
    const { retrieval } = payload;
    const citations = retrieval.citations.filter(({ channel }) => knownChannels.has(channel));
    return citations.length === retrieval.citations.length
      ? event
      : { ...event, payload: { ...payload, retrieval: { ...retrieval, citations } } };
  },
  { stepIds: step.stepIds },
);

export interface AssistantRunGrounding {
  readonly runId: string;
  readonly recallEnabled: boolean;
  readonly memoriesUsed: AssistantRunGroundingPayload['memory']['used'];
  readonly memoriesSaved: AssistantRunGroundingPayload['memory']['saved'];
  readonly citations: AssistantRunGroundingPayload['retrieval']['citations'];
  readonly retrievalMode: AssistantRunGroundingPayload['retrieval']['mode'];
  readonly fallbackReason: AssistantRunGroundingPayload['retrieval']['fallbackReason'];
}

/** What the newest attempt of a run had to go on; null when the run does not say. */
export function summarizeAssistantRunGrounding(
  runId: string,
  events: readonly unknown[],
): AssistantRunGrounding | null {
  const last = stepsOf(parseAssistantRunGroundingEvent, runId, events)
    .sort((a, b) => a.payload.attemptGeneration - b.payload.attemptGeneration)
    .at(-1);
  if (!last) return null;
  const { memory, retrieval } = last.payload;
  return {
    runId,
    recallEnabled: memory.recallEnabled,
    memoriesUsed: memory.used,
    memoriesSaved: memory.saved,
    citations: retrieval.citations,
    retrievalMode: retrieval.mode,
    fallbackReason: retrieval.fallbackReason,
  };
}
