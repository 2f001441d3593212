/** What memory gives to a turn, with the text that the model sees of it. */
import { amountOf, anySet, firstGiven, listOf, recordOf } from '../../../shared/reading/loose.ts';
import { always, members, metadata } from '../../../shared/reading/members.ts';
import {
  normalizeBrainMemoryGraphWriterGateContract,
  normalizeBrainMemoryGraphWriterOperationPlan,
  normalizeBrainMemoryMaintenanceWorkerGateContract,
  normalizeBrainMemoryVectorBackendContract,
} from './gates.ts';
import { relationshipCandidates, userFactCandidates, writeIntents } from './proposals.ts';
import {
  type BrainMemoryReference,
  citationDisplay,
  normalizeBrainMemoryPersonalContextCard,
  normalizeBrainMemoryReference,
  normalizeBrainMemoryRetrievalChannel,
  normalizeRetrievalBoostSummary,
  normalizeRetrievalDedupSummary,
} from './references.ts';
import { normalizeRetrievalStrategy } from './vocabulary.ts';

const PROMPT_REFERENCES = 12;
const PROMPT_SOURCES = 3;

function promptLine({ kind, title, summary, citations, citationDisplay }: BrainMemoryReference, at: number): string {
  const labels =
    citationDisplay.length > 0
      ? citationDisplay.map(it => it.label ?? it.title ?? it.uri ?? it.displayId)
      : citations.map(it => it.label ?? it.title ?? it.uri ?? it.sourceId);
  const sources = labels.slice(0, PROMPT_SOURCES).filter(Boolean).join(', ');
  return `${at + 1}. [${kind}] ${title ? `${title}: ` : ''}${summary}${sources ? ` [sources: ${sources}]` : ''}`;
}

/** The references as the model reads them; the empty text without any. */
export function formatBrainMemoryReferencesForPrompt(references: readonly BrainMemoryReference[]): string {
  const lines = references.slice(0, PROMPT_REFERENCES).map(promptLine);
  return lines.length > 0 ? ['## Brain Memory', ...lines].join('\n') : '';
}

const graphWriterPlan = firstGiven('graphWriterPlan', normalizeBrainMemoryGraphWriterOperationPlan);
const maintenanceWorkerGate = firstGiven('maintenanceWorkerGate', normalizeBrainMemoryMaintenanceWorkerGateContract);

const retrieval = members({
  strategy: firstGiven('strategy', normalizeRetrievalStrategy),
  query: 'query',
  totalCandidates: amountOf('totalCandidates'),
  returned: amountOf('returned'),
  latencyMs: amountOf('latencyMs'),
  usedGraph: anySet('usedGraph'),
  usedVector: anySet('usedVector'),
  usedKeyword: anySet('usedKeyword'),
  channels: firstGiven('channels', listOf(normalizeBrainMemoryRetrievalChannel)),
  rrfK: amountOf(['rrfK', 'rrf_k']),
  detail: 'detail',
  filters: firstGiven('filters', recordOf),
  dedup: firstGiven('dedup deduplication', normalizeRetrievalDedupSummary),
  boosts: firstGiven('boosts', normalizeRetrievalBoostSummary),
  expansion: firstGiven('expansion', recordOf),
  vectorBackend: firstGiven('vectorBackend', normalizeBrainMemoryVectorBackendContract),
  graphWriterGate: firstGiven('graphWriterGate graphWriter', normalizeBrainMemoryGraphWriterGateContract),
  graphWriterPlan,
  maintenanceWorkerGate,
  metadata,
});

const cards = listOf(normalizeBrainMemoryPersonalContextCard);

export const normalizeBrainMemoryContextAttachment = members(
  {
    type: always('brain_memory.context'),
    userId: 'userId',
    agentId: 'agentId',
    sessionId: 'sessionId',
    taskId: 'taskId',
    query: 'query',
    references: firstGiven('references', listOf(normalizeBrainMemoryReference)),
    personalCards: firstGiven('personalCards cards', cards),
    retrieval: firstGiven('retrieval', retrieval),
    citationDisplay,
    writeIntents,
    userFactCandidates,
    relationshipCandidates,
    graphWriterPlan,
    maintenanceWorkerGate,
    modelVisibleText: 'modelVisibleText',
    metadata,
  },
  ({ references, personalCards, modelVisibleText }) => ({
    personalCards: personalCards.length > 0 ? personalCards : cards(references),
    modelVisibleText: modelVisibleText ?? formatBrainMemoryReferencesForPrompt(references),
  }),
);
