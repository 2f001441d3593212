import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createArtifactDeliveryClient, parseAssistantArtifactConversionResponse } from './artifactDelivery.ts';
import {
  assistantArtifactPreviewNotReadyOf,
  assistantArtifactWebLaunchBindingKey,
  parseAssistantArtifactBffLaunchResponse,
  parseAssistantArtifactBffPreviewResponse,
} from './assistantArtifactPreviewTransport.ts';
import {
  mergeAssistantArtifactConversion,
  mergeAssistantArtifactPreviewDescriptor,
  mergeAssistantArtifactRepairReceipt,
  mergeAssistantIWorkNativeDocument,
} from './assistantArtifactSideFacts.ts';
import { createAssistantArtifactState, mergeAssistantArtifactBffSnapshot } from './assistantArtifactState.ts';
import { HASH, OTHER_HASH, snapshotOf } from './testing/snapshots.ts';

const h32 = 'a'.repeat(32);
const expected = { artifactId: 'a1', artifactVersionId: 'v2' };
const [early, late] = ['2026-03-01T08:00:00.000Z', '2026-03-01T09:00:00.000Z'];
const attempt = { attemptId: 't1', artifactVersionId: 'v2', status: 'succeeded', errorCode: null, startedAt: early };
const stateWith = (preview: object = { currentAttempt: attempt }) =>
  mergeAssistantArtifactBffSnapshot(createAssistantArtifactState('c1'), {
    ok: true,
    artifact: snapshotOf('v2', { preview }),
  });

const shown = { level: 'full_preview', label: 'Full Preview' };
const profiles = { cspProfile: 'csp', sandboxProfile: 'scripts_blocked_v1' };
const html = 'text/html; charset=utf-8';
const renderer = {
  deliveryId: 'd',
  contentDigest: HASH,
  mimeType: html,
  byteLength: 12,
  capability: { renderer: 'r', ...profiles, ...shown },
};
const preview = {
  artifactId: 'a1',
  requestedArtifactVersionId: 'v2',
  deliveredArtifactVersionId: 'v2',
  selection: 'requested_version',
  attempt: { attemptId: 't1', artifactVersionId: 'v2' },
  content: { byteLength: 12, mimeType: html, contentHash: HASH },
  capability: { runtime: 'html', ...shown },
  delivery: { mode: 'controlled_renderer', previewUrl: '/api/artifacts/a1/versions/v2/preview', ...profiles, renderer },
};
const answer = (change: object = {}) => ({ ok: true, preview: { ...preview, ...change } });

test('a preview is taken once, and only where the committed version supports it', () => {
  const state = stateWith();
  const merge = (of = state, change: object = {}) =>
    mergeAssistantArtifactPreviewDescriptor(of, answer(change), expected);
  const held = merge();
  assert.equal(held.previewDescriptorsByRequestedVersionId.get('v2')?.['artifactId'], 'a1');
  assert.equal(merge(held), held);
  const refused: [() => unknown, RegExp][] = [
    [() => merge(held, { content: { ...preview.content, extra: 1 } }), /conflicting facts/],
    [() => merge(createAssistantArtifactState('c1')), /precedes its committed version/],
    [() => merge(stateWith({})), /capability or attempt facts/],
    [() => merge(state, { selection: 'last_known_good' }), /last-known-good facts/],
    [
      () => mergeAssistantArtifactPreviewDescriptor(state, answer(), { ...expected, artifactVersionId: 'v3' }),
      /requested version/,
    ],
  ];
  for (const [work, message] of refused) assert.throws(work, message);
  for (const previewUrl of [
    '/v1/artifacts/a1/versions/v2/preview',
    '/api/artifacts/a1/versions/v2/preview?x',
    '//h/p',
  ]) {
    const delivery = { ...preview.delivery, previewUrl };
    assert.throws(() => parseAssistantArtifactBffPreviewResponse(answer({ delivery })), { code: /transport_invalid/ });
  }
});

