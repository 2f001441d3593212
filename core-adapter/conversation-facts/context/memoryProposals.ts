/** Memories that Core drew from a turn: what became of them, where they come from, and what the user decided. */
import {
  ASSISTANT_RUN_MEMORY_PROPOSAL_KINDS,
  ASSISTANT_RUN_MEMORY_PROPOSAL_OUTCOMES,
  ASSISTANT_RUN_MEMORY_PROPOSAL_REASONS,
  ASSISTANT_RUN_MEMORY_PROPOSAL_SCOPES,
  ASSISTANT_RUN_MEMORY_PROPOSAL_SOURCES,
} from '../../../core-contracts/conversation-facts/memoryProposals.ts';
import { ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  ASSISTANT_MEMORY_BATCH_DECISIONS,
  ASSISTANT_MEMORY_TRUST_SOURCES,
  MEMORY_DECISION_FAILED,
  SCOPE_ID,
} from '../../../core-contracts/knowledge/memory.ts';
import {
  either,
  ifReads,
  isRecord,
  nullable,
  or,
  orNull,
  type Read,
  readable,
  record,
  where,
} from '../../../shared/reading/read.ts';
import { bool, int, is, like, object, oneOf, text, uuid } from '../../../shared/reading/values.ts';
import { brandText } from '../../fact-forms/brandText.ts';
import { eventId, tolerant } from '../../fact-forms/forms.ts';
import { observation, stepsOf } from '../../fact-forms/observation.ts';

const proposal = where(
  record({
    stepId: is(ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID),
    phase: is('context'),
    status: is('completed'),
    publicTitle: is('Memory proposal'),
    publicDetail: brandText('VeskBrell recorded a long-term memory proposal from this turn.'),
    safeCode: is('memory_proposal'),
    order: is(0),
    eventSeq: is(0),
    attemptGeneration: int(1),
    outcome: oneOf(ASSISTANT_RUN_MEMORY_PROPOSAL_OUTCOMES),
    memoryId: nullable(uuid),
    memoryStatus: nullable(oneOf(['active', 'pending_confirmation'])),
    kind: orNull(oneOf(ASSISTANT_RUN_MEMORY_PROPOSAL_KINDS)),
    scope: orNull(oneOf(ASSISTANT_RUN_MEMORY_PROPOSAL_SCOPES)),
    source: oneOf(ASSISTANT_RUN_MEMORY_PROPOSAL_SOURCES),
    reason: orNull(oneOf(ASSISTANT_RUN_MEMORY_PROPOSAL_REASONS)),
    directive: orNull(bool),
    conversationId: eventId,
    messageId: eventId,
  }),
  ({ outcome, memoryId, memoryStatus, source }) => {
    const isObserved = source === 'observed_content';
    if (outcome === 'rejected') return memoryId === null && memoryStatus === null && isObserved;
    const isSaved = outcome === 'saved';
    return (
      memoryId !== null && memoryStatus === (isSaved ? 'active' : 'pending_confirmation') && !(isSaved && isObserved)
    );
  },
);
type Proposal = Read<typeof proposal>;
export const readAssistantRunMemoryProposalPayload = tolerant(proposal);
export const parseAssistantRunMemoryProposalEvent = observation({
  stepIds: [ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID],
  keys: 'open',
  payload: proposal,
  result: 'rebuilt',
});

export type AssistantRunMemoryProposal = Readonly<
  Pick<
    Proposal,
    'memoryId' | 'outcome' | 'source' | 'reason' | 'kind' | 'scope' | 'directive' | 'conversationId' | 'messageId'
  >
>;

/** What became of each memory in a run, or in all runs when none is named. What was rejected is one entry. */
export function readAssistantRunMemoryProposals(
  runId: string | null | undefined,
  events: readonly unknown[] | null | undefined,
): AssistantRunMemoryProposal[] {
  const latest = new Map<string | null, Proposal>();
  for (const { payload } of stepsOf(parseAssistantRunMemoryProposalEvent, runId || null, events ?? [])) {
    const held = latest.get(payload.memoryId);
    if (!held || payload.attemptGeneration >= held.attemptGeneration) latest.set(payload.memoryId, payload);
  }
  return [...latest.values()].map(
    ({ memoryId, outcome, source, reason, kind, scope, directive, conversationId, messageId }) => ({
      memoryId,
      outcome,
      source,
      reason,
      kind,
      scope,
      directive,
      conversationId,
      messageId,
    }),
  );
}

const scopeId = orNull(like(SCOPE_ID));
const provenance = record({
  trust: oneOf(ASSISTANT_MEMORY_TRUST_SOURCES),
  conversationId: scopeId,
  messageId: scopeId,
  runId: scopeId,
});
export type AssistantMemoryProvenance = Read<typeof provenance>;
/** Where a memory comes from. */
export const readAssistantMemoryProvenance = tolerant(provenance);

const failure = record({ code: or(text(), MEMORY_DECISION_FAILED), message: or(text(undefined, 0), '') });
const decided = either(
  record({ id: uuid, ok: is(true), memory: ifReads(object) }),
  record({ id: uuid, ok: is(false), error: value => failure(isRecord(value) ? value : {}) }),
);
const batch = record({ decision: oneOf(ASSISTANT_MEMORY_BATCH_DECISIONS), results: readable(decided) });
export type AssistantMemoryBatchDecision = Read<typeof batch>;
/** What came of the user's decision on several memories, each for itself. */
export const readAssistantMemoryBatchDecision = tolerant(batch);
