/** What is told of a version beside itself: its preview, its repair, and how it was converted. Each is bound to a committed version. */
import type { ArtifactPreviewConversionV1 } from '../../core-contracts/artifacts/previewDelivery.ts';
import { parseAssistantIWorkNativeResponse } from '../attachments/iworkNativeDocument.ts';
import { parseAssistantArtifactConversionResponse } from './artifactDelivery.ts';
import { sameFact } from './assistantArtifactFactConflicts.ts';
import {
  parseAssistantArtifactBffPreviewResponse,
  parseAssistantArtifactBffRepairResponse,
} from './assistantArtifactPreviewTransport.ts';
import {
  type AssistantArtifactRepairAttempt,
  type AssistantArtifactState,
  AssistantArtifactStateConflictError,
  checkArtifactConversation,
  checkArtifactVersionIdentity,
  matchesCommittedSource,
} from './assistantArtifactState.ts';

export interface ExpectedArtifactVersion {
  artifactId: string;
  /** The requested one, the base of a repair, or the source of a conversion. */
  artifactVersionId: string;
}

function check(isSo: boolean, message: string): asserts isSo {
  if (!isSo) throw new AssistantArtifactStateConflictError(message);
}

function checkCommitted(state: AssistantArtifactState, version: ExpectedArtifactVersion, message: string): void {
  checkArtifactVersionIdentity(state, version);
  const { artifactVersionId: id } = version;
  check(state.snapshotsByVersionId.has(id) || state.committedVersionFactsByVersionId.has(id), message);
}

const withFact = <T>(held: ReadonlyMap<string, T>, key: string, fact: T) => new Map([...held, [key, fact]]);

export function mergeAssistantArtifactPreviewDescriptor(
  state: AssistantArtifactState,
  input: unknown,
  expected: ExpectedArtifactVersion,
): AssistantArtifactState {
  const { preview } = parseAssistantArtifactBffPreviewResponse(input);
  const { artifactId, requestedArtifactVersionId: requestedId, deliveredArtifactVersionId: deliveredId } = preview;
  check(
    artifactId === expected.artifactId && requestedId === expected.artifactVersionId,
    'Assistant artifact preview disagrees with the requested version.',
  );
  const precedes = 'Assistant artifact preview precedes its committed version.';
  checkCommitted(state, { artifactId, artifactVersionId: requestedId }, precedes);
  checkArtifactVersionIdentity(state, { artifactId, artifactVersionId: deliveredId });
  const delivered = state.snapshotsByVersionId.get(deliveredId);
  check(
    preview.selection !== 'requested_version' || delivered !== undefined,
    'Assistant artifact preview is missing its committed delivery snapshot.',
  );
  if (delivered) {
    const { capability, currentAttempt } = delivered.preview;
    const isDirect =
      capability.runtime === preview.capability.runtime &&
      currentAttempt?.status === 'succeeded' &&
      currentAttempt.attemptId === preview.attempt.attemptId &&
      currentAttempt.artifactVersionId === deliveredId;
    check(
      capability.canPreview && (isDirect || isConvertedDelivery(state, preview, delivered.version.runId)),
      'Assistant artifact preview disagrees with Core capability or attempt facts.',
    );
  }
  if (preview.selection === 'last_known_good') {
    const good = state.snapshotsByVersionId.get(requestedId)?.preview.lastKnownGood;
    check(
      good?.artifactVersionId === deliveredId,
      'Assistant artifact preview disagrees with Core last-known-good facts.',
    );
  }
  const held = state.previewDescriptorsByRequestedVersionId;
  const known = held.get(requestedId);
  check(!known || sameFact(known, preview), 'Assistant artifact preview descriptor contains conflicting facts.');
  return known ? state : { ...state, previewDescriptorsByRequestedVersionId: withFact(held, requestedId, preview) };
}

/** Whether what is delivered is what a conversion of the version came to. */
function isConvertedDelivery(
  state: AssistantArtifactState,
  preview: ReturnType<typeof parseAssistantArtifactBffPreviewResponse>['preview'],
  runId: unknown,
): boolean {
  const { artifactId, deliveredArtifactVersionId: deliveredId, content, delivery } = preview;
  const conversion = state.conversionsBySourceVersionId.get(deliveredId) as ConversionProjection | undefined;
  const result = conversion?.result?.delivery;
  return (
    !!conversion &&
    !!result &&
    conversion.lifecycle === 'succeeded' &&
    conversion.binding.artifactId === artifactId &&
    conversion.binding.sourceArtifactVersionId === deliveredId &&
    conversion.binding.runId === runId &&
    matchesCommittedSource(state, deliveredId, conversion.source) &&
    conversion.attemptId === preview.attempt.attemptId &&
    conversion.converter.profileId === preview.capability.runtime &&
    delivery.mode === 'controlled_renderer' &&
    sameFact(delivery.renderer, result) &&
    content.contentHash === result.contentDigest &&
    content.mimeType === result.mimeType &&
    content.byteLength === result.byteLength
  );
}

