import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildArtifactExportActions,
  buildArtifactVersionRecord,
  cleanLiveSurfaceEditReceiptText,
  extractMessageArtifactManifests,
  isInPlaceArtifactPatchPayload,
  liveSurfaceEditReceiptText,
  looksLikeRawLiveSurfacePatchText,
} from './artifactManifests.ts';
import {
  calmManifestCategoryCopy,
  classifyArtifactManifestResponseCategory,
  normalizeArtifactPreviewStatusSnapshot as status,
} from './artifactStatus.ts';

test('the state of a preview, completed from the manifest', () => {
  const manifest = { artifactId: 'a', version: 2, previewUrl: '/p', files: [] };
  assert.deepStrictEqual(status({ status: 'ready' }, manifest), {
    type: 'artifact_preview.status',
    artifactId: 'a',
    version: 2,
    lifecycleStatus: 'available',
    conversionStatus: 'unknown',
    previewAvailable: true,
    downloadAvailable: false,
    followUpContextAvailable: true,
    metadata: {},
    raw: { status: 'ready' },
  });
  const flags = (value: unknown, of: unknown) => {
    const got = status(value, of)!;
    return [got.lifecycleStatus, got.previewAvailable, got.followUpContextAvailable, got.downloadAvailable];
  };
  const rows: [unknown, unknown, unknown[]][] = [
    [{ lifecycleStatus: '', status: 'ready', id: 'a' }, undefined, ['unknown', false, false, false]],
    [{ canPreview: 'no' }, manifest, ['available', false, false, false]],
    [{}, { downloadUrl: '/d' }, ['download_only', false, false, true]],
    [null, { files: [{ previewable: true }] }, ['unknown', true, true, true]],
  ];
  for (const [value, of, expected] of rows) assert.deepStrictEqual(flags(value, of), expected);
  assert.equal(status({ status: 'ready' }), undefined);
});

test('what an answer about a manifest came to', () => {
  const rows: [unknown, unknown, string][] = [
    [undefined, 200, 'valid'],
    ['juggled', undefined, 'valid'],
    ['juggled', '404', 'valid'],
    [undefined, 500, 'not_found'],
    ['not_found', 410, 'expired'],
    [' Not_Found ', 401, 'not_found'],
    [undefined, 403, 'access_denied'],
    [undefined, 415, 'unsupported'],
  ];
  for (const [errorCode, statusCode, expected] of rows) {
    assert.equal(classifyArtifactManifestResponseCategory({ errorCode, statusCode }), expected);
  }
  assert.equal(calmManifestCategoryCopy('toString'), calmManifestCategoryCopy('not_found'));
});

test('what can be done with an artifact', () => {
  const actions = (manifest: object) =>
    buildArtifactExportActions(manifest).map(({ id, format, url }) => [id, format, url]);
  const rows: [object, unknown[]][] = [
    [
      { id: 'a', kind: 'HTML', entrypoint: 'index.html', downloadUrl: 'https://d.example/a' },
      [
        ['preview', 'html', '/api/artifacts/a/preview?path=index.html'],
        ['download', 'html', 'https://d.example/a'],
        ['export-html', 'html', 'https://d.example/a'],
      ],
    ],
    [{ downloadUrl: '/d', entrypoint: 'a.pdf', kind: 'pdf' }, [['download', 'pdf', '/d']]],
    [{ downloadUrl: ' java\tscript:alert(1)' }, []],
    [{ downloadUrl: 'javascript:alert(1)', download_url: '/d' }, [['download', 'file', '/d']]],
    [{}, []],
  ];
  for (const [manifest, expected] of rows) assert.deepStrictEqual(actions(manifest), expected);
  const version = buildArtifactVersionRecord({ title: 'x'.repeat(200), files: [1, 2], id: 'a', kind: 'PDF' });
  assert.deepStrictEqual([version.title.length, version.fileCount, version.kind], [160, 2, 'PDF']);
  assert.deepStrictEqual([version.exportFormats, version.current], [['pdf', 'pdf'], true]);
  assert.equal(buildArtifactVersionRecord().title, 'Generated artifact');
});

test('the artifacts of a message', () => {
  const sent = { id: 'a', note: 1, version: 'two', size_bytes: '7' };
  const [artifact, ...others] = extractMessageArtifactManifests(
    { id: 'm', artifact_manifests: [{ title: 'x' }, 1, sent] },
    { now: 5 },
  );
  assert.deepStrictEqual(others, []);
  assert.deepStrictEqual(artifact, {
    id: 'a',
    note: 1,
    version: 'two',
    size_bytes: '7',
    sessionId: 'm',
    messageId: 'm',
    kind: 'file',
    title: 'Generated artifact',
    fileName: 'generated file',
    relativePath: '',
    absolutePath: '',
    fileUrl: '',
    mimeType: '',
    size: 7,
    createdAt: 5,
    updatedAt: 5,
    source: 'chat',
    raw: sent,
  });
  const own = { id: 'a', messageId: 'own', relative_path: 'p/q.png', createdAt: '1970-01-01T00:00:01Z' };
  const [kept] = extractMessageArtifactManifests({ id: 'm', artifactManifests: [own] }, { sessionId: 's' });
  const { messageId, sessionId, fileName, title, kind, createdAt } = kept!;
  assert.deepStrictEqual(
    [messageId, sessionId, fileName, title, kind, createdAt],
    ['own', 's', 'q.png', 'p/q.png', 'image', 1_000],
  );
});

test('the material of an edit is told from its summary', () => {
  const material = ['', 'x'.repeat(901), 'a ```js', '<!DOCTYPE  html>', '{ "HTML" : "x" }', '"html": "<div>"', null];
  for (const text of material) assert.ok(looksLikeRawLiveSurfacePatchText(text), String(text));
  assert.ok(!looksLikeRawLiveSurfacePatchText('Made the heading larger, and its "html" valid.'));
  assert.equal(cleanLiveSurfaceEditReceiptText('Made the\n heading larger.'), 'Made the heading larger.');
  assert.equal(liveSurfaceEditReceiptText({ summary: '{"html": "<p>"}' }), 'Updated the page.');
  assert.ok(isInPlaceArtifactPatchPayload({ updated_html: '<p>' }) && !isInPlaceArtifactPatchPayload({ html: '' }));
});
