/**
 * Versions of artifacts as Core commits them. Records are closed where all their keys are known. In the others the
 * members that this device reads are required and the rest passes, except for additions of a newer Core that have
 * readers of their own: left in place they would be compared as if they were committed.
 */
import { compareIds } from '../../shared/collation.ts';
import { asSentWithout } from '../../shared/reading/pinned.ts';
import {
  asSent,
  exact,
  list,
  nullable,
  optional,
  type Read,
  type Reader,
  record,
  refuse,
  rules,
} from '../../shared/reading/read.ts';
import { bool, code, count, digest, int, is, like, oneOf, text, time } from '../../shared/reading/values.ts';
import { assistantRunId as id } from '../assistant-run/events.ts';
import { ASSISTANT_ARTIFACT_LINEAGES, ASSISTANT_ARTIFACT_SERIES_VERSION_KEYS } from './series.ts';
import { artifactPreviewPath } from './versionPath.ts';

const PATH_MAX = 1_024; // assumed
const filePath = text(PATH_MAX);

/** A file that was committed with a version. */
export const AssistantArtifactFileFactV1 = record({
  filePath,
  mimeType: text(256),
  contentHash: digest,
  byteLength: count,
});
export type AssistantArtifactFileFactV1 = Read<typeof AssistantArtifactFileFactV1>;

/** The version that a message's card names. */
export const AssistantArtifactReferenceV1 = record({ artifactId: id, artifactVersionId: id });
export type AssistantArtifactReferenceV1 = Read<typeof AssistantArtifactReferenceV1>;

const version = asSentWithout(
  record({
    artifactId: id,
    artifactVersionId: id,
    conversationId: id,
    runId: optional(nullable(id)),
    title: text(undefined, 0),
    artifactKind: code(120),
    versionNumber: int(1),
    lineage: oneOf(ASSISTANT_ARTIFACT_LINEAGES),
    parentArtifactVersionId: optional(nullable(id)),
    fileCount: count,
    primaryFilePath: filePath,
    /** Of all files together. */
    contentHash: digest,
    createdAt: time,
  }),
  ['series', ...ASSISTANT_ARTIFACT_SERIES_VERSION_KEYS],
);
export type AssistantArtifactVersionV1 = Read<typeof version>;

const preview = asSent(
  record({
    capability: asSentWithout(record({ runtime: code(120), canPreview: bool }), ['imagePreviewMode']),
    currentAttempt: nullable(
      asSent(
        record({
          attemptId: id,
          artifactVersionId: id,
          status: code(120),
          errorCode: optional(nullable(code(160))),
        }),
      ),
    ),
    /** May be an earlier version of the artifact. */
    lastKnownGood: nullable(asSent(record({ artifactVersionId: id, previewUrl: text() }))),
  }),
);
export type AssistantArtifactPreviewV1 = Read<typeof preview>;

const snapshot = exact({
  version,
  files: list(asSent(AssistantArtifactFileFactV1)),
  manifest: asSent(record({ entrypoint: filePath, files: list(filePath) })),
  preview,
});

function isConsistent({ version, files, manifest, preview }: Read<typeof snapshot>): boolean {
  const paths = new Set(files.map(file => file.filePath));
  const { artifactId, artifactVersionId, primaryFilePath } = version;
  const { currentAttempt, lastKnownGood } = preview;
  return (
    files.length === version.fileCount &&
    paths.size === files.length &&
    paths.has(primaryFilePath) &&
    manifest.entrypoint === primaryFilePath &&
    manifest.files.length === files.length &&
    manifest.files.every(path => paths.has(path)) &&
    (currentAttempt === null || currentAttempt.artifactVersionId === artifactVersionId) &&
    (lastKnownGood === null ||
      lastKnownGood.previewUrl === artifactPreviewPath('core', { ...lastKnownGood, artifactId }))
  );
}

/** A version with its files, and with what Core knows of its preview. */
export const AssistantArtifactSnapshotV1 = rules(snapshot, (value, report) => {
  if (!isConsistent(value)) report('Artifact snapshot facts are inconsistent.');
});
export type AssistantArtifactSnapshotV1 = Read<typeof AssistantArtifactSnapshotV1>;

export const AssistantArtifactSnapshotResponseV1 = exact({
  ok: optional(is(true)),
  artifact: AssistantArtifactSnapshotV1,
});
export type AssistantArtifactSnapshotResponseV1 = Read<typeof AssistantArtifactSnapshotResponseV1>;

const DIGITS = /^(?:0|[1-9]\d*)$/;

/** A whole number that may also arrive as the text of a query. */
export function wireInteger(minimum: number, maximum: number): Reader<number> {
  const whole = int(minimum, maximum);
  return (value, issues) => {
    if (typeof value !== 'string') return whole(value, issues);
    if (!DIGITS.test(value)) return refuse(issues);
    const got = whole(Number(value));
    if (got === undefined) {
      issues?.push({ code: 'rule', path: [], message: 'Query integer is outside public bounds.' });
    }
    return got;
  };
}

/** The place of a version among those of its conversation: when it was made, and its id. */
export const assistantArtifactCursorForV1 = ({
  createdAt,
  artifactVersionId,
}: Pick<AssistantArtifactVersionV1, 'createdAt' | 'artifactVersionId'>): string =>
  `${Date.parse(createdAt)}:${artifactVersionId}`;

function parts(cursor: string): [number, string] {
  const colon = cursor.indexOf(':');
  const milliseconds = cursor.slice(0, Math.max(0, colon));
  return [/^\d+$/.test(milliseconds) ? Number(milliseconds) : Number.NaN, cursor.slice(colon + 1)];
}

/** Negative when the left one comes first, 0 when both are the same place. */
export function compareArtifactCursors(left: string, right: string): number {
  const [leftMs, leftId] = parts(left);
  const [rightMs, rightId] = parts(right);
  return leftMs - rightMs || compareIds(leftId, rightId);
}

const cursorText = like(/^\d+:.+$/, 1_024);
const page = exact({
  conversationId: id,
  artifacts: list(AssistantArtifactSnapshotV1),
  cursor: exact({
    /** The page begins behind this place. */
    requestedAfterCursor: nullable(cursorText),
    nextCursor: nullable(cursorText),
    hasMore: bool,
    limit: wireInteger(1, Number.MAX_SAFE_INTEGER),
  }),
});

function isCanonical({ conversationId, artifacts, cursor }: Read<typeof page>): boolean {
  const { requestedAfterCursor, nextCursor, hasMore, limit } = cursor;
  const cursors = artifacts.map(({ version }) => assistantArtifactCursorForV1(version));
  const versions = new Set(artifacts.map(({ version }) => version.artifactVersionId));
  const isAscending = cursors.every((place, at) => {
    const before = at === 0 ? requestedAfterCursor : cursors[at - 1]!;
    return before === null || compareArtifactCursors(before, place) < 0;
  });
  return (
    artifacts.every(({ version }) => version.conversationId === conversationId) &&
    versions.size === artifacts.length &&
    isAscending &&
    nextCursor === (cursors.at(-1) ?? requestedAfterCursor) &&
    (hasMore ? artifacts.length === limit : artifacts.length <= limit)
  );
}

/** Versions of a conversation, oldest first. */
export const AssistantArtifactConversationPageV1 = rules(page, (value, report) => {
  if (!isCanonical(value)) report('Artifact page must be exclusive, ascending and canonical.');
});
export type AssistantArtifactConversationPageV1 = Read<typeof AssistantArtifactConversationPageV1>;
