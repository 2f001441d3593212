import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  markdownChunkTotalOfFileName,
  normalizeRunModelPolicy,
  RunCreateHttpError,
  runCreatePreflightRefusal,
} from './runCreateRefusals.ts';

const quota = (body: unknown) => {
  const { code, requiredTier } = body as { code: string; requiredTier?: string };
  return requiredTier === 'odd' ? null : { code, requiredTier: requiredTier ?? null };
};
const refusal = (status: number, body: unknown) => runCreatePreflightRefusal(status, body, {}, quota);

test('a refusal is one that Core made before it wrote anything', () => {
  const code = 'assistant_conversation_run_active';
  const message = ` ${'😀'.repeat(500)}`;
  assert.deepEqual(refusal(409, { error: { code, message } }), {
    code,
    status: 409,
    message: '😀'.repeat(400),
    quotaRefusal: null,
  });
  for (const [status, body] of [
    [409, { code: 'run_idempotency_conflict' }],
    [409, { code: 'run_unique_conflict' }],
    ...[408, 425, 429, 500, 503, 0, 400.5].map(transient => [transient, { code }]),
    [400, { code: 'x'.repeat(121) }],
    [400, { code: 7, error: 'bad' }],
    [400, null],
  ] as [number, unknown][]) {
    assert.equal(refusal(status, body), null, `${status} ${JSON.stringify(body)}`);
  }
  const selection = (requiredTier: string) =>
    refusal(402, { code: 'plan_tier_required', requiredTier })?.quotaRefusal?.selection;
  assert.deepEqual(['video', 'image', 'standard'].map(selection), ['video', 'image', 'text']);
  assert.equal(refusal(402, { code: 'quota_window_exhausted', requiredTier: 'video' })?.quotaRefusal?.selection, null);
  assert.equal(refusal(402, { code: 'plan_tier_required', requiredTier: 'odd' })?.quotaRefusal, null);
  assert.equal(new RunCreateHttpError('Away.', 503, { error: { code } }).code, code);
});

test('a policy grants exactly the models that the user chose', () => {
  const policy = { mode: 'controlled_substitution', candidates: ['a/b', 'c@1'] };
  assert.deepEqual(normalizeRunModelPolicy({ ...policy, later: 1 }), policy);
  const whole = {
    ...policy,
    maxPricePerMillionUsd: null,
    data: { denyDataCollection: 'true', zeroDataRetention: true },
  };
  assert.deepEqual(normalizeRunModelPolicy(whole), {
    ...whole,
    data: { denyDataCollection: false, zeroDataRetention: true },
  });
  for (const change of [
    { mode: 'fixed' },
    { candidates: [] },
    { candidates: ['a', 'a'] },
    { candidates: ['a', 'b c'] },
    { candidates: [...'abcdefghi'] },
    { maxPricePerMillionUsd: 0 },
    { maxPricePerMillionUsd: 100_001 },
    { maxPricePerMillionUsd: '5' },
  ]) {
    assert.equal(normalizeRunModelPolicy({ ...policy, ...change }), null, JSON.stringify(change));
  }
});

test('the parts of a long message', () => {
  const names = ['message-part-02-of-05.md', 'message-part-1-of-0.md', 'notes.md', 'xmessage-part-1-of-2.md', null];
  assert.deepEqual(names.map(markdownChunkTotalOfFileName), [5, null, null, null, null]);
});