const conversion = {
  conversionId: `preview_conversion_${h32}`,
  attemptId: 'x',
  lifecycle: 'processing',
  failure: null,
  result: null,
  binding: { domain: 'assistant', conversationId: 'c1', runId: 'r1', artifactId: 'a1', sourceArtifactVersionId: 'v2' },
  source: { contentDigest: HASH, byteLength: 12, detectedMimeType: 'text/html' },
  converter: { profileId: 'raster' },
  capabilities: { preview: false, view: false },
  lastKnownGood: null,
  createdAt: early,
  updatedAt: early,
};
const succeeded = {
  lifecycle: 'succeeded',
  capabilities: { preview: true, view: true },
  updatedAt: late,
  result: {
    delivery: { ...renderer, conversionReceipt: { sourceContentDigest: HASH } },
    derivedArtifactVersionId: 'd',
  },
  lastKnownGood: { relationship: 'advanced', artifactVersionId: 'd' },
};

test('a conversion only goes forward, and carries the preview that it came to', () => {
  const merge = (of: ReturnType<typeof stateWith>, change: object = {}) =>
    mergeAssistantArtifactConversion(of, { ok: true, conversion: { ...conversion, ...change } }, expected);
  const running = merge(stateWith({}));
  assert.equal(merge(running), running);
  const done = merge(running, succeeded);
  const ofRaster = answer({
    attempt: { attemptId: 'x', artifactVersionId: 'v2' },
    capability: { runtime: 'raster', ...shown },
    delivery: { ...preview.delivery, renderer: succeeded.result.delivery },
  });
  const describe = (of: typeof done) => mergeAssistantArtifactPreviewDescriptor(of, ofRaster, expected);
  assert.ok(describe(done).previewDescriptorsByRequestedVersionId.has('v2'));
  assert.throws(() => describe(running), /capability or attempt facts/);
  assert.throws(() => merge(done), /not monotonic/);
  assert.throws(() => merge(done, { ...succeeded, updatedAt: '2026-03-02T00:00:00Z' }), /not monotonic/);
  assert.throws(() => merge(running, { attemptId: 'y' }), /identity contains conflicting facts/);
  assert.throws(
    () => merge(stateWith(), { source: { ...conversion.source, contentDigest: OTHER_HASH } }),
    /source facts/,
  );
  const other = { conversionId: `preview_conversion_${'b'.repeat(32)}` };
  assert.equal(merge(done, other), done);
  const newer = merge(done, { ...other, createdAt: late, updatedAt: late });
  assert.equal(newer.conversionsBySourceVersionId.get('v2')?.['conversionId'], other.conversionId);
  const elsewhere = { ...expected, artifactVersionId: 'v1' };
  assert.throws(() => parseAssistantArtifactConversionResponse({ ok: true, conversion }, elsewhere), {
    code: 'assistant_artifact_conversion_transport_invalid',
  });
});

test('a repair receipt moves only the times of a waiting attempt; a native document stays with its job', () => {
  const repair = { repairAttemptId: 'p', artifactId: 'a1', baseArtifactVersionId: 'v2', status: 'pending' };
  const merge = (of: ReturnType<typeof stateWith>, createdAt: string, updatedAt: string) =>
    mergeAssistantArtifactRepairReceipt(of, { repairAttempt: { ...repair, createdAt, updatedAt } }, expected);
  const held = merge(stateWith(), late, late);
  const moved = merge(held, early, early).repairAttemptsById.get('p');
  assert.deepEqual([moved?.createdAt, moved?.updatedAt, moved?.reasonCode], [early, late, null]);
  assert.equal(merge(held, late, late), held);
  assert.throws(() => merge(createAssistantArtifactState('c1'), late, late), /committed base version/);

  const bundle = {
    type: 'artifact_native_document.bundle.v1',
    bundleId: `native_document_bundle_${h32}`,
    jobId: `native_document_job_${h32}`,
    binding: conversion.binding,
    lifecycle: 'queued',
    generation: 1,
    source: {
      family: 'pages',
      mimeType: 'application/vnd.apple.pages',
      byteLength: 12,
      contentDigest: HASH,
      artifactContentDigest: HASH,
    },
    converter: {
      profileId: 'iwork_native_v1',
      workerPlatform: 'darwin/arm64',
      nativeApplication: 'Pages',
      buildId: 'b',
    },
    preview: null,
    companion: null,
    failure: null,
    lastKnownGood: null,
    createdAt: early,
    updatedAt: early,
  };
  const native = (of: ReturnType<typeof stateWith>, change: object = {}) =>
    mergeAssistantIWorkNativeDocument(of, { ok: true, bundle: { ...bundle, ...change } }, expected);
  const first = native(stateWith());
  assert.equal(native(first), first);
  assert.throws(() => native(first, { jobId: `native_document_job_${'b'.repeat(32)}` }), /identity contains/);
  assert.throws(
    () => native(stateWith(), { source: { ...bundle.source, artifactContentDigest: OTHER_HASH } }),
    /source facts/,
  );
  assert.throws(() => native(stateWith(), { converter: { ...bundle.converter, nativeApplication: 'Keynote' } }), {
    code: 'assistant_iwork_native_transport_invalid',
  });
});

