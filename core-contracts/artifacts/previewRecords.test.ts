import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Reader, reasons } from '../../shared/reading/read.ts';
import { ArtifactDeliveryGrantV1 } from './deliveryGrant.ts';
import { httpsOrigin, identifier, mimeType, rendererPath } from './forms.ts';
import { IWORK_FAMILIES, IWorkNativeDocumentBundleV1 } from './nativeDocument.ts';
import { ArtifactPreviewCapabilityManifestV1 } from './previewCapability.ts';
import { ArtifactPreviewConversionResponseV1, AssistantArtifactPreviewDeliveryResponseV1 } from './previewDelivery.ts';

const h32 = '0123456789abcdef'.repeat(2);
const digest = h32 + h32;
const [early, late] = ['2026-01-01T00:00:00Z', '2026-01-01T01:00:00+00:30'];

/** Each good value reads; each changed one is refused for the reason that is named, or for any. */
function table(read: Reader<unknown>, good: object, cases: [object, string | null][]) {
  assert.deepStrictEqual(reasons(read, good), []);
  for (const [change, reason] of cases) {
    const issues = reasons(read, { ...good, ...change });
    const told = issues.map(({ message }) => message ?? '');
    if (reason === null) assert.deepStrictEqual(issues, [], JSON.stringify(change));
    else assert.ok(told.length > 0 && (reason === '' || told.includes(reason)), `${JSON.stringify(change)}: ${told}`);
  }
}

test('forms of texts', () => {
  const rows: [Reader<string>, string, boolean][] = [
    [identifier, 'a_b.c:d-9', true],
    [identifier, ' a', false],
    [identifier, 'a/b', false],
    [mimeType, 'text/html; charset=utf-8', true],
    [mimeType, 'text/html;charset=utf-8', true],
    [mimeType, 'text/html; charset=UTF-8', false],
    [mimeType, 'text/html; q=1', false],
    [mimeType, 'Text/html', false],
    [rendererPath, '/renderer/v1/previews/p_1/content', true],
    [rendererPath, '/renderer/v1/previews/p%2f1/content', false],
    [rendererPath, '/renderer/v1/previews/../content', false],
    [rendererPath, 'https://a.example/renderer/v1/previews/p/content', false],
    [httpsOrigin, 'https://a.example:8443/', true],
    [httpsOrigin, 'https://a.example', false],
    [httpsOrigin, 'https://a.example/b/', false],
    [httpsOrigin, 'https://me@a.example/', false],
    [httpsOrigin, 'http://a.example/', false],
    [httpsOrigin, 'https://a%2eexample/', false],
  ];
  for (const [read, text, reads] of rows) assert.equal(read(text), reads ? text : undefined, text);
});

test('delivery grants', () => {
  const deliveryUrl = `/v1/artifact-delivery/content/delivery_grant_${h32}/${'t'.repeat(43)}`;
  const grant = {
    type: 'artifact_delivery.grant.v1',
    grantId: `delivery_grant_${h32}`,
    artifactId: 'a',
    artifactVersionId: 'v',
    contentType: 'application/pdf',
    contentDigest: digest,
    byteLength: 67_108_864,
    disposition: 'inline',
    deliveryUrl,
    expiresAt: early,
  };
  table(ArtifactDeliveryGrantV1, grant, [
    [{ byteLength: 67_108_865 }, ''],
    [{ byteLength: 0 }, ''],
    [{ deliveryUrl: `${deliveryUrl}t` }, ''],
    [{ deliveryUrl: `${deliveryUrl}?a` }, ''],
    [{ note: 1 }, ''],
  ]);
});

test('what can be shown may only be viewed, the rest only be downloaded', () => {
  const card = {
    level: 'file_card',
    label: 'File Card',
    renderer: null,
    ready: false,
    allowedActions: ['download'],
    allowedMimeTypes: [],
    maxByteLength: 2_000_000,
    networkAllowlist: [],
    cspProfile: 'artifact_sandbox_v1',
    sandboxProfile: 'scripts_blocked_v1',
    cachePolicy: 'private_no_store',
  };
  const full = {
    level: 'full_preview',
    label: 'Full Preview',
    renderer: 'r',
    ready: true,
    allowedActions: ['view'],
    allowedMimeTypes: ['text/html'],
  };
  const facts = 'Preview capability manifest facts are inconsistent.';
  table(ArtifactPreviewCapabilityManifestV1, card, [
    [{ allowedActions: ['download', 'view'] }, facts],
    [{ allowedActions: ['view', 'download'] }, 'Allowed actions must be unique and canonical.'],
    [{ maxByteLength: 2_000_001 }, ''],
    [full, null],
    [{ ...full, label: 'Managed Preview' }, facts],
    [{ ...full, ready: false }, facts],
    [{ ...full, networkAllowlist: Array.from({ length: 9 }, (_, at) => `https://${at}.example/`) }, ''],
  ]);
});