export function mergeAssistantArtifactRepairReceipt(
  state: AssistantArtifactState,
  input: unknown,
  expected: ExpectedArtifactVersion,
): AssistantArtifactState {
  const { repairAttempt: receipt } = parseAssistantArtifactBffRepairResponse(input);
  const { repairAttemptId, artifactId, baseArtifactVersionId, createdAt, updatedAt } = receipt;
  check(
    artifactId === expected.artifactId &&
      baseArtifactVersionId === expected.artifactVersionId &&
      receipt.status === 'pending',
    'Assistant artifact repair receipt disagrees with the request.',
  );
  checkCommitted(state, expected, 'Assistant artifact repair precedes its committed base version.');
  const held = state.repairAttemptsById.get(repairAttemptId);
  const withAttempt = (attempt: AssistantArtifactRepairAttempt) => ({
    ...state,
    repairAttemptsById: withFact(state.repairAttemptsById, repairAttemptId, attempt),
  });
  if (!held) return withAttempt({ ...receipt, reasonCode: null });
  check(
    held.artifactId === artifactId && held.baseArtifactVersionId === baseArtifactVersionId,
    'Assistant artifact repair receipt contains conflicting facts.',
  );
  const [earliest = createdAt] = [createdAt, held.createdAt].sort();
  const latest = held.status === 'pending' && updatedAt > held.updatedAt ? updatedAt : held.updatedAt;
  const isSame = earliest === held.createdAt && latest === held.updatedAt;
  return isSame ? state : withAttempt({ ...held, createdAt: earliest, updatedAt: latest });
}

export const conversionLifecycleRank = Object.freeze({
  queued: 0,
  processing: 1,
  succeeded: 2,
  failed: 2,
  cancelled: 2,
});
const FINAL = 2;

interface Advancing {
  lifecycle: keyof typeof conversionLifecycleRank;
  updatedAt: string;
}
/** Both only go forward, and an end is an end. */
function mayFollow(held: Advancing, next: Advancing): boolean {
  const [from, to] = [conversionLifecycleRank[held.lifecycle], conversionLifecycleRank[next.lifecycle]];
  const isBackwards = to < from || Date.parse(next.updatedAt) < Date.parse(held.updatedAt);
  return !isBackwards && (from !== FINAL || sameFact(held, next));
}

/** A conversion without the conversation that it belongs to: the state is that conversation's. */
function projectionOf(conversion: ArtifactPreviewConversionV1) {
  const { domain, runId, artifactId, sourceArtifactVersionId } = conversion.binding;
  return { ...conversion, binding: { domain, runId, artifactId, sourceArtifactVersionId } };
}
type ConversionProjection = ReturnType<typeof projectionOf>;

const conversionIdentity = (it: ConversionProjection) => ({
  conversionId: it.conversionId,
  attemptId: it.attemptId,
  binding: it.binding,
  source: it.source,
  converter: it.converter,
  createdAt: it.createdAt,
});

export function mergeAssistantArtifactConversion(
  state: AssistantArtifactState,
  input: unknown,
  expected: ExpectedArtifactVersion & { conversionId?: string | undefined },
): AssistantArtifactState {
  const { conversion } = parseAssistantArtifactConversionResponse(input, expected);
  checkArtifactConversation(state, conversion.binding.conversationId);
  const next = projectionOf(conversion);
  const { artifactVersionId } = expected;
  checkCommitted(state, expected, 'Assistant artifact conversion precedes its committed source version.');
  const snapshot = state.snapshotsByVersionId.get(artifactVersionId);
  check(
    (!snapshot || snapshot.version.runId === next.binding.runId) &&
      matchesCommittedSource(state, artifactVersionId, next.source),
    'Assistant artifact conversion disagrees with its committed source facts.',
  );
  const held = state.conversionsBySourceVersionId.get(artifactVersionId) as ConversionProjection | undefined;
  if (held?.conversionId === next.conversionId) {
    check(
      sameFact(conversionIdentity(held), conversionIdentity(next)),
      'Assistant artifact conversion identity contains conflicting facts.',
    );
    check(mayFollow(held, next), 'Assistant artifact conversion lifecycle is not monotonic.');
    if (sameFact(held, next)) return state;
  } else if (held && Date.parse(next.createdAt) <= Date.parse(held.createdAt)) {
    return state;
  }
  const conversions = withFact(state.conversionsBySourceVersionId, artifactVersionId, next);
  return { ...state, conversionsBySourceVersionId: conversions };
}

type NativeBundle = ReturnType<typeof parseAssistantIWorkNativeResponse>['bundle'];

export function mergeAssistantIWorkNativeDocument(
  state: AssistantArtifactState,
  input: unknown,
  expected: ExpectedArtifactVersion,
): AssistantArtifactState {
  const { bundle } = parseAssistantIWorkNativeResponse(input, expected);
  const { binding, source } = bundle;
  const { artifactVersionId } = expected;
  checkArtifactConversation(state, binding.conversationId);
  checkCommitted(state, expected, 'Assistant native iWork bundle precedes its committed source version.');
  const snapshot = state.snapshotsByVersionId.get(artifactVersionId)?.version;
  const committed = state.committedVersionFactsByVersionId.get(artifactVersionId);
  check(
    (!snapshot || (snapshot.runId === binding.runId && snapshot.contentHash === source.artifactContentDigest)) &&
      (!committed || committed.contentHash === source.artifactContentDigest),
    'Assistant native iWork bundle disagrees with committed source facts.',
  );
  const held = state.iworkNativeBySourceVersionId.get(artifactVersionId) as NativeBundle | undefined;
  if (held) {
    check(
      held.bundleId === bundle.bundleId &&
        held.jobId === bundle.jobId &&
        held.source.contentDigest === source.contentDigest,
      'Assistant native iWork identity contains conflicting facts.',
    );
    check(mayFollow(held, bundle), 'Assistant native iWork lifecycle is not monotonic.');
    if (sameFact(held, bundle)) return state;
  }
  const bundles = withFact(state.iworkNativeBySourceVersionId, artifactVersionId, bundle);
  return { ...state, iworkNativeBySourceVersionId: bundles };
}
