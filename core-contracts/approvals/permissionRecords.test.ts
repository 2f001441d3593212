import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeVeskPermissionGuidanceEvent as consentEvent } from './permissionGuidance.ts';
import {
  buildVeskPermissionDecisionPayload as answer,
  normalizeVeskUsePermissionDecision,
  normalizeVeskUsePermissionDecisionRecord,
  buildScopedLiveSurfaceStreamUrl as streamUrl,
} from './permissionRecords.ts';

test('decisions that come from elsewhere', () => {
  const handedOff = normalizeVeskUsePermissionDecision({ status: 'desktop_handoff_required' });
  assert.deepStrictEqual(handedOff, {
    type: 'vesk_use.permission_decision.v1',
    decision: 'desktop_handoff_required',
    allowed: false,
    browserAssistAllowed: false,
    desktopLocalAllowed: false,
    confirmationRequired: false,
    blocked: false,
    reason: 'desktop_handoff_required',
    handoffSurface: 'desktop_local',
    gatingTier: 'high_risk_step_up',
  });
  const flags = (value: object) => {
    const { decision, browserAssistAllowed, blocked, allowed, gatingTier } = normalizeVeskUsePermissionDecision(value)!;
    return [decision, browserAssistAllowed, blocked, allowed, gatingTier];
  };
  const rows: [object, unknown[]][] = [
    [{ decision: 'juggle' }, ['blocked', false, true, false, 'platform_review_required']],
    [{ browserAssistAllowed: 'yes' }, ['blocked', true, true, false, 'platform_review_required']],
    [{ decision: 'browser_assist_allowed' }, ['browser_assist_allowed', true, false, true, 'safe_passthrough']],
    [{ decision: 'blocked', allowed: true }, ['blocked', false, true, true, 'platform_review_required']],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(flags(value), expected);
  assert.equal(normalizeVeskUsePermissionDecision({}), undefined);
});

test('the short form carries no content', () => {
  const sent = {
    kind: 'blocked',
    reason: 'x'.repeat(400),
    requires_user_interaction: false,
    highRiskGate: { id: 'g' },
  };
  const got = normalizeVeskUsePermissionDecisionRecord({
    ...sent,
    metadata: { rawContentIncluded: true, surface: 'tab' },
  })!;
  assert.deepStrictEqual(got.metadata, { rawContentIncluded: false, surface: 'tab', sensitiveBodyIncluded: false });
  assert.deepStrictEqual([got.reason?.length, got.requiresUserInteraction, got.surface], [280, false, 'tab']);
  assert.deepStrictEqual(['highRiskGate' in got, got.source], [false, 'vesk_core_contract']);
  assert.equal(normalizeVeskUsePermissionDecisionRecord({ kind: 'blocked' })?.requiresUserInteraction, true);
  assert.equal(normalizeVeskUsePermissionDecisionRecord({ reason: 'why', allowed: true }), undefined);
});

test('the answer names its question, the stream its scope', () => {
  assert.deepStrictEqual(answer(' g ', 'allow'), { eventId: 'g', guidanceId: 'g', decision: 'allow' });
  assert.deepStrictEqual(answer('g', true, ' '), { eventId: 'g', guidanceId: 'g', decision: true });
  assert.throws(() => answer(' ', 'allow'), /requires a guidanceId\.$/);
  assert.equal(streamUrl(), '/api/live-surface/stream');
  assert.equal(
    streamUrl(undefined, { runId: 'r 1', conversationId: 'c', sessionId: '' }),
    '/api/live-surface/stream?conversationId=c&runId=r+1',
  );
  assert.equal(streamUrl('https://a.example/s?runId=1&x=2&runId=3#f', { runId: '9' }), '/s?runId=9&x=2');
  assert.throws(() => streamUrl('https://'));
});

test('only events that ask for consent ask the user', () => {
  const type = 'vesk_live_preview.guidance_event';
  const rows: [unknown, string | undefined][] = [
    [{ type, requires_consent: ' On ', id: 'g' }, 'g'],
    [{ type, requiresConsent: 1, id: 'g' }, undefined],
    [{ type, requiresConsent: null, requires_consent: true, id: 'g' }, 'g'],
    [{ type: 'other', requires_consent: 'on', id: 'g' }, undefined],
    [{ type, consentKinds: ['mic'], id: 'g' }, undefined],
    ['text', undefined],
  ];
  for (const [value, expected] of rows) assert.equal(consentEvent(value)?.guidanceId, expected, JSON.stringify(value));
});
