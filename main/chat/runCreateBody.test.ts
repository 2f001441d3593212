import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildDesktopAssistantRunCreateBody,
  definiteRunCreateRefusal,
  settleRunCreateFailure,
} from './runCreateBody.ts';

const ids = { conversationId: 'c', runId: 'r', clientMessageId: 'm', assistantMessageId: 'a' };
const input = { ...ids, userText: '  hello\n', attachments: [] };
const refId = (at: number) => `device_local_ref_${at.toString(16).padStart(32, '0')}`;
const policy = { mode: 'controlled_substitution', candidates: ['a/b'] };
const ref = (at: number) => ({ kind: 'message', conversationId: 'c', messageId: `m${at}` });

test('a body begins with its fixed fields, in their order', () => {
  assert.deepEqual(Object.entries(buildDesktopAssistantRunCreateBody(input)), [
    ...Object.entries(ids),
    ['idempotencyKey', 'm'],
    ['userText', 'hello'],
    ['attachments', []],
  ]);
});

for (const [name, chosen, sent] of [
  ['a chosen model leaves no effort', { effortTier: 'deep', modelSelectionId: 's' }, { modelSelectionId: 's' }],
  ['an effort goes without a model', { effortTier: 'deep' }, { effortTier: 'deep' }],
  ['a policy needs a model', { modelPolicy: policy }, {}],
  [
    'a policy goes with a model',
    { modelPolicy: policy, modelSelectionId: 's' },
    { modelSelectionId: 's', modelPolicy: policy },
  ],
  ['words are exact', { permissionMode: 'Ask', desktopPermissionLevel: 'root', effortTier: 'most' }, {}],
  ['a mode goes', { permissionMode: 'bypass' }, { permissionMode: 'bypass' }],
  ['an image model has its length', { requestedImageModelId: 'm'.repeat(161) }, {}],
  ['an image model goes', { requestedImageModelId: 'm'.repeat(160) }, { requestedImageModelId: 'm'.repeat(160) }],
  ['nine sources are none', { sourceRefs: Array.from({ length: 9 }, (_, at) => ref(at)) }, {}],
  [
    'empty choices are absent',
    { runTarget: null, artifactReference: null, modelSelectionId: '', deviceLocalRefIds: [] },
    {},
  ],
  ['a record with a function in it is no data', { runTarget: { bindingId: () => 1 } }, {}],
  [
    'local files are distinct, and 32 of them at most',
    { deviceLocalRefIds: [refId(0), 'x', refId(0), ...Array.from({ length: 40 }, (_, at) => refId(at + 1))] },
    { deviceLocalAttachments: Array.from({ length: 32 }, (_, at) => ({ refId: refId(at) })) },
  ],
] as const) {
  test(name, () => {
    const fixed = buildDesktopAssistantRunCreateBody(input);
    assert.deepEqual(buildDesktopAssistantRunCreateBody({ ...input, ...chosen }), { ...fixed, ...sent });
  });
}

test('some codes promise that there is no run', () => {
  const code = 'device_local_attachment_ref_invalid';
  const body = { ok: false, error: { code, message: '  Gone. ' } };
  assert.deepEqual(definiteRunCreateRefusal(409, body), { code, message: 'Gone.' });
  assert.equal(definiteRunCreateRefusal(400, body), null);
  assert.equal(definiteRunCreateRefusal(409, { code: 'assistant_run_unique_conflict' }), null);
  const long = definiteRunCreateRefusal(409, { code, message: '😀'.repeat(401) });
  assert.equal(long?.message, '😀'.repeat(400));
});

test('a refusal leaves nothing to stop, a failure may', () => {
  const seen: unknown[] = [];
  const settle = (status: number, data: unknown) =>
    settleRunCreateFailure({
      status,
      data,
      sent: {},
      fallbackMessage: () => 'Failed.',
      log: refusal => seen.push(refusal),
      acknowledge: () => seen.push('acknowledged'),
    });
  const quota = settle(402, { ok: false, code: 'plan_tier_required', quota: { requiredTier: 'video' } });
  assert.ok(quota.refused);
  const { quotaRefusal, ...failure } = quota.failure;
  assert.deepEqual(failure, { error: 'Failed.', preflightFailed: true, errorCode: 'plan_tier_required' });
  assert.equal(quotaRefusal?.selection, 'video');
  assert.deepEqual(seen.splice(0), [{ status: 402, code: 'plan_tier_required' }, 'acknowledged']);

  for (const [status, data] of [
    [500, { code: 'x' }],
    [409, { code: 'assistant_run_idempotency_conflict' }],
    [429, { code: 'slow_down' }],
    [400, {}],
  ] as const) {
    const failed = settle(status, data);
    assert.equal(failed.refused, false);
    assert.equal(!failed.refused && failed.error.status, status);
  }
  assert.deepEqual(seen, []);
});
