import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getGatingTierForPermissionDecision } from './gatingPolicy.ts';
import { normalizeSharedHighRiskAutomationGateContract, normalizeSharedPermissionDecision } from './highRiskGate.ts';
import { normalizeSharedActionError, normalizeSharedActionResult, normalizeSharedAuditEvent } from './sharedActions.ts';
import {
  normalizeSharedContextSource,
  normalizeSharedDiffResult,
  normalizeSharedModelExecutionSummary,
  normalizeSharedModelPreference,
} from './sharedModel.ts';

test('no record opens a gate, or lets a model run beside the gateway', () => {
  const gate = normalizeSharedHighRiskAutomationGateContract({
    explicitUserConfirmationRequired: false,
    policyApprovalRequired: false,
    productionBypassAllowed: true,
    defaultDryRun: false,
    auditRequired: false,
    metadata: { productionBypassAllowed: true, note: 1 },
    riskKinds: 'password, delete, juggling',
    humanHandoffAllowed: 'perhaps',
    handoff_allowed: false,
  });
  const { raw: _, riskKinds, metadata, ...flags } = gate!;
  assert.deepStrictEqual(
    [riskKinds, metadata],
    [['credential', 'data_deletion'], { productionBypassAllowed: false, note: 1 }],
  );
  assert.deepStrictEqual(flags, {
    type: 'shared.high_risk_automation_gate',
    status: 'gated',
    riskLevel: 'unknown',
    explicitUserConfirmationRequired: true,
    policyApprovalRequired: true,
    productionBypassAllowed: false,
    defaultDryRun: true,
    auditRequired: true,
    humanHandoffAllowed: false,
    requiredPermissions: [],
  });
  const preference = normalizeSharedModelPreference({
    allowLocalFallback: true,
    preference: 'cheap',
    metadata: { requireGateway: false },
  });
  const { allowLocalFallback, requireGateway, latencyPreference } = preference!;
  assert.deepStrictEqual([allowLocalFallback, requireGateway, latencyPreference], [false, true, 'low_cost']);
  assert.deepStrictEqual(preference!.metadata, { allowLocalFallback: false, requireGateway: true });
});

test('records of actions, permissions, models and changed files', () => {
  const gateKind = (value: object) => normalizeSharedHighRiskAutomationGateContract(value)?.actionKind;
  const result = { id: 'a', permission_decision: { behavior: 'denied' } };
  const event = normalizeSharedAuditEvent({
    result: { ...result, status: 'blocked' },
    action: { id: 'a', taskId: 't' },
  })!;
  const files = [{ path: '' }, { file: 'b.txt', type: 'moved' }];
  const rows: [unknown, unknown][] = [
    [gateKind({ kind: 'juggling' }), 'unknown'],
    [gateKind({ kind: null }), 'unknown'],
    [gateKind({ id: 'g' }), undefined],
    [normalizeSharedHighRiskAutomationGateContract({}), undefined],
    [normalizeSharedActionResult({ ...result, status: 'canceled' })?.status, 'cancelled'],
    [normalizeSharedActionResult(result)?.status, 'queued'],
    [normalizeSharedActionResult({ status: 'ok' }), null],
    [normalizeSharedAuditEvent({ result })?.outcome, 'unknown'],
    [
      [event.outcome, event.taskId, event.permissionDecision?.decision],
      ['blocked', 't', 'deny'],
    ],
    [normalizeSharedAuditEvent({ decision: 'denied', result })?.permissionDecision?.decision, 'ask'],
    [normalizeSharedAuditEvent([]), null],
    [normalizeSharedActionError({}), { message: 'Unknown action error', metadata: {} }],
    [normalizeSharedPermissionDecision(null), { decision: 'ask', source: 'unknown', metadata: {} }],
    [getGatingTierForPermissionDecision('constructor'), 'platform_review_required'],
    [
      normalizeSharedModelExecutionSummary({ reasoning_effort: 'xhigh', usage: { prompt_tokens: '7' } }),
      {
        effort: 'max',
        usage: { inputTokens: 7, metadata: {} },
        metadata: {},
      },
    ],
    [normalizeSharedModelExecutionSummary({ effort: 'huge' }), { metadata: {} }],
    [
      normalizeSharedContextSource({ id: 's', model_visible: 'true' }),
      { sourceId: 's', kind: 'unknown', citations: [], metadata: {} },
    ],
    [normalizeSharedContextSource({ id: 's', modelVisible: false, model_visible: true })?.modelVisible, false],
    [
      normalizeSharedDiffResult({ files })?.files.map(({ path, changeType }) => [path, changeType]),
      [['b.txt', 'renamed']],
    ],
    [normalizeSharedDiffResult({ applied: true })?.files, []],
  ];
  for (const [got, expected] of rows) assert.deepStrictEqual(got, expected);
});