test('conversions', () => {
  const delivery = {
    contentDigest: digest,
    mimeType: 'image/png',
    byteLength: 1,
    conversionReceipt: { sourceContentDigest: digest },
  };
  const conversion = {
    conversionId: `preview_conversion_${h32}`,
    attemptId: 'a',
    lifecycle: 'succeeded',
    failure: null,
    binding: { domain: 'assistant', conversationId: 'c', runId: 'r', artifactId: 'a', sourceArtifactVersionId: 'v' },
    source: { contentDigest: digest, byteLength: 1, detectedMimeType: 'image/tiff' },
    converter: { profileId: 'raster_v1' },
    result: { delivery, derivedArtifactVersionId: 'd' },
    capabilities: { preview: true, view: true },
    lastKnownGood: { relationship: 'advanced', artifactVersionId: 'd' },
    createdAt: early,
    updatedAt: late,
    addedLater: 1,
  };
  const response = { ok: true, conversion };
  const failed = { lifecycle: 'failed', result: null, failure: {}, lastKnownGood: null };
  const facts = 'Conversion lifecycle, capability, and LKG facts are inconsistent.';
  const cases: [object, string | null][] = [
    [{ lastKnownGood: null }, facts],
    [{ lastKnownGood: { relationship: 'advanced', artifactVersionId: 'x' } }, facts],
    [{ updatedAt: '2025-12-31T23:59:59Z' }, facts],
    [failed, facts],
    [{ ...failed, capabilities: { preview: false, view: false } }, null],
  ];
  table(
    ArtifactPreviewConversionResponseV1,
    response,
    cases.map(([change, why]) => [{ conversion: { ...conversion, ...change } }, why]),
  );
  assert.equal(ArtifactPreviewConversionResponseV1(response), response);
});

test('preview descriptors', () => {
  const shown = { level: 'full_preview', label: 'Full Preview' };
  const profiles = { cspProfile: 'csp', sandboxProfile: 'box' };
  const content = { byteLength: 10, mimeType: 'video/mp4', contentHash: digest };
  const renderer = {
    deliveryId: 'd',
    contentDigest: digest,
    mimeType: 'video/mp4',
    byteLength: 10,
    capability: { renderer: 'controlled_video_mp4_v1', ...profiles, ...shown },
  };
  const delivery = {
    mode: 'controlled_renderer',
    previewUrl: '/v1/artifacts/a%2Fb/versions/v/preview',
    ...profiles,
    renderer,
  };
  const preview = {
    artifactId: 'a/b',
    requestedArtifactVersionId: 'v',
    deliveredArtifactVersionId: 'v',
    selection: 'requested_version',
    attempt: { attemptId: 't', artifactVersionId: 'v' },
    content,
    capability: { runtime: 'r', ...shown },
    delivery,
  };
  const identity = 'Preview delivery identity is inconsistent.';
  const tooLarge = 'Only the controlled MP4 renderer permits larger preview content.';
  const large = { ...content, byteLength: 2_000_001 };
  const cases: [object, string | null][] = [
    [{ requestedArtifactVersionId: 'w' }, identity],
    [{ requestedArtifactVersionId: 'w', selection: 'last_known_good' }, null],
    [{ delivery: { ...delivery, previewUrl: '/v1/artifacts/a/b/versions/v/preview' } }, identity],
    [{ delivery: { ...delivery, cspProfile: 'other' } }, identity],
    [{ content: large, delivery: { ...delivery, renderer: { ...renderer, byteLength: 2_000_001 } } }, null],
    [{ content: large, delivery: { ...delivery, mode: 'inline' } }, tooLarge],
  ];
  table(
    AssistantArtifactPreviewDeliveryResponseV1,
    { preview },
    cases.map(([change, why]) => [{ preview: { ...preview, ...change } }, why]),
  );
});

test('native documents', () => {
  const file = (role: string, mimeType: string) => ({
    fileId: `native_document_file_${h32}`,
    role,
    mimeType,
    byteLength: 1,
    contentDigest: digest,
    contentUrl: '/c',
  });
  const bundle = {
    type: 'artifact_native_document.bundle.v1',
    bundleId: `native_document_bundle_${h32}`,
    jobId: `native_document_job_${h32}`,
    lifecycle: 'succeeded',
    generation: 0,
    createdAt: early,
    updatedAt: early,
    binding: { domain: 'assistant', conversationId: 'c', runId: 'r', artifactId: 'a', sourceArtifactVersionId: 'v' },
    source: { family: 'pages', mimeType: 'm', byteLength: 1, contentDigest: digest, artifactContentDigest: digest },
    converter: {
      profileId: 'iwork_native_v1',
      workerPlatform: 'darwin/arm64',
      nativeApplication: 'Pages',
      buildId: 'b',
    },
    preview: file('preview', 'application/pdf'),
    companion: file('companion', IWORK_FAMILIES.pages.companionMimeType),
    failure: null,
    lastKnownGood: { relationship: 'preserved', bundleId: `native_document_bundle_${h32}` },
  };
  const waiting = { preview: null, companion: null, lastKnownGood: null };
  const facts = 'Native document lifecycle and delivery facts are inconsistent.';
  table(IWorkNativeDocumentBundleV1, bundle, [
    [{ lastKnownGood: null }, facts],
    [{ companion: file('companion', 'text/plain') }, facts],
    [{ ...waiting, lifecycle: 'queued' }, null],
    [{ ...waiting, lifecycle: 'cancelled' }, facts],
    [{ ...waiting, lifecycle: 'queued', failure: { code: 'x' } }, facts],
    [{ note: 1 }, ''],
  ]);
});
