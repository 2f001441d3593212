/** What was found in memory for a turn: references with their links and timelines, and the cards made of them. */
import {
  amountOf,
  compact,
  filledRecord,
  firstGiven,
  firstUsable,
  listOf,
  recordOf,
  words,
} from '../../../shared/reading/loose.ts';
import { members, metadata, raw } from '../../../shared/reading/members.ts';
import { own } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';
import {
  confidence,
  confidenceScore,
  normalizeBrainMemoryCitation,
  normalizeBrainMemoryCitationDisplay,
  normalizeBrainMemoryProvenanceRecord,
  sourceNamed,
  sourceRecord,
} from './citations.ts';
import {
  normalizeBrainMemoryKind,
  normalizeBrainMemoryLinkDirection,
  normalizeBrainMemoryPersonalCardKind,
  normalizeBrainMemoryScope,
  normalizeRetrievalChannel,
} from './vocabulary.ts';

export const provenance = firstGiven('provenance', listOf(normalizeBrainMemoryProvenanceRecord));
export const citations = firstGiven('citations', listOf(normalizeBrainMemoryCitation));
export const citationDisplay = firstGiven('citationDisplay', listOf(normalizeBrainMemoryCitationDisplay));
/** Only where the record names them. */
export const scopeNamed = firstGiven('scope', value =>
  value === undefined ? undefined : normalizeBrainMemoryScope(value),
);
const kindNamed = firstGiven('kind', value => (value === undefined ? undefined : normalizeBrainMemoryKind(value)));
const textsIn = listOf(words);

/** One end of a link; absent without a name of any sort. */
export const normalizeBrainMemoryLinkEndpoint = (value: unknown) => {
  const got = endpoint(value);
  return got.id === undefined && got.slug === undefined && got.label === undefined ? undefined : got;
};
const endpoint = members({
  id: 'id entityId memoryId',
  slug: 'slug',
  label: 'label name title',
  title: 'title name label',
  type: 'type entityType',
  kind: kindNamed,
  scope: scopeNamed,
  metadata,
});

const linkSource = firstUsable('extractionSource', words);

/** Null without a type, or when it leads to nothing. */
export const normalizeBrainMemoryTypedLink = members(
  {
    linkId: 'linkId id',
    subject: firstGiven('subject', normalizeBrainMemoryLinkEndpoint),
    predicate: 'predicate',
    object: firstGiven('object', normalizeBrainMemoryLinkEndpoint),
    fromId: 'fromId sourceId',
    fromSlug: 'fromSlug sourceSlug',
    fromTitle: 'fromTitle sourceTitle',
    toId: 'toId targetId',
    toSlug: 'toSlug targetSlug',
    toTitle: 'toTitle targetTitle',
    linkType: 'linkType relationshipType predicate type',
    direction: firstGiven('direction', normalizeBrainMemoryLinkDirection),
    context: 'context',
    source: sourceRecord,
    provenance,
    confidence,
    confidenceScore,
    extractionSource: record => {
      const source = own(record, 'source');
      return (typeof source === 'string' ? words(source) : undefined) ?? linkSource(record);
    },
    idempotencyKey: 'idempotencyKey',
    idempotencyScope: 'idempotencyScope',
    metadata,
  },
  ({ linkType, predicate, object, toId, toSlug, toTitle }) =>
    linkType === undefined || (toId ?? toSlug ?? toTitle ?? object) === undefined
      ? null
      : { linkType, predicate: predicate ?? linkType },
);
export type BrainMemoryTypedLink = NonNullable<ReturnType<typeof normalizeBrainMemoryTypedLink>>;
export const typedLinks = firstGiven('typedLinks links', listOf(normalizeBrainMemoryTypedLink));

/** Null without a summary. */
export const normalizeBrainMemoryTimelineEntry = members(
  {
    eventId: 'eventId id',
    pageId: 'pageId',
    date: 'date observedAt createdAt',
    source: sourceNamed,
    summary: 'summary text content',
    detail: 'detail details body',
    provenance,
    citations,
    metadata,
  },
  ({ summary }) => (summary === undefined ? null : { summary }),
);
export const timeline = firstGiven('timeline', listOf(normalizeBrainMemoryTimelineEntry));

const truthRecord = members(
  {
    summary: 'summary content text compiledTruth',
    state: 'state status',
    openThreads: firstGiven('openThreads', textsIn),
    updatedAt: 'updatedAt capturedAt',
    confidence,
    provenance,
    citations,
    typedLinks,
    metadata,
  },
  ({ summary }) => (summary === undefined ? null : { summary }),
);
/** What memory holds to be true now; absent without a summary. */
export const normalizeBrainMemoryCompiledTruth = (value: unknown) => truthRecord(value) ?? undefined;
export const compiledTruth = firstGiven('compiledTruth', normalizeBrainMemoryCompiledTruth);

