import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  converterChecksFromProbe,
  converterChecksFromReading,
  parseDocumentsConverterStatus,
  RUNNER_CONVERTER_CHECKS,
  RUNNER_CONVERTER_STATUS_KEYS,
} from './converterStatus.ts';

const answer = {
  available: true,
  installed: true,
  refreshed: false,
  reason: 'converter_sandbox_unavailable',
  version: '24.8.2',
  checks: RUNNER_CONVERTER_CHECKS.map((name, at) => ({ name, state: at === 2 ? 'skipped_test_only' : 'passed' })),
  allowedVersions: ['24.8.2'],
  checkedAt: '2026-01-02T03:04:05Z',
  converterId: 'office',
  platform: 'linux',
  sandboxProvider: null,
};

test('a status counts only when it says everything', () => {
  const status = parseDocumentsConverterStatus(answer);
  assert.deepEqual([status?.reason, status?.checks.sandbox, status?.checks.signature], [null, 'not_run', 'passed']);
  assert.deepEqual(Object.keys(answer).sort(), [...RUNNER_CONVERTER_STATUS_KEYS]);
  const { platform: _, ...short } = answer;
  const bad = [
    short,
    { ...answer, extra: 1 },
    { ...answer, checks: answer.checks.toReversed() },
    { ...answer, checks: answer.checks.slice(1) },
    { ...answer, allowedVersions: Array(33).fill('1') },
    { ...answer, checkedAt: 'today' },
  ];
  for (const value of bad) assert.equal(parseDocumentsConverterStatus(value), null, JSON.stringify(value));
});

test('a trial or a reading never makes up a passed check', () => {
  const unknown = { signature: 'unknown', patchVersion: 'unknown', sandbox: 'unknown', conversion: 'unknown' };
  assert.deepEqual(converterChecksFromProbe({ available: false })?.checks, unknown);
  const contradicting = { available: false, reason: 'converter_signature_invalid', checks: { signature: 'passed' } };
  assert.equal(converterChecksFromProbe(contradicting)?.checks.signature, 'failed');
  assert.equal(converterChecksFromProbe({ ...contradicting, available: true })?.reason, null);
  assert.equal(converterChecksFromReading({ conversion: { converterId: 'office' } })?.checks.sandbox, 'passed');
  assert.equal(
    converterChecksFromReading({ converterReason: 'converter_signature_invalid' })?.checks.conversion,
    'unknown',
  );
  assert.equal(converterChecksFromReading({ pages: 3 }), null);
});
