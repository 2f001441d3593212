/** Links between marks on a surface, and to what memory knows; and both as a context for the model. */
import {
  amountOf,
  compact,
  firstGiven,
  firstUsable,
  listOf,
  recordOf,
  vocabulary,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, raw } from '../../../shared/reading/members.ts';
import { or } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';
import {
  normalizeBrainMemoryLinkEndpoint,
  normalizeBrainMemoryTypedLink,
  provenance,
} from '../brain-memory/references.ts';
import {
  contextBinding,
  conversationPart,
  entriesOf,
  formatLiveSurfaceAnnotationForModel,
  joinedId,
  type LiveSurfaceAnchor,
  type LiveSurfaceConversationBinding,
  modelParts,
  normalizeLiveSurfaceAnnotationAnchor,
  normalizeLiveSurfaceAnnotations,
  normalizeLiveSurfaceConversationBinding,
  shownNumber,
} from './annotations.ts';
import { applyLiveSurfaceVisibilityPolicy, normalizeLiveSurfaceVisibilityPolicy, visibilityOf } from './policy.ts';

export const normalizeLiveSurfaceTypedLinkStatus = or(
  vocabulary({
    observed: 'detected',
    proposed: 'pending',
    accepted: 'approved',
    rejected: 'denied',
    applied: 'committed',
    superseded: '',
  }),
  'unknown',
);

const linkRecord = members({
  type: always('live_surface.typed_link'),
  linkId: 'linkId id',
  status: firstGiven('status', normalizeLiveSurfaceTypedLinkStatus),
  conversationBinding: firstGiven('conversationBinding binding threadBinding', normalizeLiveSurfaceConversationBinding),
  sourceAnchor: firstGiven('sourceAnchor fromAnchor anchor', normalizeLiveSurfaceAnnotationAnchor),
  targetAnchor: firstGiven('targetAnchor toAnchor', normalizeLiveSurfaceAnnotationAnchor),
  sourceAnnotationId: 'sourceAnnotationId fromAnnotationId',
  targetAnnotationId: 'targetAnnotationId toAnnotationId',
  subject: firstGiven('subject', normalizeBrainMemoryLinkEndpoint),
  predicate: 'predicate linkType relationshipType',
  object: firstGiven('object', normalizeBrainMemoryLinkEndpoint),
  linkType: 'linkType relationshipType',
  provenance,
  confidenceScore: amountOf('confidenceScore confidence'),
  modelVisible: firstUsable('modelVisible', bool),
  createdAt: 'createdAt timestamp',
  metadata,
  raw,
});
const memoryLink = firstGiven('brainMemoryLink typedLink');
const nameOf = (anchor: LiveSurfaceAnchor | undefined) => anchor?.anchorId ?? anchor?.surfaceId;

/** Null when it ties nothing together. Unlike a mark, a link never takes its conversation from the record itself. */
export function normalizeLiveSurfaceTypedLink(value: unknown, fallbackBinding?: LiveSurfaceConversationBinding) {
  const record = recordOf(value);
  const got = linkRecord(record);
  const { sourceAnchor, targetAnchor, sourceAnnotationId, targetAnnotationId } = got;
  const brainMemoryLink = normalizeBrainMemoryTypedLink(memoryLink(record) ?? record) ?? undefined;
  const predicate = got.predicate ?? brainMemoryLink?.predicate ?? brainMemoryLink?.linkType;
  const tied = [predicate, brainMemoryLink, sourceAnchor, targetAnchor, sourceAnnotationId, targetAnnotationId];
  if (tied.every(one => one === undefined)) return null;
  const visibility = normalizeLiveSurfaceVisibilityPolicy(visibilityOf(record), got.modelVisible ?? true);
  const conversationBinding = got.conversationBinding ?? fallbackBinding;
  const linkId =
    got.linkId ??
    brainMemoryLink?.linkId ??
    joinedId(
      conversationPart(conversationBinding),
      sourceAnnotationId ?? nameOf(sourceAnchor) ?? 'source',
      predicate ?? 'link',
      targetAnnotationId ?? nameOf(targetAnchor) ?? 'target',
      got.createdAt,
    );
  return compact({
    ...got,
    linkId,
    conversationBinding,
    subject: got.subject ?? brainMemoryLink?.subject,
    predicate,
    object: got.object ?? brainMemoryLink?.object,
    linkType: got.linkType ?? brainMemoryLink?.linkType,
    brainMemoryLink,
    provenance: got.provenance.length > 0 ? got.provenance : (brainMemoryLink?.provenance ?? []),
    confidenceScore: got.confidenceScore ?? brainMemoryLink?.confidenceScore,
    modelVisible: visibility ? visibility.modelVisible : got.modelVisible,
    visibility,
  });
}
export type LiveSurfaceTypedLink = NonNullable<ReturnType<typeof normalizeLiveSurfaceTypedLink>>;

export function normalizeLiveSurfaceTypedLinks(
  value: unknown,
  fallbackBinding?: LiveSurfaceConversationBinding,
): LiveSurfaceTypedLink[] {
  const binding = contextBinding(recordOf(value)) ?? fallbackBinding;
  const lists = ['typedLinks', 'typed_links', 'liveSurfaceTypedLinks', 'live_surface_typed_links'];
  const singles = ['typedLink', 'typed_link'];
  return listOf(one => normalizeLiveSurfaceTypedLink(one, binding))(entriesOf(value, lists, singles));
}

export function formatLiveSurfaceTypedLinkForModel(link: LiveSurfaceTypedLink): string {
  const parts = modelParts([
    ['id', link.linkId],
    ['status', link.status === 'unknown' ? undefined : link.status],
    ['predicate', link.predicate],
    ['type', link.linkType],
    ['sourceAnnotation', link.sourceAnnotationId],
    ['targetAnnotation', link.targetAnnotationId],
    ['sourceSelector', link.sourceAnchor?.selector],
    ['targetSelector', link.targetAnchor?.selector],
    ['subject', link.subject?.title ?? link.subject?.label],
    ['object', link.object?.title ?? link.object?.label],
    ['confidence', link.confidenceScore === undefined ? undefined : shownNumber(link.confidenceScore)],
  ]);
  return `LiveSurfaceTypedLink(${parts})`;
}

const contextMetadata = firstGiven('metadata', recordOf);

/** The marks and links of a surface with the text that the model sees of them. */
export function buildLiveSurfaceAnnotationContextAttachment(value: unknown) {
  const record = recordOf(value);
  const conversationBinding = contextBinding(record);
  const annotations = normalizeLiveSurfaceAnnotations(value, conversationBinding);
  const typedLinks = normalizeLiveSurfaceTypedLinks(Array.isArray(value) ? [] : value, conversationBinding);
  const visibility = normalizeLiveSurfaceVisibilityPolicy(visibilityOf(record));
  const lines = [
    ...annotations.filter(it => it.visibility?.modelVisible !== false).map(formatLiveSurfaceAnnotationForModel),
    ...typedLinks
      .filter(it => it.modelVisible !== false && it.visibility?.modelVisible !== false)
      .map(formatLiveSurfaceTypedLinkForModel),
  ];
  return compact({
    type: 'live_surface.annotations' as const,
    conversationBinding,
    annotations,
    typedLinks: typedLinks.length > 0 ? typedLinks : undefined,
    visibility,
    modelVisibleText: applyLiveSurfaceVisibilityPolicy(lines.join('\n'), visibility),
    metadata: contextMetadata(record),
  });
}
