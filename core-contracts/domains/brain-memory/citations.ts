/** Where a memory comes from, and how its source is shown. */
import {
  amountOf,
  compact,
  firstGiven,
  firstTerm,
  firstUsable,
  ifAnySet,
  isFilled,
  recordOf,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata } from '../../../shared/reading/members.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { memoryTruth } from '../../truths.ts';
import {
  normalizeBrainMemoryCitationDisplayMode,
  normalizeBrainMemoryCitationQualityLevel,
  normalizeBrainMemoryConfidence,
  normalizeBrainMemoryEvidenceKind,
  normalizeBrainMemorySourceType,
} from './vocabulary.ts';

/** A level; a number under the same key is a score, and leaves it absent. */
export const confidence = firstGiven('confidence', value => normalizeBrainMemoryConfidence(value));
export const confidenceScore = amountOf('confidenceScore confidence');
/** Only where the record names one. */
const sourceTypeNamed = firstGiven('sourceType', value =>
  value === undefined ? undefined : normalizeBrainMemorySourceType(value),
);
const evidenceKind = firstTerm('evidenceKind', normalizeBrainMemoryEvidenceKind);

const displayRecord = members({
  displayId: 'displayId id',
  label: 'label',
  displayText: 'displayText text',
  title: 'title',
  uri: 'uri url href',
  anchor: 'anchor fragment',
  mode: firstTerm('mode displayMode', normalizeBrainMemoryCitationDisplayMode),
  sourceType: sourceTypeNamed,
  confidence,
  metadata,
});
export type BrainMemoryCitationDisplay = ReturnType<typeof displayRecord>;

/** How a source is named, also as plain text. */
export function normalizeBrainMemoryCitationDisplay(value: unknown): BrainMemoryCitationDisplay {
  const text = typeof value === 'string' ? words(value) : undefined;
  return text === undefined ? displayRecord(value) : { label: text, displayText: text, mode: 'inline', metadata: {} };
}

const quality = members({
  type: always('brain_memory.citation_quality'),
  citationId: 'citationId id',
  memoryId: 'memoryId',
  hasSource: firstUsable('hasSource', memoryTruth),
  hasEvidenceText: firstUsable('hasEvidenceText', memoryTruth),
  quality: firstGiven('quality level'),
  confidenceScore: amountOf('confidenceScore score'),
  stale: firstUsable('stale isStale', memoryTruth),
  issue: 'issue reason message',
  checkedAt: 'checkedAt updatedAt',
  metadata,
});

const citationRecord = members({
  citationId: 'citationId id',
  sourceId: 'sourceId',
  pageId: 'pageId',
  label: 'label',
  title: 'title',
  uri: 'uri url href',
  anchor: 'anchor fragment',
  capturedAt: 'capturedAt createdAt',
  observedAt: 'observedAt',
  excerpt: 'excerpt quote text',
  evidenceKind,
  confidence,
  confidenceScore,
  citationDisplay: 'citationDisplay displayText',
  display: record =>
    own(record, 'display')
      ? normalizeBrainMemoryCitationDisplay(own(record, 'display'))
      : ifAnySet('citationDisplay', normalizeBrainMemoryCitationDisplay)(record),
  metadata,
});
type Citation = ReturnType<typeof citationRecord>;

/** How far a citation can be relied on; absent for an empty record without a citation. */
export function normalizeBrainMemoryCitationQualitySignal(value: unknown, citation?: Citation) {
  if (!isFilled(value) && !citation) return undefined;
  const got = quality(value);
  const hasSource = got.hasSource ?? (citation?.sourceId !== undefined || citation?.uri !== undefined);
  const hasEvidenceText = got.hasEvidenceText ?? citation?.excerpt !== undefined;
  const derived = !hasSource ? 'missing' : !hasEvidenceText ? 'partial' : citation?.confidence;
  return compact({
    ...got,
    citationId: got.citationId ?? citation?.citationId,
    hasSource,
    hasEvidenceText,
    quality: normalizeBrainMemoryCitationQualityLevel(got.quality ?? derived),
    confidenceScore: got.confidenceScore ?? citation?.confidenceScore,
  });
}

const sentQuality = firstGiven('quality citationQuality');

export function normalizeBrainMemoryCitation(value: unknown) {
  const citation = citationRecord(value);
  return compact({
    ...citation,
    quality: normalizeBrainMemoryCitationQualitySignal(sentQuality(recordOf(value)), citation),
  });
}

export const normalizeBrainMemorySource = members({
  sourceId: 'sourceId id',
  sourceType: firstTerm('sourceType type', normalizeBrainMemorySourceType),
  title: 'title name',
  uri: 'uri url href',
  capturedAt: 'capturedAt createdAt',
  version: 'version',
  confidence: amountOf('confidence score'),
  provenanceId: 'provenanceId',
  actor: 'actor createdBy',
  rawRef: 'rawRef rawSource',
  metadata,
});
export type BrainMemorySource = ReturnType<typeof normalizeBrainMemorySource>;
/** The source of a record that names one. */
export const sourceNamed = ifAnySet('source', normalizeBrainMemorySource);
/** The same where `source` may also be plain text, which means something else. */
export const sourceRecord = firstGiven('source', value =>
  isRecord(value) ? normalizeBrainMemorySource(value) : undefined,
);

export const normalizeBrainMemoryProvenanceRecord = members({
  provenanceId: 'provenanceId id',
  memoryId: 'memoryId',
  messageId: 'messageId',
  conversationId: 'conversationId',
  turnId: 'turnId',
  sourceId: 'sourceId',
  sourceType: sourceTypeNamed,
  source: sourceNamed,
  evidenceKind: firstTerm('evidenceKind kind', normalizeBrainMemoryEvidenceKind),
  confidence,
  confidenceScore,
  evidenceText: 'evidenceText text excerpt',
  userStatement: 'userStatement statement',
  observedAt: 'observedAt date',
  capturedAt: 'capturedAt createdAt',
  actor: 'actor createdBy',
  rawRef: 'rawRef rawSource',
  metadata,
});
export type BrainMemoryProvenance = ReturnType<typeof normalizeBrainMemoryProvenanceRecord>;
