/**
 * What is known of the artifacts of one conversation. A committed version never changes: a later reading that disagrees
 * is kept as a conflict beside what is held. The state is a value, and a step that changes nothing gives the same one.
 */
import type {
  AssistantArtifactFileFactV1,
  AssistantArtifactPreviewV1,
  AssistantArtifactReferenceV1,
} from '../../core-contracts/artifacts/assistantArtifact.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import {
  type AssistantArtifactFactConflict,
  differingFields,
  sameFact,
  withFactConflicts,
} from './assistantArtifactFactConflicts.ts';
import { withoutAssistantArtifactSeries } from './assistantArtifactSeries.ts';
import {
  type AssistantArtifactPage,
  type AssistantArtifactSnapshot,
  parseAssistantArtifactBffConversationPage,
  parseAssistantArtifactBffSnapshot,
  parseAssistantArtifactBffSnapshotResponse,
} from './assistantArtifactTransport.ts';

type Fact = Readonly<JsonRecord>;
type ByVersionId<T> = ReadonlyMap<string, T>;

export interface AssistantArtifactVersionFact {
  readonly artifactId: string;
  readonly primaryFilePath: string;
  readonly contentHash: string;
}
export interface AssistantArtifactFileFact extends Readonly<AssistantArtifactFileFactV1> {
  readonly artifactId: string;
}
export interface AssistantArtifactRepairAttempt extends Fact {
  readonly repairAttemptId: string;
  readonly artifactId: string;
  readonly baseArtifactVersionId: string;
  readonly status: string;
  readonly reasonCode: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface AssistantArtifactState {
  readonly conversationId: string;
  readonly snapshotsByVersionId: ByVersionId<AssistantArtifactSnapshot>;
  readonly committedVersionFactsByVersionId: ByVersionId<AssistantArtifactVersionFact>;
  /** In the order of their paths. */
  readonly fileFactsByVersionId: ByVersionId<readonly AssistantArtifactFileFact[]>;
  readonly manifestFactsByVersionId: ByVersionId<{ readonly artifactId: string }>;
  readonly previewDescriptorsByRequestedVersionId: ByVersionId<Fact>;
  readonly conversionsBySourceVersionId: ByVersionId<Fact>;
  readonly iworkNativeBySourceVersionId: ByVersionId<Fact>;
  readonly repairAttemptsById: ReadonlyMap<string, AssistantArtifactRepairAttempt>;
  /** Where the next page of the conversation's versions begins. */
  readonly cursor: Readonly<AssistantArtifactPage['cursor']>;
  /** Absent until there is one. */
  readonly factConflicts?: readonly AssistantArtifactFactConflict[];
}

/** Facts that contradict each other beyond what can be kept side by side. */
export class AssistantArtifactStateConflictError extends Error {
  override readonly name = 'AssistantArtifactStateConflictError';
}
const conflict = (message: string) => new AssistantArtifactStateConflictError(message);

export const createAssistantArtifactState = (conversationId: string): AssistantArtifactState => ({
  conversationId,
  snapshotsByVersionId: new Map(),
  committedVersionFactsByVersionId: new Map(),
  fileFactsByVersionId: new Map(),
  manifestFactsByVersionId: new Map(),
  previewDescriptorsByRequestedVersionId: new Map(),
  conversionsBySourceVersionId: new Map(),
  iworkNativeBySourceVersionId: new Map(),
  repairAttemptsById: new Map(),
  cursor: { requestedAfterCursor: null, nextCursor: null, hasMore: false, limit: 50 },
});

export const clearAssistantArtifactState = ({ conversationId }: AssistantArtifactState): AssistantArtifactState =>
  createAssistantArtifactState(conversationId);

export function checkArtifactConversation(state: AssistantArtifactState, conversationId: unknown): void {
  if (conversationId !== state.conversationId)
    throw conflict('Assistant artifact fact belongs to another conversation.');
}

/** Throws when the version is known as one of another artifact. */
export function checkArtifactVersionIdentity(
  state: AssistantArtifactState,
  { artifactId, artifactVersionId }: AssistantArtifactReferenceV1,
): void {
  const held = [
    state.snapshotsByVersionId.get(artifactVersionId)?.version,
    state.committedVersionFactsByVersionId.get(artifactVersionId),
    state.fileFactsByVersionId.get(artifactVersionId)?.[0],
    state.manifestFactsByVersionId.get(artifactVersionId),
  ];
  if (held.some(fact => fact && fact.artifactId !== artifactId)) {
    throw conflict('Assistant artifact version identity contains conflicting facts.');
  }
}

/** Whether a conversion began with the primary file of the version as it was committed. */
export function matchesCommittedSource(
  state: AssistantArtifactState,
  artifactVersionId: string,
  source: { contentDigest: string; byteLength: number; detectedMimeType: string },
): boolean {
  const snapshot = state.snapshotsByVersionId.get(artifactVersionId);
  const version = snapshot?.version ?? state.committedVersionFactsByVersionId.get(artifactVersionId);
  const files = [...(snapshot?.files ?? []), ...(state.fileFactsByVersionId.get(artifactVersionId) ?? [])];
  const primary = files.filter(file => file.filePath === version?.primaryFilePath);
  return (
    primary.length > 0 &&
    primary.every(
      file =>
        file.contentHash === source.contentDigest &&
        file.byteLength === source.byteLength &&
        file.mimeType === source.detectedMimeType,
    )
  );
}

/** What tells one preview from another: times take no part. */
const previewIdentity = ({ capability, currentAttempt, lastKnownGood }: AssistantArtifactPreviewV1) => ({
  capability,
  currentAttempt: currentAttempt && {
    attemptId: currentAttempt.attemptId,
    artifactVersionId: currentAttempt.artifactVersionId,
    status: currentAttempt.status,
    errorCode: currentAttempt.errorCode ?? null,
  },
  lastKnownGood: lastKnownGood && {
    artifactVersionId: lastKnownGood.artifactVersionId,
    previewUrl: lastKnownGood.previewUrl,
  },
});

/** What was committed stays as it is held; the preview and the series are as Core told them last. */
function mergeHeldSnapshot(heldWhole: AssistantArtifactSnapshot, incomingWhole: AssistantArtifactSnapshot) {
  const held = withoutAssistantArtifactSeries(heldWhole);
  const incoming = withoutAssistantArtifactSeries(incomingWhole);
  const { artifactId, artifactVersionId, runId = null } = held.version;
  const conflicts: AssistantArtifactFactConflict[] = [];
  const note = (kind: AssistantArtifactFactConflict['kind'], fields: readonly string[]) =>
    conflicts.push({ artifactId, artifactVersionId, runId, kind, fields });

  const committed: string[] = [];
  for (const part of ['version', 'files', 'manifest'] as const) {
    differingFields(held[part], incoming[part], part, committed);
  }
  if (committed.length > 0) note('committed', committed);

  let { preview } = held;
  if (!sameFact(preview, incoming.preview)) {
    if (sameFact(previewIdentity(preview), previewIdentity(incoming.preview))) {
      note('preview', differingFields(preview, incoming.preview, 'preview'));
    } else {
      preview = incoming.preview;
    }
  }

  const series = incomingWhole.series ?? heldWhole.series;
  const isHeld = preview === held.preview && sameFact(series, heldWhole.series);
  return { snapshot: isHeld ? heldWhole : { ...held, preview, ...(series && { series }) }, conflicts };
}

/** The state with these versions; nothing of them is taken when one belongs elsewhere. */
function withSnapshots(
  state: AssistantArtifactState,
  snapshots: readonly AssistantArtifactSnapshot[],
): AssistantArtifactState {
  const { snapshotsByVersionId: held } = state;
  const conflicts: AssistantArtifactFactConflict[] = [];
  const changed: [string, AssistantArtifactSnapshot][] = [];
  for (const incoming of snapshots) {
    const { version } = incoming;
    checkArtifactConversation(state, version.conversationId);
    checkArtifactVersionIdentity(state, version);
    const known = held.get(version.artifactVersionId);
    const merged = known ? mergeHeldSnapshot(known, incoming) : { snapshot: incoming, conflicts: [] };
    conflicts.push(...merged.conflicts);
    if (merged.snapshot !== known) changed.push([version.artifactVersionId, merged.snapshot]);
  }
  const factConflicts = withFactConflicts(state.factConflicts, conflicts);
  if (changed.length === 0 && factConflicts === state.factConflicts) return state;
  return {
    ...state,
    ...(changed.length > 0 && { snapshotsByVersionId: new Map([...held, ...changed]) }),
    ...(factConflicts && { factConflicts }),
  };
}

/** Merges a page of the conversation's versions. */
export function mergeAssistantArtifactBffPage(
  state: AssistantArtifactState,
  input: unknown,
  /** An empty first page may have been read before Core knew of what is held. */
  { preserveTransientEmpty = false }: { preserveTransientEmpty?: boolean } = {},
): AssistantArtifactState {
  const { conversationId, artifacts, cursor } = parseAssistantArtifactBffConversationPage(input);
  checkArtifactConversation(state, conversationId);
  const { requestedAfterCursor } = cursor;
  if (preserveTransientEmpty && artifacts.length === 0 && requestedAfterCursor === null) return state;
  if (requestedAfterCursor !== null && requestedAfterCursor !== state.cursor.nextCursor) {
    throw conflict('Assistant artifact page is not the next exclusive page.');
  }
  const next = withSnapshots(state, artifacts);
  return sameFact(next.cursor, cursor) ? next : { ...next, cursor };
}

/** Merges Core's answer about one version. */
export const mergeAssistantArtifactBffSnapshot = (
  state: AssistantArtifactState,
  input: unknown,
): AssistantArtifactState => withSnapshots(state, [parseAssistantArtifactBffSnapshotResponse(input).artifact]);

/** Merges one version that came in an answer about something else. */
export const mergeAssistantArtifactReferencedSnapshot = (
  state: AssistantArtifactState,
  input: unknown,
): AssistantArtifactState => withSnapshots(state, [parseAssistantArtifactBffSnapshot(input)]);
