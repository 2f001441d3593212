import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  normalizeBetaCohortEnrollmentSnapshot as enrollment,
  normalizeBetaCohortFeatureFlag as flag,
  normalizeBetaBrowserBlockerSignal,
  normalizeBetaCohortDataRetentionPolicy,
} from './enrollment.ts';
import { normalizeRedactedSupportBundle as bundle, normalizeBetaFeedbackEvent as feedback } from './support.ts';

test('a place in a cohort', () => {
  const told = (value: object) => {
    const { flagKey, status, enabled, visible } = flag(value)!;
    return [flagKey, status, enabled, visible];
  };
  const rows: [object, unknown[]][] = [
    [{ status: 'rollout', enabled: true }, ['unknown', 'enabled', true, true]],
    [{ key: 'x', visible: 'hidden' }, ['x', 'unknown', false, false]],
    [{ key: 'x', status: 'TRUE' }, ['x', 'enabled', false, false]],
    [{ key: 'x', isEnabled: 0 }, ['x', 'disabled', false, false]],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(told(value), expected);
  assert.equal(enrollment({ support: 'priority' })?.support, undefined);
  assert.equal(enrollment({ support: { level: 'priority' } })?.support?.supportLevel, 'priority');
  assert.equal(enrollment({ status: 'ok' })?.readinessStatus, 'ready');
  const snapshot = { userId: 'u', features: { a: 1 }, generatedAt: 't' };
  const { userId, tier, features, source, generatedAt } = enrollment({ entitlement: { snapshot } })!.entitlement!;
  assert.deepStrictEqual([userId, tier, features, source, generatedAt], ['u', 'free', { a: 1 }, 'gateway-v4', 't']);
  const retention = normalizeBetaCohortDataRetentionPolicy({ class: 'hold' })!;
  assert.deepStrictEqual(
    [retention.dataRetentionClass, retention.exportAllowed, retention.deleteAllowed, retention.tombstoneRequired],
    ['legal_hold', false, false, true],
  );
  const blocker = normalizeBetaBrowserBlockerSignal({ reason: 'hcaptcha', retryability: 'perhaps' })!;
  assert.deepStrictEqual([blocker.blockerKind, 'retryability' in blocker], ['captcha_required', false]);
  assert.equal(enrollment({}), undefined);
});

test('a support bundle keeps the facts that it names, and no content', () => {
  const sent = {
    secretsIncluded: true,
    rawContentIncluded: true,
    redactionLevel: 'approved',
    metadata: { redacted: false },
    transcript: 'secret',
    password: 'secret',
    requestId: 'r',
    conversationId: 'c',
    tool_results: [{ tool: 'a' }, { note: 'no name' }, { name: 'b' }],
    memoryCitations: [{ sourceId: 's' }],
  };
  const got = bundle(sent)!;
  assert.ok(!JSON.stringify(got).includes('secret"'));
  const flags = [got.rawContentIncluded, got.secretsIncluded, got.fullPageContentIncluded, got.artifactFilesIncluded];
  assert.deepStrictEqual([flags, got.metadata], [[false, false, false, false], { redacted: true }]);
  assert.deepStrictEqual(
    [got.redactionLevel, got.toolResults.length, got.raw.toolResultCount],
    ['support_approved', 2, 3],
  );
  assert.deepStrictEqual(
    got.memoryCitationQuality.map(({ quality }) => quality),
    ['partial'],
  );
  assert.equal(bundle({ id: 'b' })?.redactionLevel, 'redacted_summary');

  const event = feedback({ category: 'juggling', supportBundle: sent, title: 't' })!;
  assert.deepStrictEqual(
    [event.category, event.status, event.requestId, event.conversationId],
    ['other', 'open', 'r', 'c'],
  );
  assert.deepStrictEqual(event.raw, { category: 'juggling', supportBundle: got.raw, title: 't' });
  assert.equal(feedback([]), undefined);
});
