import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { test } from 'node:test';
import { reasons } from '../../shared/reading/read.ts';
import {
  AssistantArtifactConversationPageV1,
  AssistantArtifactFileFactV1,
  AssistantArtifactSnapshotV1,
  compareArtifactCursors,
  wireInteger,
} from './assistantArtifact.ts';

const hash = 'a'.repeat(64);
const file = (filePath: string) => ({ filePath, mimeType: 'text/html', contentHash: hash, byteLength: 1 });
const path = (id: string) => `/v1/artifacts/a%201/versions/${id}/preview`;

function version(artifactVersionId: string, createdAt = '2026-03-01T08:00:00.000Z') {
  return {
    version: {
      artifactId: 'a 1',
      artifactVersionId,
      conversationId: 'c',
      title: 'Page',
      artifactKind: 'web_page',
      versionNumber: 1,
      lineage: 'create',
      fileCount: 2,
      primaryFilePath: 'x',
      contentHash: hash,
      createdAt,
      later: 'kept',
    },
    files: [file('x'), file('y')],
    manifest: { entrypoint: 'x', files: ['y', 'x'] },
    preview: {
      capability: { runtime: 'html', canPreview: true },
      currentAttempt: { attemptId: 't', artifactVersionId, status: 'failed', errorCode: 'late' },
      lastKnownGood: { artifactVersionId: 'v0', previewUrl: path('v0') },
    },
  };
}
const said = (issues: ReturnType<typeof reasons>) => issues.map(({ message, code }) => message ?? code);

test('the facts of a version fit together', () => {
  const whole = version('v1');
  assert.deepEqual(AssistantArtifactSnapshotV1(whole), whole);
  assert.ok(AssistantArtifactFileFactV1({ ...file('x'), mimeType: 'application/octet-stream', byteLength: 0 }));

  const { preview, manifest } = whole;
  const lastKnownGood = { artifactVersionId: 'v0', previewUrl: path('v1') };
  const broken = [
    { files: [file('x')] },
    { files: [file('x'), file('x')] },
    { version: { ...whole.version, primaryFilePath: 'z' }, manifest: { ...manifest, entrypoint: 'z' } },
    { manifest: { ...manifest, entrypoint: 'y' } },
    { manifest: { ...manifest, files: ['x'] } },
    { manifest: { ...manifest, files: ['x', 'z'] } },
    { preview: { ...preview, currentAttempt: { ...preview.currentAttempt, artifactVersionId: 'v0' } } },
    { preview: { ...preview, lastKnownGood } },
  ];
  for (const change of broken) {
    const issues = reasons(AssistantArtifactSnapshotV1, { ...whole, ...change });
    assert.deepEqual(said(issues), ['Artifact snapshot facts are inconsistent.'], JSON.stringify(change));
  }
  // Additions that have readers of their own must have been taken off.
  const capability = { ...preview.capability, imagePreviewMode: 'direct' };
  for (const change of [
    { previewBlocker: null },
    { version: { ...whole.version, seriesId: 's' } },
    { preview: { ...preview, capability } },
  ]) {
    assert.deepEqual(
      said(reasons(AssistantArtifactSnapshotV1, { ...whole, ...change })),
      ['unrecognized_keys'],
      JSON.stringify(change),
    );
  }
});

const at = Date.parse('2026-03-01T08:00:00.000Z');
const cursor = { requestedAfterCursor: null, nextCursor: `${at}:v2`, hasMore: false, limit: 2 };
const page = (ids: string[], change: object = {}) => ({
  conversationId: 'c',
  artifacts: ids.map(id => version(id)),
  cursor: { ...cursor, ...change },
});

test('a page is exclusive, ascending and canonical', () => {
  const empty = { nextCursor: null };
  const after = (id: string) => ({ requestedAfterCursor: `${at}:${id}` });
  const table: [boolean, ReturnType<typeof page>][] = [
    [true, page(['v1', 'v2'])],
    [true, page(['v1', 'v2'], { hasMore: true, limit: '2' })],
    [true, page(['v2'], after('v1'))],
    [true, page([], empty)],
    [true, page([], after('v2'))],
    [false, page(['v1', 'v2'], { limit: 1 })],
    [false, page(['v2'], { hasMore: true })],
    [false, page(['v2', 'v1'], { nextCursor: `${at}:v1` })],
    [false, page(['v2', 'v2'])],
    [false, page(['v2'], after('v2'))],
    [false, page(['v1'])],
    [false, page([], { ...after('v1') })],
    [false, page([], { ...empty, hasMore: true, limit: 1 })],
    [false, { ...page(['v1', 'v2']), conversationId: 'd' }],
  ];
  for (const [reads, sent] of table) {
    const issues = said(reasons(AssistantArtifactConversationPageV1, sent));
    const expected = reads ? [] : ['Artifact page must be exclusive, ascending and canonical.'];
    assert.deepEqual(issues, expected, JSON.stringify(sent.cursor));
    assert.equal(AssistantArtifactConversationPageV1(sent)?.cursor.limit, reads ? 2 : undefined, JSON.stringify(sent));
  }
});

test('places are ordered by time and then by id, on every computer alike', () => {
  assert.ok(compareArtifactCursors('9:b', '10:a') < 0);
  assert.ok(compareArtifactCursors('9:b', '9:a') > 0);
  assert.ok(compareArtifactCursors('x:a', '9:b') < 0);
  assert.equal(compareArtifactCursors('9:a:b', '9:a:b'), 0);

  const module = JSON.stringify(new URL('./assistantArtifact.ts', import.meta.url).href);
  const script = `const { compareArtifactCursors } = await import(${module});
    console.log('aa'.localeCompare('ab'), compareArtifactCursors('9:aa', '9:ab'));`;
  const danish = spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, LC_ALL: 'da_DK.UTF-8' },
    encoding: 'utf8',
  });
  assert.equal(danish.stdout.trim(), '1 -1');
});

test('a whole number may arrive as the text of a query', () => {
  const read = wireInteger(0, Number.MAX_SAFE_INTEGER);
  assert.deepEqual(
    [7, '7', '0', '007', '-1', ' 7', 1.5, 2 ** 53].map(value => read(value)),
    [7, 7, 0, undefined, undefined, undefined, undefined, undefined],
  );
  assert.equal(wireInteger(1, 9)('0'), undefined);
  for (const value of ['0', '10', '9007199254740992']) {
    assert.deepEqual(said(reasons(wireInteger(1, 9), value)), ['Query integer is outside public bounds.'], value);
  }
});
