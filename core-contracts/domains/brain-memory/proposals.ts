/** Changes to memory that are proposed, and never written by this side. */
import { amountOf, firstGiven, firstUsable, ifAnySet, isFilled, listOf, words } from '../../../shared/reading/loose.ts';
import { always, members, metadata } from '../../../shared/reading/members.ts';
import { own } from '../../../shared/reading/read.ts';
import { memoryTruth } from '../../truths.ts';
import { type BrainMemoryProvenance, confidenceScore, normalizeBrainMemorySource } from './citations.ts';
import {
  citationDisplay,
  citations,
  compiledTruth,
  provenance,
  scopeNamed,
  timeline,
  typedLinks,
} from './references.ts';
import {
  normalizeBrainMemoryDeleteMode,
  normalizeBrainMemoryKind,
  normalizeBrainMemoryScope,
  normalizeBrainMemoryUserFactKind,
  normalizeBrainMemoryWriteIntentReviewStatus,
  normalizeBrainMemoryWriteOperation,
  normalizeBrainMemoryWriteStatus,
  normalizeRelationshipCandidateStatus,
  normalizeUserFactCandidateStatus,
} from './vocabulary.ts';

const kindNamed = firstGiven('kind type', value => (value === undefined ? undefined : normalizeBrainMemoryKind(value)));
const idempotency = { idempotencyKey: 'idempotencyKey', idempotencyScope: 'idempotencyScope' } as const;

export const normalizeBrainMemoryEntityRef = members({
  id: 'id entityId',
  slug: 'slug',
  kind: kindNamed,
  type: 'type entityType',
  label: 'label name title',
  title: firstUsable('title name label', words, 'Unknown'),
  relationshipType: 'relationshipType linkType',
  confidence: amountOf('confidence score'),
  confidenceScore: amountOf('confidenceScore score confidence'),
  metadata,
});

const sourceOr = (sourceType: 'user_message' | 'system') =>
  firstGiven('source', value => normalizeBrainMemorySource(value ?? { sourceType }));

/** One statement about the user; null when nothing states it. */
export const normalizeBrainMemoryUserFactCandidate = members(
  {
    type: always('brain_memory.user_fact_candidate'),
    status: firstGiven('status', normalizeUserFactCandidateStatus),
    factKind: firstGiven('factKind kind type', normalizeBrainMemoryUserFactKind),
    scope: scopeNamed,
    subject: ifAnySet('subject', normalizeBrainMemoryEntityRef),
    predicate: 'predicate relationshipType',
    object: ifAnySet('object', normalizeBrainMemoryEntityRef),
    value: 'value objectValue',
    statement: 'statement content text summary',
    source: sourceOr('user_message'),
    provenance,
    citations,
    citationDisplay,
    confidenceScore,
    ...idempotency,
    metadata,
  },
  ({ subject, predicate, object, value, provenance, ...it }) => {
    const statement =
      it.statement ?? [subject?.title, predicate, object?.title ?? value].filter(part => part !== undefined).join(' ');
    if (statement === '') return null;
    const selfDescribed: BrainMemoryProvenance = {
      sourceType: 'user_message',
      evidenceKind: 'self_described',
      evidenceText: statement,
      userStatement: statement,
      metadata: {},
    };
    return { statement, provenance: provenance.length > 0 ? provenance : [selfDescribed] };
  },
);

const rollbackRecord = members(
  {
    rollbackId: 'rollbackId id',
    targetIntentId: 'targetIntentId',
    targetIds: firstGiven('targetIds', listOf(words)),
    deleteMode: firstGiven('deleteMode', normalizeBrainMemoryDeleteMode),
    reason: 'reason',
    metadata,
  },
  ({ targetIds, targetIntentId }) => (targetIds.length === 0 && targetIntentId === undefined ? null : {}),
);
/** How a change would be taken back; absent when it names no change. */
export const normalizeBrainMemoryRollbackIntent = (value: unknown) => rollbackRecord(value) ?? undefined;
export const rollback = firstGiven('rollback', normalizeBrainMemoryRollbackIntent);

/** Links that are proposed; null when none of them reads. */
export const normalizeBrainMemoryRelationshipCandidate = members(
  {
    type: always('brain_memory.relationship_candidate'),
    operation: always('link'),
    status: firstGiven('status', normalizeRelationshipCandidateStatus),
    typedLinks,
    provenance,
    citations,
    citationDisplay,
    confidenceScore,
    source: record => {
      const source = own(record, 'source');
      return (typeof source === 'string' ? words(source) : undefined) ?? candidateSource(record);
    },
    ...idempotency,
    rollback,
    metadata,
  },
  ({ typedLinks }) => (typedLinks.length === 0 ? null : {}),
);
const candidateSource = firstUsable('candidateSource', words);

const review = members({
  type: always('brain_memory.write_intent_review'),
  intentId: 'intentId id',
  status: firstGiven('status', normalizeBrainMemoryWriteIntentReviewStatus),
  reviewerId: 'reviewerId',
  reason: 'reason message',
  reviewedAt: 'reviewedAt updatedAt',
  requiredBeforeApply: firstUsable('requiredBeforeApply', memoryTruth, true),
  metadata,
});

/** Whether a person has looked at a change; every change with an id has such a state. */
export function normalizeBrainMemoryWriteIntentReviewState(value: unknown, intentId?: string) {
  if (!isFilled(value) && intentId === undefined) return undefined;
  const got = review(value);
  return got.intentId === undefined && intentId !== undefined ? { ...got, intentId } : got;
}

export const userFactCandidates = firstGiven('userFactCandidates', listOf(normalizeBrainMemoryUserFactCandidate));
export const relationshipCandidates = firstGiven(
  'relationshipCandidates',
  listOf(normalizeBrainMemoryRelationshipCandidate),
);

/** A change of a page, a truth, a timeline or links; null when it holds nothing to write. */
export const normalizeBrainMemoryWriteIntent = members(
  {
    type: always('brain_memory.write_intent'),
    intentId: 'intentId id',
    operation: firstGiven('operation op', normalizeBrainMemoryWriteOperation),
    status: firstGiven('status', normalizeBrainMemoryWriteStatus),
    userId: 'userId',
    agentId: 'agentId',
    sessionId: 'sessionId',
    taskId: 'taskId',
    scope: firstGiven('scope', normalizeBrainMemoryScope),
    kind: firstGiven('kind type', normalizeBrainMemoryKind),
    title: 'title name',
    content: 'content summary text compiledTruth',
    source: sourceOr('system'),
    compiledTruth,
    timeline,
    typedLinks,
    provenance,
    entityRefs: firstGiven('entityRefs', listOf(normalizeBrainMemoryEntityRef)),
    citations,
    userFactCandidates,
    relationshipCandidates,
    confidenceScore,
    ...idempotency,
    rollback,
    deleteMode: firstGiven('deleteMode', value =>
      value === undefined ? undefined : normalizeBrainMemoryDeleteMode(value),
    ),
    review: firstGiven('review reviewState'),
    metadata,
  },
  ({ content, compiledTruth, timeline, ...it }) => {
    const lists = [timeline, it.typedLinks, it.userFactCandidates, it.relationshipCandidates];
    if (content === undefined && !compiledTruth && lists.every(list => list.length === 0)) return null;
    return {
      content: content ?? compiledTruth?.summary ?? timeline[0]?.summary ?? '',
      review: normalizeBrainMemoryWriteIntentReviewState(it.review, it.intentId),
    };
  },
);
export const writeIntents = firstGiven('writeIntents', listOf(normalizeBrainMemoryWriteIntent));
