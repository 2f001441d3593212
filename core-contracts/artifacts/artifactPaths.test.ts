import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as paths from './artifactPaths.ts';

const rows = (cases: [got: unknown, expected: unknown][]) => {
  for (const [got, expected] of cases) assert.deepStrictEqual(got, expected);
};

test('paths inside an artifact never leave it', () => {
  const clean = paths.sanitizeArtifactRelativePath;
  rows([
    [clean('a/./b//c'), 'a/b/c'],
    [clean('/a\\b'), 'a/b'],
    [clean('a/../b'), 'b'],
    [clean('../x'), ''],
    [clean('a/../../x'), ''],
    [clean('a\0b'), ''],
    [clean(7), ''],
    [paths.pathnameFromUrlLike('https://a.example'), '/'],
    [paths.pathnameFromUrlLike('https://a.example/b/c?d#e'), '/b/c'],
    [paths.pathnameFromUrlLike('//a.example/b'), '/b'],
    [paths.pathnameFromUrlLike('/b'), ''],
  ]);
});

test('only addresses of artifacts are looked at', () => {
  const allowed = [
    '/api/artifacts/a/preview',
    'https://a.example/x/api/artifacts/a',
    '//a.example/api/artifacts/a?b=../c',
  ];
  const refused = [
    ...['', 'index.html', '/api/auth/me', 'https://a.example/', 7, null],
    'javascript://x%0aalert(1)/api/artifacts/a',
    'file:///x/api/artifacts/a',
    '/api/artifacts/../auth/logout',
    '/api/artifacts/%2E%2e/auth/logout',
    '/api/artifacts/a%2f..%2F..%2fauth/logout',
    '/api/artifacts/.\t./auth/logout',
    '/api/artifacts/..\\auth',
    'https://me@a.example/api/artifacts/a',
    '/api/artifacts/a?from=sandbox:/x',
  ];
  for (const path of allowed) assert.ok(paths.isAllowedArtifactPreviewPath(path), path);
  for (const path of refused) assert.ok(!paths.isAllowedArtifactPreviewPath(path), String(path));
  const openable = ['/api/artifacts/a', 'https://a.example/b', 'java\tscript:alert(1)', 'file:///etc/passwd'];
  assert.deepStrictEqual(openable.map(paths.isOpenableArtifactAddress), [true, true, false, false]);
});

test('the best address of a manifest', () => {
  const best = paths.bestArtifactPreviewPath;
  rows([
    [best({ artifact_id: 'a b', entrypoint: 'x y/index.html' }), '/api/artifacts/a%20b/preview?path=x%20y/index.html'],
    [best({ id: 'a', previewEntrypoint: 'https://e.example/', entrypoint: '../b' }), '/api/artifacts/a/preview'],
    [best({ entrypoint: 'index.html' }), ''],
    [best({ id: '..', preview_url: '/api/artifacts/b/preview' }), '/api/artifacts/b/preview'],
    [paths.buildScopedArtifactDownloadPath({ id: '..' }), ''],
    [paths.buildScopedArtifactDownloadPath({ id: '$&\ud800' }), '/api/artifacts/%24%26%EF%BF%BD/download'],
    [best(null), ''],
  ]);
});

test('what a file is, told by its name', () => {
  const format = paths.artifactExportFormatFromPath;
  rows([
    [
      [paths.artifactKindFromPath('a.TS'), paths.artifactMimeTypeFromPath('a.ts')],
      ['web_project', 'application/octet-stream'],
    ],
    [
      [paths.artifactKindFromPath('a/b'), paths.artifactMimeTypeFromPath('a/b')],
      ['text', 'application/octet-stream'],
    ],
    [
      [format('a.ts', 'web_project'), format('a.ts', 'Web_Project', true)],
      ['zip', 'html'],
    ],
    [
      [format('a.pptx', 'office'), format('a', 'office'), format('a', 'office', true)],
      ['pptx', 'office', 'html'],
    ],
    [
      [format('a', 'pdf'), format('a', 'archive'), format('a.gz', ''), format(null, null)],
      ['pdf', 'file', 'gz', 'file'],
    ],
    [
      [
        paths.artifactFilePreviewable('a.pdf'),
        paths.artifactFilePreviewable('a.zip'),
        paths.artifactFilePreviewable('a.exe'),
      ],
      [true, false, false],
    ],
    [paths.inferRuntimeArtifactKind({}, 'a', 'text/html; charset=utf-8'), 'file'],
    [paths.inferRuntimeArtifactKind({ type: 'HTML' }, 'a', ''), 'html'],
    [paths.inferRuntimeArtifactKind({}, 'a.PNG', ''), 'image'],
  ]);
});

test('artifacts that a text names', () => {
  const text =
    'See artifact://team/a/b.html, artifact:///x.pdf and again artifact://team/a/./b.html; artifact://team/../c.md.';
  assert.ok(paths.CLOUD_ARTIFACT_PATH_PATTERN.test(text));
  assert.deepStrictEqual(paths.extractCloudArtifactRefsFromText(text), [
    { bucket: 'team', path: 'a/b.html' },
    { bucket: 'gateway', path: 'x.pdf' },
  ]);
  assert.deepStrictEqual(paths.extractCloudArtifactRefsFromText(null), []);
});
