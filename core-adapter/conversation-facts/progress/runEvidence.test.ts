import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  localRunnerEvidencePutRequest,
  readLocalRunnerEvidence,
  readLocalRunnerEvidenceClear,
  readLocalRunnerEvidenceImage,
  readLocalRunnerEvidenceList,
} from './localRunnerEvidence.ts';
import {
  readRunEvidenceClearResponse,
  readRunEvidenceListResponse,
  readRunTimelineScreenshot,
  runEvidenceErrorCode,
  runEvidenceItemPath,
  runEvidencePath,
} from './runEvidence.ts';

const hex = '0123456789abcdef'.repeat(2);
const localRef = `runner_evidence_${hex}`;
const attachmentId = `browser_attachment_${hex}`;
const at = '2026-01-01T08:00:00Z';
const MIB = 1024 * 1024;

const bare = {
  ref: localRef,
  holder: 'device',
  source: null,
  width: null,
  height: null,
  mimeType: null,
  nodeId: null,
  sha256: null,
  bytes: null,
  capturedAt: null,
  expiresAt: null,
  maskApplied: null,
  hasThumbnail: false,
};

test('a screenshot is held in one place, and the rest of its facts reads field by field', () => {
  const known = {
    source: 'vesk_use',
    width: 1,
    height: 2,
    mimeType: 'image/webp',
    nodeId: `device_node_${hex}`,
    sha256: hex + hex,
    bytes: 5 * MIB,
    capturedAt: 1_767_072_000_000,
    expiresAt: at,
    maskApplied: false,
    hasThumbnail: true,
  };
  const cases: [sent: object, read: object | null][] = [
    [{ localRef }, bare],
    [
      { attachmentId, localRef: null },
      { ...bare, ref: attachmentId, holder: 'core' },
    ],
    [{ attachmentId: `device_attachment_${hex}` }, { ...bare, ref: `device_attachment_${hex}`, holder: 'core' }],
    [
      { localRef, ...known },
      { ...bare, ...known },
    ],
    [
      { localRef, ...known, bytes: 5 * MIB + 1, capturedAt: 'today', width: 0, hasThumbnail: 1, source: 'x' },
      { ...bare, ...known, bytes: null, capturedAt: null, width: null, hasThumbnail: false, source: null },
    ],
    [{ localRef, attachmentId }, null],
    [{ attachmentId: `assistant_attachment_${hex}` }, null],
    [{}, null],
  ];
  for (const [sent, read] of cases) assert.deepEqual(readRunTimelineScreenshot(sent), read, JSON.stringify(sent));
});

test('the paths of evidence are made for sound ids only', () => {
  assert.equal(runEvidencePath('run:1'), '/api/chat/runs/run%3A1/evidence');
  assert.equal(runEvidenceItemPath('r', localRef), `/api/chat/runs/r/evidence/${localRef}`);
  assert.equal(
    runEvidenceItemPath('r', attachmentId, 'thumbnail'),
    `/api/chat/runs/r/evidence/${attachmentId}?variant=thumbnail`,
  );
  assert.equal(runEvidenceItemPath('r', localRef, 'huge'), `/api/chat/runs/r/evidence/${localRef}`);
  for (const runId of ['', 'a/b', '..', 'x'.repeat(513), null])
    assert.equal(runEvidencePath(runId), null, JSON.stringify(runId));
  assert.equal(runEvidenceItemPath('r', `${localRef}0`), null);
});

test('a refusal is told by the code of Core, else by its status', () => {
  const cases: [status: unknown, body: unknown, code: string][] = [
    [500, { error: { code: 'evidence_cleared' } }, 'evidence_cleared'],
    [413, { code: 'device_offline' }, 'device_offline'],
    [500, { error: { code: 'other' }, code: 'evidence_cleared' }, 'http_500'],
    [413, null, 'evidence_too_large'],
    [409, {}, 'device_offline'],
    [99, {}, 'evidence_unavailable'],
    [undefined, undefined, 'evidence_unavailable'],
  ];
  for (const [status, body, code] of cases)
    assert.equal(runEvidenceErrorCode(status, body), code, JSON.stringify(status));
});

