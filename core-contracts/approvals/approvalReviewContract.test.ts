import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type ApprovalReviewV1,
  approvalNeedsNativeReview,
  approvalReviewActionLabel,
  approvalReviewPath,
  approvalReviewRunCommand,
  isNativeApprovalSignature,
  parseApprovalReview,
  parseApprovalReviewResponse,
} from './approvalReviewContract.ts';
import { testReview } from './testing/testReview.ts';

const signature = {
  version: 'vesk-native-approval-v1',
  deviceId: 'a'.repeat(64),
  signedAt: 1,
  nonce: 'n'.repeat(22),
  reviewDigest: 'b'.repeat(64),
  signature: `${'s'.repeat(86)}==`,
};

test('a review is read whole or not at all', () => {
  const review = testReview({ aiNote: { source: 'model', text: 'I clean up.' }, fullParams: null });
  assert.deepEqual(parseApprovalReview({ ...review, more: 1 }), review);
  assert.deepEqual(parseApprovalReviewResponse({ ok: true, review }), review);
  const { aiNote: _, ...noNote } = review;
  const { fullParams: __, ...noParams } = review;
  const unreadable: unknown[] = [
    noNote,
    noParams,
    { ...review, aiNote: { source: 'person', text: 'x' } },
    { ...review, recoverable: 'maybe' },
    { ...review, kind: 'other' },
    { ...review, actionLabel: { zh: '', en: 'x'.repeat(8001) } },
    { ...review, binding: { ...review.binding, bindingDigest: 'B'.repeat(64) } },
  ];
  for (const value of unreadable) assert.equal(parseApprovalReview(value), null, JSON.stringify(value));
  const long = 'x'.repeat(100_000);
  assert.equal(parseApprovalReview({ ...review, object: long })?.object, long);
  assert.equal(parseApprovalReviewResponse(null), null);
});

const policy = (policyVersion: string): Partial<ApprovalReviewV1> => ({
  binding: { ...testReview().binding, policyVersion },
});
const rule: [string, Partial<ApprovalReviewV1>, object, boolean][] = [
  ['a plain review', {}, {}, false],
  ['parameters to be looked at', { expandRequired: true }, {}, true],
  ['what cannot be undone', { recoverable: 'not_recoverable' }, {}, true],
  ['a command', { action: 'desktop.run_command' }, {}, true],
  ['a high risk', policy('p1|risk:high'), {}, true],
  ['a high risk and a blank', policy('p1|risk:high '), {}, false],
  ['a high risk in capitals', policy('p1|RISK:HIGH'), {}, false],
  ['a risk that the person saw', {}, { riskAcknowledged: true }, true],
  ['a risk in words', {}, { riskAcknowledged: 'true' }, false],
  [
    'a step that its card confirms',
    { ...policy('p1|card_only'), expandRequired: true, recoverable: 'not_recoverable' },
    { riskAcknowledged: true },
    false,
  ],
];
for (const [name, review, body, isNative] of rule) {
  test(`${isNative ? 'finished' : 'not finished'} in a box of the system: ${name}`, () => {
    assert.equal(approvalNeedsNativeReview(testReview(review), { ...body }), isNative);
  });
}

test('the command that a card shows is the one that would run', () => {
  const run = (fullParams: unknown, action = 'desktop.run_command') =>
    approvalReviewRunCommand(testReview({ action, fullParams, directory: '/work' }));
  assert.deepEqual(run({ capability: 'x', params: { command: 'ls', cwd: '/' } }), { command: 'ls', cwdScope: '/work' });
  assert.deepEqual(run({ params: { command: '' } }), { command: null, cwdScope: '/work' });
  assert.equal(run({ params: { command: 'ls' } }, 'desktop.open'), null);
  assert.equal(approvalReviewActionLabel(testReview(), 'ZH-tw'), '打开文件');
});

test('a review is asked for by what Core can name only', () => {
  const id = `command_plan_${'a'.repeat(32)}`;
  assert.equal(approvalReviewPath({ kind: 'command_plan', id }), `/v1/commands/approval-reviews/command_plan/${id}`);
  assert.equal(approvalReviewPath({ kind: 'device_task', id: '..' }), null);
  assert.equal(approvalReviewPath({ kind: 'constructor', id }), null);
});

test('only a whole signature of a device counts', () => {
  assert.equal(isNativeApprovalSignature(signature), true);
  const others = [
    { more: 1 },
    { signedAt: 0 },
    { signedAt: 1.5 },
    { signature: 's'.repeat(79) },
    { signature: `${'s'.repeat(86)}===` },
    { reviewDigest: null },
  ];
  for (const other of others)
    assert.equal(isNativeApprovalSignature({ ...signature, ...other }), false, JSON.stringify(other));
});