test('a launch is just the one that was asked for', () => {
  const input = { ...expected, runId: 'r1', descriptor: preview };
  const binding = {
    domain: 'assistant',
    runId: 'r1',
    artifactId: 'a1',
    artifactVersionId: 'v2',
    deliveryId: 'd',
    contentDigest: HASH,
  };
  const launch = (change: object = {}, of: object = {}) =>
    parseAssistantArtifactBffLaunchResponse(
      { ok: true, launch: { binding, expiresAt: late, interaction: true, ...change } },
      { ...input, interaction: true, ...of },
      Date.parse(early),
    );
  assert.equal(launch().launch.interaction, true);
  const refused: [object, object][] = [
    [{ expiresAt: early }, {}],
    [{ interaction: false }, {}],
    [{ binding: { ...binding, runId: 'r2' } }, {}],
    [{}, { artifactVersionId: 'v3' }],
    [
      {},
      {
        descriptor: { ...preview, requestedArtifactVersionId: 'v3', selection: 'last_known_good' },
        artifactVersionId: 'v3',
      },
    ],
  ];
  for (const [change, of] of refused)
    assert.throws(() => launch(change, of), { code: /preview_transport_invalid/ }, JSON.stringify(change));
  assert.equal(assistantArtifactWebLaunchBindingKey(input), JSON.stringify(['r1', 'a1', 'v2', 'v2', 'd', HASH]));

  const code = 'assistant_artifact_preview_not_ready';
  const cases: [unknown, unknown][] = [
    [{ body: { code, reason: 'raster_worker_unavailable' } }, { reason: 'raster_worker_unavailable' }],
    [{ body: { code, reason: 'toString' } }, { reason: null }],
    [{ body: { code: 'other' } }, null],
    [null, null],
  ];
  for (const [error, found] of cases)
    assert.deepEqual(assistantArtifactPreviewNotReadyOf(error), found, JSON.stringify(error));
});

test('a delivery grant leads to the file that it names', async () => {
  const grantId = `delivery_grant_${h32}`;
  const grant = {
    type: 'artifact_delivery.grant.v1',
    grantId,
    ...expected,
    contentType: 'application/pdf',
    contentDigest: HASH,
    byteLength: 1,
    disposition: 'inline',
    expiresAt: late,
    deliveryUrl: `/v1/artifact-delivery/content/${grantId}/${'t'.repeat(43)}`,
  };
  const asked: string[] = [];
  const client = (sent: unknown, base?: string) =>
    createArtifactDeliveryClient(async path => {
      asked.push(path);
      return sent;
    }, base).createGrant({ ...expected, fileId: `native_document_file_${h32}`, disposition: 'inline' });
  const { navigationUrl } = await client({ ok: true, grant }, '/x//');
  assert.deepEqual(
    [navigationUrl, asked],
    [`/api/artifact-delivery/open/${grantId}/${'t'.repeat(43)}`, ['/x//grants']],
  );
  await assert.rejects(client({ ok: true, grant, more: 1 }), /response is invalid/);
  const other = { ...grant, grantId: `delivery_grant_${'b'.repeat(32)}` };
  await assert.rejects(client({ ok: true, grant: other }), /not bound to its grant/);
});