test("the list of a run's evidence leaves out what does not read", () => {
  const item = { ref: localRef, state: 'available', screenshot: { localRef }, clearedAt: at, clearedReason: 'user' };
  const read = { ref: localRef, state: 'available', screenshot: bare };
  const items = (...sent: unknown[]) => readRunEvidenceListResponse({ ok: true, runId: 'r', items: sent })?.items;
  assert.deepEqual(items(item, { ...item, state: 'cleared' }, { ...item, state: 'expired', clearedReason: 'x' }), [
    read,
    { ...read, state: 'cleared', clearedAt: at, clearedReason: 'user' },
    { ...read, state: 'expired', clearedAt: at },
  ]);
  assert.deepEqual(
    items(null, { ...item, ref: attachmentId }, { ...item, state: 'lost' }, { ...item, screenshot: {} }),
    [],
  );
  assert.deepEqual(items(...Array(500).fill(null), item), []);
  for (const body of [
    null,
    { ok: 1, runId: 'r', items: [] },
    { ok: true, runId: ' r', items: [] },
    { ok: true, runId: 'r' },
  ]) {
    assert.equal(readRunEvidenceListResponse(body), null, JSON.stringify(body));
  }
});

test('a clear tells what Core and the device removed', () => {
  const answer = { ok: true, runId: 'r', core: { cleared: 0 } };
  const read = { runId: 'r', coreCleared: 0, deviceState: null, deviceCleared: null };
  assert.deepEqual(readRunEvidenceClearResponse(answer), read);
  assert.deepEqual(readRunEvidenceClearResponse({ ...answer, device: { state: 'cleared', cleared: -1 } }), {
    ...read,
    deviceState: 'cleared',
  });
  assert.equal(readRunEvidenceClearResponse({ ...answer, core: { cleared: '1' } }), null);
  assert.deepEqual(readLocalRunnerEvidenceClear({ cleared: 3, more: 1 }), { cleared: 3 });
});

test('the Runner is given a screenshot only with all that it needs', () => {
  const needed = {
    runId: 'vesk_use_local',
    source: 'preview_panel',
    mimeType: 'image/png',
    data: 'AAAA',
    width: 1,
    height: 1,
    maskApplied: true,
  };
  const more = { capturedAt: at, toolCallId: `agent_tool_call_${hex}`, stepKey: 's:1' };
  const thumbnail = { mimeType: 'image/jpeg', data: 'AA==' };
  const { maskApplied: _, ...unmasked } = needed;
  const most = 4 * Math.ceil((5 * MIB) / 3);
  const cases: [input: object, request: object | null][] = [
    [
      { ...needed, ...more, thumbnail, other: 1 },
      { ...needed, ...more, thumbnail },
    ],
    [{ ...needed, thumbnail: { ...thumbnail, data: '' }, capturedAt: 1, stepKey: ' ' }, needed],
    [{ ...needed, thumbnail: { ...thumbnail, data: 'A'.repeat(4 * Math.ceil((256 * 1024) / 3) + 1) } }, needed],
    [unmasked, null],
    [{ ...needed, data: 'A A' }, null],
    [{ ...needed, data: 'A'.repeat(most + 1) }, null],
    [{ ...needed, source: 'camera' }, null],
  ];
  for (const [input, request] of cases)
    assert.deepEqual(localRunnerEvidencePutRequest(input), request, JSON.stringify(input));
  assert.equal(localRunnerEvidencePutRequest({ ...needed, data: 'A'.repeat(most) })?.data.length, most);
});

test("the Runner's answers tell of screenshots on this computer", () => {
  const evidence = { localRef };
  assert.equal(readLocalRunnerEvidence({ attachmentId }), null);
  const image = { mimeType: 'image/png', variant: 'thumbnail', data: 'AA==', evidence };
  assert.deepEqual(readLocalRunnerEvidenceImage(image), {
    dataUrl: 'data:image/png;base64,AA==',
    mimeType: 'image/png',
    variant: 'thumbnail',
    evidence: bare,
  });
  for (const wrong of [{ variant: 'small' }, { data: '' }, { evidence: {} }, { mimeType: 'text/html' }]) {
    assert.equal(readLocalRunnerEvidenceImage({ ...image, ...wrong }), null, JSON.stringify(wrong));
  }
  const items = [{ runId: 'r', evidence }, { runId: 'a b', evidence }, { runId: 'r' }];
  assert.deepEqual(readLocalRunnerEvidenceList({ items, usage: { bytes: 0, quotaBytes: 0, runs: 0 } }), {
    items: [{ runId: 'r', evidence: bare }],
    usage: { bytes: 0, quotaBytes: null, retentionDays: null, runs: 0 },
  });
  assert.equal(readLocalRunnerEvidenceList({ items, usage: {} }), null);
});
