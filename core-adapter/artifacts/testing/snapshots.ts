/** Versions as the BFF answers them, for tests. */
import { assistantArtifactCursorForV1 } from '../../../core-contracts/artifacts/assistantArtifact.ts';
import { artifactPreviewPath } from '../../../core-contracts/artifacts/versionPath.ts';

export const HASH = 'a'.repeat(64);
export const OTHER_HASH = 'b'.repeat(64);
const createdAt = '2026-03-01T08:00:00.000Z';

export const fileFact = (filePath = 'index.html', change: object = {}) => ({
  filePath,
  mimeType: 'text/html',
  contentHash: HASH,
  byteLength: 12,
  ...change,
});

/** The second version of an artifact, whose first one still has a preview. */
export function snapshotOf(artifactVersionId = 'v2', change: { version?: object; preview?: object } = {}) {
  const version = {
    artifactId: 'a1',
    artifactVersionId,
    conversationId: 'c1',
    runId: 'r1' as string | null,
    title: 'Report',
    artifactKind: 'web_page',
    versionNumber: 2,
    lineage: 'repair',
    parentArtifactVersionId: 'v1' as string | null,
    fileCount: 1,
    primaryFilePath: 'index.html',
    contentHash: HASH,
    createdAt,
    ...change.version,
  };
  return {
    version,
    files: [fileFact()],
    manifest: { entrypoint: 'index.html', files: ['index.html'] },
    preview: {
      capability: { runtime: 'html', canPreview: true },
      currentAttempt: { attemptId: 't1', artifactVersionId, status: 'running', errorCode: null, startedAt: createdAt },
      lastKnownGood: {
        artifactVersionId: 'v1',
        previewUrl: artifactPreviewPath('browser', { ...version, artifactVersionId: 'v1' }),
        readyAt: createdAt,
      },
      ...change.preview,
    },
  };
}
export type SentSnapshot = ReturnType<typeof snapshotOf>;

export const pageOf = (artifacts: readonly SentSnapshot[], cursor: object = {}) => {
  const last = artifacts.at(-1);
  const nextCursor = last ? assistantArtifactCursorForV1(last.version) : null;
  return {
    conversationId: 'c1',
    artifacts,
    cursor: { requestedAfterCursor: null, nextCursor, hasMore: false, limit: 50, ...cursor },
  };
};
