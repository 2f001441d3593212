import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assistantRunQuotaResumeAt, parseAssistantRunQuotaRefusal } from './quotaRefusal.ts';

const at = '2026-07-01T00:00:00.000Z';
const refused = { ok: false, code: 'plan_tier_required', message: 'No.', quota: { weekResetAt: at, packBalance: -3 } };
const read = {
  code: 'plan_tier_required',
  message: 'No.',
  windowResetAt: null,
  weekResetAt: at,
  planId: null,
  exhausted: null,
  overageAllowed: null,
  packBalance: -3,
  requiredTier: null,
};

for (const [name, answer, expected] of [
  ['what does not read is null alone', { ...refused, quota: { ...refused.quota, requiredTier: 'ultra' } }, read],
  ['an own time wins also when it does not read', { ...refused, weekResetAt: 'soon' }, { ...read, weekResetAt: null }],
  ['a null time leaves the quota’s', { ...refused, weekResetAt: null }, read],
  ['another code is no quota refusal', { ...refused, code: 'not_found' }, null],
  ['a success is none', { ...refused, ok: true }, null],
] as const) {
  test(name, () => assert.deepEqual(parseAssistantRunQuotaRefusal(answer), expected));
}

test('a refused run may start again when the time that it used up begins anew', () => {
  const both = { windowResetAt: 'window', weekResetAt: 'week' };
  for (const [code, exhausted, resets, expected] of [
    ['plan_tier_required', 'week', both, null],
    ['credit_week_exhausted', null, both, 'week'],
    ['credit_window_exhausted', 'week', both, 'week'],
    ['credit_window_exhausted', 'window', both, 'window'],
    ['credit_window_exhausted', 'window', { ...both, windowResetAt: null }, 'week'],
  ] as const) {
    assert.equal(assistantRunQuotaResumeAt({ code, exhausted, ...resets }), expected, code);
  }
});