export const normalizeBrainMemoryRetrievalChannel = members({
  channel: firstGiven('channel type name', normalizeRetrievalChannel),
  query: 'query',
  totalCandidates: amountOf('totalCandidates candidates'),
  returned: amountOf('returned results'),
  score: amountOf('score'),
  weight: amountOf('weight'),
  latencyMs: amountOf('latencyMs'),
  metadata,
});

/** Null without an id or a summary. */
export const normalizeBrainMemoryReference = members(
  {
    id: 'id memoryId pageId',
    kind: firstGiven('kind type', normalizeBrainMemoryKind),
    scope: scopeNamed,
    title: 'title name memoryKey',
    summary: 'summary content text compiledTruth',
    compiledTruth,
    timeline,
    typedLinks,
    provenance,
    score: amountOf('score rankScore'),
    recencyScore: amountOf('recencyScore'),
    entityType: 'entityType',
    relationshipType: 'relationshipType linkType',
    tags: firstGiven('tags', textsIn),
    source: sourceNamed,
    citations,
    citationDisplay,
    chunkSource: 'chunkSource',
    chunkIndex: amountOf('chunkIndex'),
    stale: firstUsable('stale', bool),
    metadata,
    raw,
  },
  ({ id, summary }) => (id === undefined || summary === undefined ? null : { id, summary }),
);
export type BrainMemoryReference = NonNullable<ReturnType<typeof normalizeBrainMemoryReference>>;

const card = members({
  cardId: 'cardId id',
  title: 'title label name',
  summary: 'summary description content',
  kind: firstGiven(['cardKind', 'card_kind', 'kind', 'entityType']),
  scope: scopeNamed,
  referenceId: 'referenceId',
  entityType: 'entityType',
  relationshipType: 'relationshipType',
  openThreads: firstGiven('openThreads'),
  timeline,
  typedLinks,
  citations,
  citationDisplay,
  stale: firstUsable('stale', bool),
  score: amountOf('score'),
  updatedAt: 'updatedAt',
  metadata,
  raw,
});
const described = firstGiven('reference memory');

/** A person, company or project that matters to the user, completed from its reference; null without a name or text. */
export function normalizeBrainMemoryPersonalContextCard(value: unknown) {
  const record = recordOf(value);
  const reference = normalizeBrainMemoryReference(described(record) ?? record);
  const truth = reference?.compiledTruth ?? compiledTruth(record);
  const got = card(record);
  const cardId = got.cardId ?? reference?.id;
  const title = got.title ?? reference?.title;
  const summary = got.summary ?? reference?.compiledTruth?.summary ?? reference?.summary;
  if (cardId === undefined || title === undefined || summary === undefined) return null;
  const own = <T>(list: T[], other: T[] | undefined): T[] => (list.length > 0 ? list : (other ?? []));
  return compact({
    cardId,
    title,
    summary,
    kind: normalizeBrainMemoryPersonalCardKind(got.kind ?? reference?.entityType),
    scope: got.scope ?? reference?.scope,
    referenceId: got.referenceId ?? reference?.id,
    entityType: got.entityType ?? reference?.entityType,
    relationshipType: got.relationshipType ?? reference?.relationshipType,
    openThreads: textsIn(got.openThreads ?? truth?.openThreads),
    timeline: own(got.timeline, reference?.timeline),
    typedLinks: own(got.typedLinks, reference?.typedLinks),
    citations: own(got.citations, reference?.citations),
    citationDisplay: own(got.citationDisplay, reference?.citationDisplay),
    stale: got.stale ?? reference?.stale,
    score: got.score ?? reference?.score,
    updatedAt: got.updatedAt ?? truth?.updatedAt,
    metadata: got.metadata,
    raw: got.raw,
  });
}

export const normalizeRetrievalDedupSummary = filledRecord(
  members({
    strategy: 'strategy method',
    before: amountOf('before input candidates'),
    after: amountOf('after output returned'),
    duplicateGroups: amountOf('duplicateGroups'),
    metadata,
  }),
);

export const normalizeRetrievalBoostSummary = filledRecord(
  members({
    compiledTruth: amountOf('compiledTruth'),
    backlink: amountOf('backlink backlinks'),
    recency: amountOf('recency'),
    trust: amountOf('trust confidence'),
    metadata,
  }),
);
