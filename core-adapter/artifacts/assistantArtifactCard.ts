/** The card that the window shows for the version which a message brought. */
import { AssistantArtifactReferenceV1 } from '../../core-contracts/artifacts/assistantArtifact.ts';
import { compareIds } from '../../shared/collation.ts';
import { parse } from '../../shared/reading/pinned.ts';
import {
  type AssistantArtifactSeriesFacts,
  type AssistantArtifactSeriesTable,
  assistantArtifactSnapshotSeries,
  resolveAssistantArtifactSeriesVersion,
} from './assistantArtifactSeries.ts';
import {
  type AssistantArtifactRepairAttempt,
  type AssistantArtifactState,
  AssistantArtifactStateConflictError,
  checkArtifactVersionIdentity,
} from './assistantArtifactState.ts';
import type { AssistantArtifactSnapshot } from './assistantArtifactTransport.ts';

/** The reference in its canonical form. Throws for a version that nobody committed. */
export function assertAssistantArtifactCardCommitted(
  state: AssistantArtifactState,
  input: unknown,
): AssistantArtifactReferenceV1 {
  const reference = parse(AssistantArtifactReferenceV1, input);
  checkArtifactVersionIdentity(state, reference);
  const { artifactVersionId } = reference;
  if (
    !state.snapshotsByVersionId.has(artifactVersionId) &&
    !state.committedVersionFactsByVersionId.has(artifactVersionId)
  ) {
    throw new AssistantArtifactStateConflictError('Assistant artifact card precedes its committed version fact.');
  }
  return reference;
}

/** Null while only the event that committed the version is known. */
export const resolveAssistantArtifactCard = (
  state: AssistantArtifactState,
  input: unknown,
): AssistantArtifactSnapshot | null =>
  state.snapshotsByVersionId.get(assertAssistantArtifactCardCommitted(state, input).artifactVersionId) ?? null;

function newestRepair(
  { repairAttemptsById }: AssistantArtifactState,
  { artifactId, artifactVersionId }: AssistantArtifactReferenceV1,
): AssistantArtifactRepairAttempt | null {
  const [newest = null] = [...repairAttemptsById.values()]
    .filter(one => one.artifactId === artifactId && one.baseArtifactVersionId === artifactVersionId)
    .sort((left, right) => {
      if (left.updatedAt !== right.updatedAt) return left.updatedAt > right.updatedAt ? -1 : 1;
      return compareIds(left.repairAttemptId, right.repairAttemptId);
    });
  return newest;
}

/** The table of the series: the version's own, or that of the artifact which it went into. */
function seriesTable(
  { snapshotsByVersionId }: AssistantArtifactState,
  artifactId: string,
  own: AssistantArtifactSeriesFacts | null,
): AssistantArtifactSeriesTable | null {
  if (own?.versions?.length) return { seriesArtifactId: own.seriesId ?? artifactId, versions: own.versions };
  const target = own?.supersededBy?.artifactId ?? own?.seriesId;
  if (!target || (target === artifactId && !own?.supersededBy)) return null;
  let newest: AssistantArtifactSnapshot | null = null;
  for (const one of snapshotsByVersionId.values()) {
    if (one.version.artifactId !== target || !one.series?.versions?.length) continue;
    if (!newest || one.version.versionNumber > newest.version.versionNumber) newest = one;
  }
  return newest && { seriesArtifactId: target, versions: newest.series?.versions ?? [] };
}

export function cardSeries(
  state: AssistantArtifactState,
  snapshot: AssistantArtifactSnapshot,
): AssistantArtifactSeriesFacts | null {
  const own = assistantArtifactSnapshotSeries(snapshot);
  const { artifactId, artifactVersionId, runId = null } = snapshot.version;
  const table = seriesTable(state, artifactId, own);
  return resolveAssistantArtifactSeriesVersion(own, { artifactId, artifactVersionId, runId }, table);
}

export type AssistantArtifactCardView = NonNullable<ReturnType<typeof presentAssistantArtifactCard>>;

/** Null while no snapshot of the version is held. */
export function presentAssistantArtifactCard(state: AssistantArtifactState, input: unknown) {
  const snapshot = resolveAssistantArtifactCard(state, input);
  if (!snapshot) return null;
  const { version, files, preview } = snapshot;
  const { artifactVersionId } = version;
  const primaryFile = files.find(file => file.filePath === version.primaryFilePath);
  const series = cardSeries(state, snapshot);
  const pending = state.factConflicts?.find(
    one => one.artifactVersionId === artifactVersionId && one.kind === 'committed',
  );
  return {
    artifactId: version.artifactId,
    artifactVersionId,
    title: version.title,
    artifactKind: version.artifactKind,
    versionNumber: version.versionNumber,
    lineage: version.lineage,
    fileCount: version.fileCount,
    files: files.map(({ filePath, mimeType, byteLength }) => ({ filePath, mimeType, byteLength })),
    ...(primaryFile && { primaryFileMimeType: primaryFile.mimeType }),
    createdAt: version.createdAt,
    preview: {
      capability: preview.capability,
      currentAttempt: preview.currentAttempt,
      lastKnownGood: preview.lastKnownGood,
      // A card never shows its artifact by itself: a preview is launched on its own way.
      available: false,
      unavailableReason: 'controlled_renderer_unavailable',
      descriptor: state.previewDescriptorsByRequestedVersionId.get(artifactVersionId) ?? null,
    },
    repair: newestRepair(state, version),
    conversion: state.conversionsBySourceVersionId.get(artifactVersionId) ?? null,
    nativeDocument: state.iworkNativeBySourceVersionId.get(artifactVersionId) ?? null,
    ...(series && { series }),
    ...(pending && { factsPending: { fields: pending.fields } }),
  };
}
