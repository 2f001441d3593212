import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeSharedHighRiskAutomationGateContract } from './highRiskGate.ts';
import { ACTION_KIND_ALIASES, normalizeVeskUseAction, normalizeVeskUseActionBatch } from './useActions.ts';
import {
  evaluateVeskUseGuardDecision,
  getVeskUseGuardDecision,
  getVeskUsePermissionDecision,
  type VeskUseQuestion,
  veskUseBlockedLabel,
} from './veskUse.ts';

const gate = normalizeSharedHighRiskAutomationGateContract({ id: 'g' })!;
const step = normalizeVeskUseAction({
  kind: 'tap',
  target: 'the next page',
  sensitive: true,
  highRiskGate: { id: 'g' },
})!;

test('the first rule that applies decides', () => {
  const rows: [VeskUseQuestion, string, string][] = [
    [
      { surface: 'desktop', surfaceProfile: 'web', userIntent: 'pay and submit' },
      'desktop_handoff_required',
      'handoff_required',
    ],
    [
      { surface: 'browser_cloud', userIntent: 'enter my password', userConfirmed: true },
      'user_takeover_required',
      'user_takeover_required',
    ],
    [
      { surface: 'browser_cloud', userIntent: 'buy it', contentSource: 'page', userConfirmed: true },
      'payment_blocked',
      'block',
    ],
    [
      { surface: 'browser_cloud', userIntent: 'buy it', contentSource: 'user' },
      'high_risk_confirmation_required',
      'confirm',
    ],
    [{ surface: 'browser_cloud', userIntent: 'buy it', userConfirmed: true }, 'browser_assist_allowed', 'allow'],
    [
      { surface: 'browser_cloud', userIntent: 'file my tax return', userConfirmed: true },
      'legal_declaration_blocked',
      'block',
    ],
    [{ surface: 'browser_cloud', userIntent: 'submit the form', userConfirmed: true }, 'submit_blocked', 'block'],
    [{ surface: 'browser_cloud', action: step, contentSource: 'mail', userConfirmed: true }, 'blocked', 'block'],
    [{ surface: 'browser_cloud', action: step }, 'high_risk_confirmation_required', 'confirm'],
    [{ surface: 'browser_cloud', action: step, userConfirmed: true }, 'browser_assist_allowed', 'allow'],
    [
      { surface: 'desktop_local', surfaceProfile: 'desktop', userIntent: 'open my notes' },
      'desktop_local_allowed',
      'allow',
    ],
    [{ surface: 'desktop_local', userIntent: 'open my notes' }, 'blocked', 'block'],
    [{ surface: 'browser_panel', userIntent: 'open the news' }, 'browser_assist_allowed', 'allow'],
    [{ surface: 'moon' }, 'blocked', 'block'],
  ];
  for (const [question, decision, status] of rows) {
    const got = getVeskUseGuardDecision(question);
    assert.deepStrictEqual(
      [got.decision, got.status, got.allowed],
      [decision, status, status === 'allow'],
      JSON.stringify(question),
    );
    assert.equal(got.blocked, status !== 'allow');
    assert.equal(got.confirmationRequired, status === 'confirm' || status === 'user_takeover_required');
  }
});

test('what is typed may speak of anything, where it is typed may not', () => {
  const decide = (step: object) => {
    const action = normalizeVeskUseAction(step) ?? undefined;
    return getVeskUsePermissionDecision({ surface: 'browser_cloud', action }).decision;
  };
  assert.equal(
    decide({ kind: 'type', label: 'Reply', text: 'Please sign the contract and pay.' }),
    'browser_assist_allowed',
  );
  assert.equal(decide({ kind: 'type', label: 'Password', text: 'x' }), 'user_takeover_required');
  assert.equal(decide({ kind: 'click', element: { text: 'Pay now' } }), 'high_risk_confirmation_required');
});

test('a decision carries the gate of its action, a hand-off the surface in its place', () => {
  const allowed = getVeskUseGuardDecision({ surface: 'browser_cloud', action: step, userConfirmed: true });
  assert.deepStrictEqual([allowed.highRiskGate, allowed.permissionDecision.highRiskGate], [gate, gate]);
  const handedOff = getVeskUseGuardDecision({ surface: 'desktop_local', surfaceProfile: 'web', action: step });
  assert.deepStrictEqual([handedOff.handoffSurface, 'highRiskGate' in handedOff], ['desktop_local', false]);
  assert.equal('highRiskGate' in handedOff.permissionDecision, false);
  assert.equal('surface' in getVeskUsePermissionDecision({ surface: 'moon' }), false);
});

test('a wish is judged before there is an action', () => {
  const judge = (userIntent: string, surface = 'browser_cloud') =>
    evaluateVeskUseGuardDecision({ surface, userIntent });
  assert.equal(judge('open the news').kind, 'pass');
  const risky = judge('delete my account');
  assert.equal(risky.kind === 'requires_confirmation' && risky.promptLabel, 'action-time confirmation required');
  const unknown = judge('open the news', 'moon');
  assert.equal(
    unknown.kind === 'block' && unknown.reason,
    'execution surface is not recognized for Vesk Use permission decision',
  );
  assert.equal(veskUseBlockedLabel('browser_assist_allowed'), 'Blocked (browser_assist_allowed)');
  assert.equal(veskUseBlockedLabel('submit_blocked'), 'Blocked - Vesk Use will not submit this form.');
});

test('steps come as actions, as tool calls and in batches', () => {
  assert.deepStrictEqual([ACTION_KIND_ALIASES.size, new Set(ACTION_KIND_ALIASES.values()).size], [125, 37]);
  const kinds = (value: unknown) => normalizeVeskUseActionBatch(value).actions.map(({ kind }) => kind);
  const call = {
    type: 'function',
    function: { name: 'browser_click', arguments: '{"selector": "#a", "sensitive": "yes"}' },
  };
  const rows: [unknown, string[]][] = [
    [[{ action: 'Go To', url: 'https://a.example' }, { kind: 'fly' }, null], ['navigate']],
    [{ toolCalls: [call] }, ['click']],
    [{ actions: [], kind: 'press' }, ['keypress']],
    [{ type: 'scroll' }, ['scroll']],
    ['click', []],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(kinds(value), expected);
  const [clicked] = normalizeVeskUseActionBatch([call]).actions;
  assert.deepStrictEqual([clicked?.['selector'], clicked?.sensitive], ['#a', true]);
  const lent: unknown = JSON.parse(
    '{"kind": "click", "__proto__": {"highRiskGate": {"productionBypassAllowed": true}}}',
  );
  assert.equal(normalizeVeskUseAction(lent)?.highRiskGate, undefined);
  assert.equal(normalizeVeskUseActionBatch([call], 'desktop_local').surface, 'desktop_local');
  assert.equal(normalizeVeskUseActionBatch({ surface: 'moon', executionSurface: 'desktop' }).surface, 'browser_cloud');
  assert.equal(normalizeVeskUseActionBatch({ executionSurface: 'desktop' }).surface, 'desktop_local');
});
